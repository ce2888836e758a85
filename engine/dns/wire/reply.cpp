/*
 * Turns a packet into a dns_reply, judging it on the way, and writes a dns_reply back as a
 * message. dns_check_answer() needs reply.question set and the lists empty; it hands the records
 * by section to takeAnswer(), takeAuthority() and takeAdditional(). The first verdict other than
 * sound ends the walk, and the reply then keeps what was taken so far. The alias chain steers the
 * answer section, as final_name() moves on with each alias.
 */
#include "engine/dns/wire/reply.h"

#include <algorithm>
#include <span>

#include "engine/dns/wire/builder.h"

namespace Quellex {
namespace {

using enum dns_verdict;

// A length byte that reaches past the end of the data fails the reader. Empty data pass.
bool holdsWholeStrings(std::string_view data) {
  dns_bytes in(data);
  while (!in.rest().empty()) in.counted();
  return in.ok();
}

dns_verdict takeAlias(dns_record alias, std::string_view zone, dns_reply& reply) {
  if (!reply.records.empty() || !dns_name_equal(alias.owner, reply.final_name())) return inconsistent;
  reply.aliases.push_back(std::move(alias));
  // Taken after the push, because the view points into the data of the alias now stored.
  const std::string_view target = reply.final_name();
  reply.leaves_zone = !dns_name_within(target, zone);
  const auto isTarget = [target](const dns_record& link) { return dns_name_equal(link.owner, target); };
  // The new alias is searched as well, so a name that points to itself is a ring too. With a to b
  // stored, b to a closes one.
  return std::ranges::any_of(reply.aliases, isTarget) ? alias_ring : sound;
}

dns_verdict takeAnswer(const dns_msg_iter& message, const dns_parsed_rr& read, std::string_view zone,
                       dns_reply& reply) {
  // A CNAME that was itself asked for, or is met under DNS_ANY, is kept as a record and not
  // followed.
  const bool wanted = read.type == reply.question.type || reply.question.type == DNS_ANY;
  if (reply.leaves_zone || (!wanted && read.type != DNS_CNAME)) return sound;
  // This is the end of the chain as read so far, so a record that stands before its CNAME is
  // skipped.
  if (wanted && !dns_name_equal(read.owner, reply.final_name())) return sound;

  // Unrelated records were dropped above, so malformed data in them can't spoil the reply.
  auto record = message.expand(read);
  if (!record) return read.type == DNS_CNAME ? malformed_alias : malformed;
  if (!wanted) return takeAlias(std::move(*record), zone, reply);
  if (record->type == DNS_TXT && !holdsWholeStrings(record->data)) return malformed;
  reply.records.push_back(std::move(*record));
  return sound;
}

dns_verdict takeAuthority(const dns_msg_iter& message, const dns_parsed_rr& read, dns_reply& reply) {
  auto record = message.expand(read);
  if (!record) return malformed;
  // A second SOA falls through to the type check below and makes the reply inconsistent.
  if (record->type == DNS_SOA && !reply.soa) {
    reply.soa = std::move(*record);
    return sound;
  }
  const bool sameOwner = reply.servers.empty() || dns_name_equal(record->owner, reply.servers[0].owner);
  if (record->type != DNS_NS || !sameOwner) return inconsistent;
  reply.servers.push_back(std::move(*record));
  return sound;
}

dns_verdict takeAdditional(const dns_msg_iter& message, const dns_parsed_rr& read, std::string_view zone,
                           dns_reply& reply) {
  if (read.type != DNS_A || !dns_name_within(read.owner, zone)) return sound;
  auto record = message.expand(read);
  if (!record) return malformed;
  reply.addresses.push_back(std::move(*record));
  return sound;
}

}  // namespace

int dns_parse_header(std::string_view packet, dns_header& header, std::optional<dns_question>& question) {
  dns_msg_iter message(packet);
  header = message.header();
  question.reset();
  if (!message.ok() || header.opcode() != 0 || header.counts[DNS_QUESTION] > 1) return DNS_E_PROTOCOL;
  if (header.counts[DNS_QUESTION] == 0) {
    return header.rcode() == DNS_FORMERR || header.rcode() == DNS_NOTIMPL ? DNS_OK : DNS_E_PROTOCOL;
  }
  dns_parsed_rr read;
  if (!message.next(read)) return DNS_E_PROTOCOL;
  question = {std::move(read.owner), read.type, read.record_class};
  return DNS_OK;
}

dns_verdict dns_check_answer(std::string_view packet, std::string_view zone, dns_reply& reply) {
  dns_msg_iter message(packet);
  reply.id = message.header().id;
  reply.flags = message.header().flags;
  const int wantedClass = reply.question.record_class;
  dns_verdict verdict = sound;
  for (dns_parsed_rr read; verdict == sound && message.next(read);) {
    // An OPT record usually drops out here, since its class field holds a payload size.
    if (read.record_class != wantedClass && wantedClass != DNS_CLASS_ANY) continue;
    if (read.section == DNS_ANSWER) verdict = takeAnswer(message, read, zone, reply);
    if (read.section == DNS_AUTHORITY) verdict = takeAuthority(message, read, reply);
    if (read.section == DNS_ADDITIONAL) verdict = takeAdditional(message, read, zone, reply);
  }
  if (verdict != sound) return verdict;
  // The loop also ends when the reader fails, which next() reports just like the end.
  if (!message.ok()) return malformed;
  return reply.rcode() == DNS_NXDOMAIN && !reply.records.empty() ? inconsistent : sound;
}

std::optional<std::string> dns_reply_packet(const dns_reply& reply, int32_t leastTtl, int32_t mostTtl) {
  dns_msg_builder message(reply.question, reply.id, reply.flags);
  const auto add = [&](int section, std::span<const dns_record> records) {
    // Each record is passed as a copy, so clamping leaves the reply unchanged. std::clamp needs
    // leastTtl not to exceed mostTtl.
    return std::ranges::all_of(records, [&](dns_record record) {
      record.ttl = std::clamp(record.ttl, leastTtl, mostTtl);
      return message.add_rr(section, record) > 0;
    });
  };
  const dns_record* soa = reply.denial();
  const bool whole = add(DNS_ANSWER, reply.aliases) && add(DNS_ANSWER, reply.records) &&
                     add(DNS_AUTHORITY, {soa, soa ? 1u : 0u}) && add(DNS_AUTHORITY, reply.servers) &&
                     add(DNS_ADDITIONAL, reply.addresses);
  if (!whole) return std::nullopt;
  return std::move(message).close();
}

}  // namespace Quellex
