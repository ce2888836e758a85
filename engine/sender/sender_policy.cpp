/*
 * Turns the options into the lists that scoring reads, and the stored reputation numbers into
 * scores around 50. The constructor fills the host lists and the DKIM keys first, then the DNS
 * lists, the SPF list, the spoofed senders and the country offsets. Both repute functions use one
 * curve, but addresses enter it with the sign reversed.
 */
#include "engine/sender/sender_policy.h"

#include "engine/base/files.h"
#include "engine/base/log.h"
#include "engine/base/site_settings.h"
#include "platform/host_name.h"

namespace Quellex {
namespace {

// Lines "name record".
TextMap<std::string> readDkimKeys(const std::string& path, QXLog& log) {
  TextMap<std::string> keys;
  if (path.empty()) return keys;
  const auto text = readFile(path);
  if (!text) {
    debugLog(log, 1, "Dkim PublicKey file %s not found\n", path.c_str());
    return keys;
  }
  for (const std::string_view line : splitViews(withoutByteOrderMark(*text), "\n")) {
    // The name ends at the first blank. A line without one is skipped, and of two lines for one
    // name the later counts.
    const size_t blank = line.find(' ');
    if (blank != line.npos) keys[lowered(line.substr(0, blank))] = trimmed(line.substr(blank + 1));
  }
  return keys;
}

// Grows with the badness, from 50 at 0 towards 0 and 100; it is half way where its square is `halfWay`.
unsigned reputeOf(double badness, double halfWay) {
  // Squaring loses the sign, so the next line restores it. Badness 3 with halfWay 9 gives 50 * 9 /
  // 18 = 25 and so 75; badness -3 gives 25. The cast drops fractions.
  const auto distance = static_cast<unsigned>(50 * badness * badness / (badness * badness + halfWay));
  return badness < 0 ? 50 - distance : 50 + distance;
}

}  // namespace

SenderPolicy::SenderPolicy(const EngineSettings& settings, const SiteSettings& site, QXLog& log)
    : blockedIps(settings.blockLists.blocked_ip_list, {&log, HostListLog::blocked}),
      approvedIps(settings.blockLists.approved_ip_list, {&log, HostListLog::approved}),
      ignoredIps(settings.blockLists.ignored_ip_list, {&log, HostListLog::ignored}),
      lblSkipIps(settings.blockLists.lbl_skip_list, {&log, HostListLog::lblSkip}),
      blockedDomains(settings.blockLists.blocked_domain_list, {&log, HostListLog::blocked}),
      approvedDomains(settings.blockLists.approved_domain_list, {&log, HostListLog::approved}),
      ignoredDomains(settings.blockLists.ignored_domain_list, {&log, HostListLog::ignored}),
      dkimKeys(readDkimKeys(settings.sender.dkim_public_keys, log)) {
  applyDnsListDefaults(settings.blockLists, site.liveFeed);
  spfList.setSpfList(settings.sender.spf_list, log);
  spoofedSenders.setSpoofedSenderList(settings.sender.spoofed_sender_list);
  if (log.verboseLevel() >= 8) spoofedSenders.dump(log);  // nothing else shows which items were skipped
  countryOffsets.setCountryOffsets(settings.analysis.blocked_country_list, log);
}

void SenderPolicy::applyDnsListDefaults(const EngineSettings::BlockLists& lists,
                                        const std::string& makersDomain) {
  const bool live =
      !lists.livefeed.empty() && lists.livefeed != "no" && !platform::isInvalidHost(lists.livefeed);
  // The leading comma lets the result be appended to a list: "rbl7." with the feed "feed.example"
  // gives ",rbl7.feed.example".
  const auto feed = [&](const char* prefix) {
    return live ? ',' + (prefix + lists.livefeed) : std::string();
  };
  if (lists.enable_rbl_check) {
    rbl = {lists.rbl_list + feed("rbl7."),
           {lists.rbl_max_ips, lists.rbl_threshold, lists.rbl_multihit},
           makersDomain};
    // The feed has its own list of this kind; any other beside it switches both off.
    const std::string servers = !live ? lists.lbl_list : lists.lbl_list == "default" ? feed("lbl8.") : "";
    // Has no limits of its own: it borrows the threshold and multihit of rbl, with 1 in place of
    // rbl_max_ips.
    lbl = {servers, {1, lists.rbl_threshold, lists.rbl_multihit}, makersDomain};
    // Must follow the assignment of lbl, whose servers decide the flag.
    rbl.setServerSkipFlag(lbl.hasMakersServer());
  }
  if (lists.enable_dnsbl_check) {
    dnsbl = {lists.dnsbl_list + feed("dnsbl7."),
             {lists.dnsbl_max_domains, lists.dnsbl_threshold, lists.dnsbl_multihit},
             makersDomain};
  }
}

unsigned SenderStores::getReputeIP(std::string_view address) const {
  // The stored number is high for good senders, hence the minus. An unknown address counts as 0
  // and so gets 50.
  return reputeOf(-reputation->addresses.lookup(ipFromString(address)).value_or(0), 20);
}

unsigned SenderStores::getReputeDomain(std::string_view url) const {
  const auto numbers = domains->lookup(lowered(parseUrl(url).host));
  return reputeOf(numbers ? numbers->weight() : 0, 9);
}

}  // namespace Quellex
