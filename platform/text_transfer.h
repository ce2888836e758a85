#pragma once

#include <string>
#include <string_view>

// Whole texts from and to servers, in one call that waits.
namespace Quellex::platform {

// From an http, https or ftp address. Empty after any failure.
std::string GetUrlText(const std::string& url);

// In passive mode and as ASCII. `server` may have a ":port"; `remoteName` begins with "/". True when the
// server has taken all of it.
bool FtpPutText(const std::string& server, const std::string& user, const std::string& password,
                const std::string& remoteName, std::string_view text);

}  // namespace Quellex::platform
