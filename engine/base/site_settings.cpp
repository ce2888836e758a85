#include "engine/base/site_settings.h"

#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <functional>
#include <string_view>

#include "engine/base/files.h"
#include "engine/base/text.h"

namespace Quellex {
namespace {

// One name of the file: stores the value, or tells what it should have been.
struct Field {
  std::string_view name;
  std::string_view expected;
  std::function<bool(SiteSettings&, std::string_view value)> store;
};

template <size_t size>
bool storeKey(std::array<uint8_t, size>& key, std::string_view value) {
  const auto bytes = bytesFromHex(value);
  if (!bytes || bytes->size() != size) return false;
  std::copy(bytes->begin(), bytes->end(), key.begin());
  return true;
}

template <class Key>
auto key(Key SiteSettings::*member) {
  return
      [member](SiteSettings& settings, std::string_view value) { return storeKey(settings.*member, value); };
}

bool storeEnginePublicKey(SiteSettings& settings, std::string_view value) {
  return storeKey(settings.enginePublicKey.emplace(), value);
}

auto host(std::string SiteSettings::*member) {
  return [member](SiteSettings& settings, std::string_view value) {
    settings.*member = value;
    return !value.empty();
  };
}

auto host(std::string SiteSettings::Webmail::*member) {
  return [member](SiteSettings& settings, std::string_view value) {
    settings.webmail.*member = value;
    return !value.empty();
  };
}

bool storeTextScramble(SiteSettings& settings, std::string_view value) {
  const auto byte = bytesFromHex(value);
  if (!byte || byte->size() != 1) return false;
  settings.textScramble = static_cast<uint8_t>(byte->front());
  return true;
}

bool storeDigestWord(SiteSettings& settings, std::string_view value) {
  settings.digestWord = value;
  return value.size() == 9 &&
         std::all_of(value.begin(), value.end(), [](char c) { return c >= 'a' && c <= 'z'; });
}

const Field kFields[] = {
    {"data_file_key", "16 bytes in hexadecimal", key(&SiteSettings::dataFileKey)},
    {"text_scramble", "1 byte in hexadecimal", storeTextScramble},
    {"request_id_key", "16 bytes in hexadecimal", key(&SiteSettings::requestIdKey)},
    {"rpc_key", "16 bytes in hexadecimal", key(&SiteSettings::rpcKey)},
    {"password_key", "11 bytes in hexadecimal", key(&SiteSettings::passwordKey)},
    {"engine_public_key", "32 bytes in hexadecimal", storeEnginePublicKey},
    {"digest_word", "nine lower-case letters", storeDigestWord},
    {"rule_server", "a host", host(&SiteSettings::ruleServer)},
    {"internal_rule_server", "a host", host(&SiteSettings::internalRuleServer)},
    {"rule_version_zone", "a host", host(&SiteSettings::ruleVersionZone)},
    {"live_feed", "a host", host(&SiteSettings::liveFeed)},
    {"tunnel_host", "a host", host(&SiteSettings::tunnelHost)},
    {"update_host", "a host", host(&SiteSettings::updateHost)},
    {"statistics_host", "a host", host(&SiteSettings::statisticsHost)},
    {"web_host", "a host", host(&SiteSettings::webHost)},
    {"internal_web_host", "a host", host(&SiteSettings::internalWebHost)},
    {"webmail_domain1", "a domain", host(&SiteSettings::Webmail::domain1)},
    {"webmail_host1", "a host", host(&SiteSettings::Webmail::host1)},
    {"webmail_domain2", "a domain", host(&SiteSettings::Webmail::domain2)},
    {"webmail_host2", "a host", host(&SiteSettings::Webmail::host2)},
    {"webmail_schema_host", "a host", host(&SiteSettings::Webmail::schemaHost)},
};

// What is wrong with a line, empty when nothing is; a bad line changes nothing. Values stay out of
// the text: they are secrets.
std::string readLine(std::string_view line, SiteSettings& settings) {
  line = trimmed(line);
  if (line.empty() || line[0] == '#') return {};
  const size_t equals = line.find('=');
  if (equals == std::string_view::npos) return "expected \"name = value\"";

  const std::string_view name = trimmed(line.substr(0, equals));
  const auto field =
      std::find_if(std::begin(kFields), std::end(kFields), [&](const Field& f) { return f.name == name; });
  if (field == std::end(kFields)) return "unknown name";
  SiteSettings changed = settings;
  if (!field->store(changed, trimmed(line.substr(equals + 1)))) {
    return std::string(name) + " must be " + std::string(field->expected);
  }
  settings = std::move(changed);
  return {};
}

}  // namespace

std::string SiteSettings::liveFeedFor(std::string_view value) const {
  value = value.substr(0, value.find_first_of(" \t"));  // a remark may follow
  // Earlier versions stored the default domain for a yes, and so missed the one that was named later.
  if (equalNoCase(value, "yes") || equalNoCase(value, SiteSettings().liveFeed)) return liveFeed;
  return value.find('.') != value.npos ? lowered(value) : "";
}

SiteSettingsResult readSiteSettings(const std::string& siteConf) {
  SiteSettingsResult result;
  struct stat status;
  if (stat(siteConf.c_str(), &status) != 0 && errno == ENOENT) return result;

  const auto text = readFile(siteConf);
  if (!text) {
    result.error = siteConf + ": can't be read";
    return result;
  }
  if ((status.st_mode & (S_IRGRP | S_IROTH)) != 0) {
    result.warning = siteConf + " holds keys but other users can read it; its mode should be 600";
  }

  int number = 0;
  for (const std::string_view line : splitViews(withoutByteOrderMark(*text), "\n")) {
    ++number;
    const std::string problem = readLine(line, result.settings);
    if (problem.empty() || !result.error.empty()) continue;
    result.error = siteConf + " line " + intToString(number) + ": " + problem;
  }
  return result;
}

}  // namespace Quellex
