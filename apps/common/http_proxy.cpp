#include "apps/common/http_proxy.h"

#include "engine/base/text.h"

namespace Quellex {

std::string unscramble_password(std::string_view scrambled, const SiteSettings::Key11& key) {
  std::string password;
  size_t keyIndex = 1;
  for (size_t i = 0; i < scrambled.size(); i += 2) {
    const int32_t byte = parseLong(scrambled.substr(i, 2), 16).value;
    password += static_cast<char>(byte ^ key[keyIndex]);
    keyIndex = (keyIndex + 1) % key.size();
  }
  return password;
}

void HttpProxy::setHost(std::string_view proxyHost) {
  const size_t colon = proxyHost.find(':');
  if (colon == proxyHost.npos) return;
  server = trimmed(proxyHost.substr(0, colon));
  port = proxyHost.substr(colon + 1);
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
  const int32_t number = leadingInt(port);
  return {.kind = platform::HttpProxyChoice::named,
          .address = number > 0 ? server + ":" + intToString(number) : server,
          .user = user,
          .password = password};
}

}  // namespace Quellex
