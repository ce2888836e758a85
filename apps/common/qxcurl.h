#pragma once

#include <functional>
#include <stop_token>
#include <string>

// The two web transfers of the desktop programs. Both block, follow redirects, and fail when the last
// answer is an error or a redirect to nowhere. `proxy` is "host:port" and `credentials` "user:password";
// empty is none.
namespace Quellex {

// Fetches an address into the buffer and ends the text with a zero byte. Gives 0 or libcurl's number for
// what failed: 22 for such an answer, 63 for a body that doesn't fit, 42 after a request to stop.
// The buffer then holds the empty text.
int qx_sendGetRequest(const std::string& address, int connectSeconds, int totalSeconds, char* buffer,
                      int bufferSize, const std::string& userAgent, const std::string& proxy,
                      const std::string& credentials, std::stop_token stop = {});

// Is given the size of the whole, 0 while that is unknown, and what has come. 0 lets the transfer go on.
using DownloadProgressFunction = std::function<int(double total, double done)>;

// Writes what an address gives into a file as it comes. Fails after 60 seconds without a byte; what was
// written is then the caller's to remove.
bool qx_downloadFile(const std::string& address, const std::string& path, const std::string& proxy,
                     const std::string& credentials, const DownloadProgressFunction& progress);

}  // namespace Quellex
