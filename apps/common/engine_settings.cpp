#include "apps/common/engine_settings.h"

#include <algorithm>
#include <utility>

#include "apps/common/http_proxy.h"
#include "apps/common/silent_settings.h"
#include "engine/base/result.h"
#include "engine/base/text.h"

namespace Quellex {
namespace {

// Options that the file names in a way of its own, which wins over the engine's.
constexpr std::pair<std::string_view, std::string_view> kOtherNames[] = {
    {"rbl_multi_hit", "rbl_multihit"},
    {"dnsbl_multi_hit", "dnsbl_multihit"},
    {"dnsbl_max_ips", "dnsbl_max_domains"},
    {"use_https", "use_secure_http"},
};

// Options that have these values whatever the file says.
constexpr std::pair<const char*, const char*> kFixedOptions[] = {
    {"client_product", "QXPlenWin"},
    {"client_product_version", "4.0.0.0"},
    {"enable_domain_cache", "no"},
    {"enable_fingerprint_cache", "no"},
    {"enable_legitrepute_cache", "no"},
    {"enable_spamcompiler", "no"},
    {"enable_spamcompiler_cache", "no"},
    {"extended_rules", "no"},
    {"extended_rules2", "no"},
    {"prodcode", "1"},
    {"scan_attachments", "yes"},
    {"use_cache", "no"},
    {"use_https", "auto"},  // goes on as use_secure_http
};

std::string optionOf(std::string_view key) {
  const auto* other =
      std::ranges::find(kOtherNames, key, &std::pair<std::string_view, std::string_view>::first);
  return std::string(other != std::end(kOtherNames) ? other->second : key);
}

// The name by which the file, and so isValueOf(), knows an option of the engine.
std::string_view keyOf(std::string_view option) {
  const auto* other =
      std::ranges::find(kOtherNames, option, &std::pair<std::string_view, std::string_view>::second);
  return other != std::end(kOtherNames) ? other->first : option;
}

HttpProxy proxyIn(const SettingsMap& settings, const SiteSettings& site) {
  HttpProxy proxy{.use = yesOrNo(settingIn(settings, "use_proxy_server")) == true,
                  .server = settingIn(settings, "proxy_server"),
                  .port = settingIn(settings, "proxy_port")};
  proxy.setHost(settingIn(settings, "proxy_host"));
  proxy.setLogin(settingIn(settings, "proxy_userpwd"), site.passwordKey);
  return proxy;
}

}  // namespace

SettingsMap engineOptions(const SettingsMap& file, const SiteSettings& site) {
  SettingsMap options;
  for (const auto& [key, value] : file) {
    if (!isValueOf(keyOf(key), value)) continue;
    const std::string name = optionOf(key);
    if (name != key || !options.contains(name)) options[name] = isAutomatic(value) ? "auto" : value;
  }
  for (const SilentSetting& silent : silentSettings()) {
    if (silent.isPassedOn) options.emplace(optionOf(silent.key), silent.value);
  }
  // The engine has read the file itself, also lines without a usable value. "auto" takes back what it made of
  // those.
  for (const auto& [key, value] : file) options.emplace(optionOf(key), "auto");

  // The live feed took the place of the older network check: without a line of its own it follows that
  // switch.
  const bool feeds = !file.contains("netcheck") || yesOrNo(settingIn(file, "netcheck")) == true;
  std::string& feed = options.emplace("livefeed", feeds ? site.liveFeed : "no").first->second;
  if (feed.empty()) feed = "no";
  // Only the user's own word switches the network check on: it tells others of his mail.
  if (yesOrNo(options["netcheck"]) != true) options["netcheck"] = "no";
  // Earlier windows stored the stand-ins of hosts that site.conf names later.
  for (const char* name : {"snhost", "stat_file_upload_url"}) {
    const auto host = options.find(name);
    if (host != options.end() && host->second.find(".quellex.invalid") != std::string::npos)
      host->second = "auto";
  }
  // An empty text would leave the engine the weights that it has. This is a list without any.
  const auto weights = options.find("rule_weights");
  if (weights != options.end() && weights->second.empty()) weights->second = ",";
  // The engine has to answer before the proxy gives up, for then spam passes.
  const int32_t timeout =
      leadingNumber(settingIn(file, "scoring_timeout")).value_or(silentNumber("scoring_timeout"));
  const int32_t seconds = std::clamp(timeout, 0, 86'400);
  std::string& limit = options["max_scoring_time"];
  if (limit != "auto" && !leadingNumber(limit)) limit = intToString(seconds * 800);

  // Empty values switch the proxy off: the engine has read those of the file by itself.
  const HttpProxy proxy = proxyIn(file, site);
  const bool hasUser = proxy.use && !proxy.user.empty();
  options["proxy_host"] = proxy.choice().address;
  options["proxy_userpwd"] = hasUser ? proxy.user + ':' + proxy.password : "";
  options.erase("proxy_password");  // another program's, and a secret
  for (const auto& [name, value] : kFixedOptions) options[name] = value;
  return options;
}

void passOptions(const SettingsMap& options,
                 const std::function<int(const char* name, const char* value)>& set) {
  for (const auto& [name, value] : options) {
    const auto isRefused = [&, &name = name](std::string_view text) {
      return set(name.c_str(), std::string(text).c_str()) == QX_ERR_INVALID_VALUE;
    };
    if (!isRefused(value)) continue;
    // In the file a yes may be "Yes  # mine".
    const auto choice = yesOrNo(value);
    if (choice && !isRefused(*choice ? "yes" : "no")) continue;
    const std::string_view silent = silentSetting(name);
    isRefused(silent.empty() ? "auto" : silent);
  }
}

}  // namespace Quellex
