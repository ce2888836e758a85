#include "engine/message/checks/sender_checks.h"

#include <algorithm>

#include "engine/base/log.h"
#include "engine/options/settings.h"
#include "engine/sender/lists/address_lists.h"

namespace Quellex {
namespace {

// 0 without a sender's IP, and for one of IPv6.
uint32_t senderIpv4(const MessageRecord& record) {
  return record.senderHost() ? record.senderHost()->ipv4 : 0;
}

struct CountryPoints {
  std::string country;
  int32_t points = 0;
  const char* why = "";
};

CountryPoints judgeCountries(const Hearing& hearing) {
  constexpr int32_t kAbroad = 5;
  const auto& countries = hearing.senderFindings.countries;
  const auto& home = hearing.settings.analysis.homeCountries;
  CountryPoints best;
  if (home.empty() && !hearing.engine.countryChecksEnabled()) return best;
  for (const std::string& country : countries) {
    if (country.empty()) continue;
    const bool ofSender = &country == &countries.front();
    const auto offset = hearing.engine.checkCountry(country);
    if (offset && (ofSender || *offset > std::max(best.points, 0))) {
      best = {country, *offset, "listed country"};
    } else if (ofSender && !home.empty() && std::ranges::find(home, country) == home.end()) {
      best = {country, kAbroad, "not a home country"};
    }
  }
  return best;
}

void checkLinkReputation(Hearing& hearing) {
  const Link* worst = nullptr;
  int32_t highest = 0;
  for (const Link& link : hearing.record.links) {
    const auto numbers = hearing.rules.senders.domains->lookup(link.host);
    if (!numbers || (worst && numbers->weight() <= highest)) continue;
    worst = &link;
    highest = numbers->weight();
  }
  if (highest != 0) hearing.add("reputation", worst->host, highest, "of a link");
}

}  // namespace

void checkRecipients(Hearing& hearing) {
  const auto& sender = hearing.settings.sender;
  const auto& lists = hearing.engine.addressLists();
  if (!sender.restrict_to_me || !lists.hasMyAddresses() || lists.isMyAddress(hearing.learnt.recipients) ||
      hearing.record.headerGoesOn)
    return;
  hearing.add("recipient", {}, sender.restrict_to_me_factor, "not sent to one of your addresses");
}

void checkDomainLists(Hearing& hearing) {
  constexpr int32_t kPoints = 100;
  const auto& links = hearing.record.links;
  const SenderPolicy& policy = hearing.policy;
  const auto blocked = std::ranges::find_if(
      links, [&](const Link& link) { return policy.blockedDomains.contains(link.host); });
  if (blocked != links.end()) {
    hearing.add("link", blocked->host, kPoints, "blocked domain");
  } else if (!links.empty() && std::ranges::all_of(links, [&](const Link& link) {
               return policy.approvedDomains.contains(link.host);
             })) {
    hearing.add("link", {}, -kPoints, "only approved domains");
  }
}

void checkSpoofing(Hearing& hearing) {
  const uint32_t client = senderIpv4(hearing.record);
  const auto spoofed =
      client ? hearing.policy.spoofedSenders.checkSenders(client, hearing.learnt.senders) : std::nullopt;
  if (!spoofed) return;
  const std::string& address = hearing.record.senderHost()->address;
  debugLog(hearing.engine.log(), 7, "Found spoofed sender: %s, ip: %s\n", spoofed->sender.c_str(),
           address.c_str());
  hearing.add("spoofed", spoofed->sender, spoofed->offset, "does not send from " + address);
}

void checkReputation(Hearing& hearing) {
  const Reputation& reputation = *hearing.rules.senders.reputation;
  std::string sender;
  if (const int32_t points = reputation.senders.lookupAddresses(hearing.learnt.senders, sender)) {
    hearing.add("reputation", sender, points, "of the sender");
  }
  const uint32_t client = senderIpv4(hearing.record);
  if (const int32_t value = client ? reputation.addresses.lookup(client).value_or(0) : 0) {
    hearing.add("reputation", hearing.record.senderHost()->address, -value, "of the sending host");
  }
  checkLinkReputation(hearing);
}

std::vector<std::string> lookupCountries(const MessageRecord& record, const EngineServices& engine) {
  std::vector<std::string> countries;
  for (const SendingHost& host : record.sendingHosts)
    countries.push_back(host.ipv4 ? engine.lookupCountry(host.ipv4) : "");
  return countries;
}

void checkCountries(Hearing& hearing) {
  hearing.senderFindings.countries = lookupCountries(hearing.record, hearing.engine);
  const CountryPoints found = judgeCountries(hearing);
  if (found.points != 0) hearing.add("country", found.country, found.points, found.why);
}

void takeSenderCountry(Hearing& hearing, const std::string& country) {
  auto& countries = hearing.senderFindings.countries;
  countries.resize(std::max<size_t>(countries.size(), 1));
  if (!countries.front().empty()) return;
  const int32_t before = judgeCountries(hearing).points;
  countries.front() = country;
  const CountryPoints found = judgeCountries(hearing);
  if (found.points != before) hearing.add("country", found.country, found.points - before, found.why);
}

}  // namespace Quellex
