#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "engine/base/site_settings.h"

// What the background programs share beside the helpers of engine/base/text.h.
namespace Quellex {

// The key of the settings store that carries what the programs tell each other:
// `ApplicationPath`, `ConfDirectory`, `qxserve_port` and the counters.
inline constexpr std::string_view kProductKey = "HKLM\\Software\\Tolvane Plenar Desktop Client";

// The folder of the installation, with "/" at the end. Empty when nothing tells it.
std::string install_folder();

// Removes all double quotes at both ends.
void trim_quotes(std::string& text);

// At least two lower-case hexadecimal digits.
std::string hex_string(int32_t value);

// Replaces each occurrence in the text as it was; an empty `from` changes nothing.
void replace_all(std::string& text, std::string_view from, std::string_view to);

// Turns the scrambled password behind the ":" of `proxy_userpwd` (two hexadecimal digits a byte)
// into the password. Keep it out of every log.
std::string unscramble_password(std::string_view scrambled, const SiteSettings::Key11& key);

// How the system reaches the web, from the options `use_proxy_server`, `proxy_host` ("host:port")
// and `proxy_userpwd` ("user:scrambled password").
struct HttpProxy {
  bool use = false;
  std::string server;
  std::string port;
  std::string user;
  std::string password;

  // Parts without their ":" leave the fields as they are.
  void setHost(std::string_view proxyHost);
  void setLogin(std::string_view proxyUserPwd, const SiteSettings::Key11& key);
};

// ---- Elements of the XML that the web-mail servers send

// Start and length of a part of a text; {0, 0} stands for the whole.
using XmlRange = std::pair<size_t, size_t>;

// Appends the content of every element with this name, such as "D:href" or "//D:href", to
// `ranges`. Only start tags without attributes count, and the first end tag ends an element.
// True when `ranges` holds something afterwards.
bool xml_select(std::string_view text, std::string_view path, std::vector<XmlRange>& ranges);

// The content of the first such element inside the range; empty when there is none.
std::string xml_value(std::string_view text, std::string_view path, XmlRange range = {0, 0});

}  // namespace Quellex
