/*
 * Turns proxy settings as users write them into the choice that a web request needs. setHost() and
 * setLogin() fill separate fields, so their order doesn't matter, and choice() combines them.
 * `use` is left to the caller; without it the other fields have no effect.
 */
#include "apps/common/http_proxy.h"

#include <algorithm>

#include "engine/base/text.h"

namespace Quellex {

std::string unscramble_password(std::string_view scrambled, const SiteSettings::Key11& key) {
  std::string password;
  size_t keyIndex = 1;
  for (size_t i = 0; i < scrambled.size(); i += 2) {
    // An odd last digit stands alone as a byte.
    const int32_t byte = parseLong(scrambled.substr(i, 2), 16).value;
    password += static_cast<char>(byte ^ key[keyIndex]);
    keyIndex = (keyIndex + 1) % key.size();
  }
  return password;
}

void HttpProxy::setHost(std::string_view proxyHost) {
  constexpr std::string_view kUsualScheme = "http://";
  std::string_view address = trimmed(proxyHost);
  if (address.empty() || (!server.empty() && address.find(':') == address.npos)) return;
  if (startsWithNoCase(address, kUsualScheme)) address.remove_prefix(kUsualScheme.size());

  // Not every ":" stands before the port: "socks5://ann:secret@[::1]:1080".
  const size_t scheme = address.find("://");
  // Without an "@" npos + 1 wraps to 0, so the scheme alone decides.
  size_t host = std::max(scheme == address.npos ? 0 : scheme + 3, address.rfind('@') + 1);
  if (address.substr(host).starts_with('[')) host = address.find(']', host);
  const size_t end = std::min(address.find_first_of(":/", host), address.size());
  server = trimmed(address.substr(0, end));

  // Finds the port behind "/:" and "::" too. Without a colon both searches give npos, and the port
  // becomes empty instead of staying that of the former server.
  const size_t number = address.find_first_not_of(':', address.find(':', end));
  address.remove_prefix(std::min(number, address.size()));
  port = trimmed(address.substr(0, address.find_first_of(":/")));
}

void HttpProxy::setLogin(std::string_view proxyUserPwd, const SiteSettings::Key11& key) {
  // The name may hold a ":"; the scrambled password never does.
  const size_t colon = proxyUserPwd.rfind(':');
  if (colon == proxyUserPwd.npos) return;
  user = proxyUserPwd.substr(0, colon);
  const std::string plain = unscramble_password(proxyUserPwd.substr(colon + 1), key);
  if (!plain.empty()) password = plain;
}

platform::HttpProxyChoice HttpProxy::choice() const {
  if (!use || server.empty()) return {};
  // The port is written anew from its number; without a positive one the address is the server
  // alone.
  const int32_t number = leadingInt(port);
  return {.kind = platform::HttpProxyChoice::named,
          .address = number > 0 ? server + ":" + intToString(number) : server,
          .user = user,
          .password = password};
}

}  // namespace Quellex
