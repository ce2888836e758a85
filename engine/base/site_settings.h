#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace Quellex {

// The keys, hosts and words that belong to one installation. They are read once
// from `site.conf` in the configuration folder and handed down to whatever needs
// them; there is no global copy, since one process may hold several engines.
//
// These defaults serve a fresh installation. Its hosts end in ".invalid", so that
// it contacts nobody. Never write a value of this record to a log.
struct SiteSettings {
  using Key16 = std::array<uint8_t, 16>;
  using Key11 = std::array<uint8_t, 11>;

  Key16 dataFileKey = {'0', '1', '2', '3', '4', '5', '6', '7', '8', '9', 'a', 'b', 'c', 'd', 'e', 'f'};
  uint8_t textScramble = 0x5a;  // of checksummed texts and keys of constant databases
  Key16 requestIdKey = {'q', 'x', '-', 'r', 'e', 'q', 'u', 'e', 's', 't', '-', 'i', 'd', '-', '0', '1'};
  Key16 rpcKey = {'q', 'x', '-', 'r', 'u', 'l', 'e', '-', 's', 'e', 'r', 'v', 'e', 'r', '0', '1'};
  Key11 passwordKey = {'q', 'x', '-', 'p', 'a', 's', 's', 'w', 'd', '0', '1'};
  std::optional<std::array<uint8_t, 32>> enginePublicKey;  // without it no downloaded engine runs
  std::string digestWord = "quellexqx";  // nine lower-case letters; joins score and date in a score's digest

  std::string ruleServer = "rules.quellex.invalid";
  std::string internalRuleServer;  // in its place with `use_internal_rpc`; empty: there is none
  std::string liveFeed = "feed.quellex.invalid";
  std::string tunnelHost = "tunnel.quellex.invalid";  // answers DNS questions over HTTP; may have a ":port"
  std::string updateHost = "update.quellex.invalid";
  std::string statisticsHost = "statistics.quellex.invalid";
  std::string ruleVersionZone = "versions.quellex.invalid";
  // Of the release check and the support pages; either may have a ":port".
  std::string webHost = "www.quellex.invalid";
  std::string internalWebHost = "internal.quellex.invalid";

  // The two web-mail providers that the proxy serves: the domain behind the "#" of a login, and the
  // host of its service, which may have a ":port".
  struct Webmail {
    std::string domain1 = "webmail1.quellex.invalid";
    std::string host1 = "service1.quellex.invalid";
    std::string domain2 = "webmail2.quellex.invalid";
    std::string host2 = "service2.quellex.invalid";
    std::string schemaHost = "schemas.quellex.invalid";  // only names an XML namespace
  };
  Webmail webmail;

  // The domain that a value of the option `livefeed` stands for: "yes" is `liveFeed`. Empty: it is off.
  std::string liveFeedFor(std::string_view value) const;
};

struct SiteSettingsResult {
  SiteSettings settings;
  // Empty, or what is wrong in the first bad line. The settings hold what the good lines say; don't
  // touch files that need a key before the user has mended the rest.
  std::string error;
  std::string warning;  // empty, or what the log should say although the settings are good
};

// Reads `site.conf`: lines "name = value", blank lines and lines that begin with
// "#". Keys are written in hexadecimal, texts as they are. A missing file gives the
// defaults.
SiteSettingsResult readSiteSettings(const std::string& siteConf);

}  // namespace Quellex
