#pragma once

#include <string>
#include <string_view>

#include "engine/base/site_settings.h"
#include "platform/http.h"

namespace Quellex {

// Turns the scrambled password behind the ":" of `proxy_userpwd` (two hexadecimal digits a byte)
// into the password. Keep it out of every log.
std::string unscramble_password(std::string_view scrambled, const SiteSettings::Key11& key);

// How the system reaches the web, from the options `use_proxy_server`, `proxy_host` ("host:port")
// and `proxy_userpwd` ("user:scrambled password").
struct HttpProxy {
  bool use = false;
  std::string server = {};
  std::string port = {};
  std::string user = {};
  std::string password = {};

  // Also takes an address as people copy it, "http://host:port/", or "host/:port" as it comes from two boxes.
  // Of several ports the first counts. An empty text changes nothing, nor does a mere name when there is a
  // server already.
  void setHost(std::string_view proxyHost);
  // A text without its ":" changes nothing.
  void setLogin(std::string_view proxyUserPwd, const SiteSettings::Key11& key);

  // For a request: no proxy at all, not even the environment's, unless one is named and in use.
  platform::HttpProxyChoice choice() const;
};

}  // namespace Quellex
