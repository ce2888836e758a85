/*
 * Turns a question into an orvel_key, checks it and hands it to the table of the context, where it
 * becomes a node that can be waited for. The functions that subscribe one question all end in
 * orvel_subscribe_nodes, after text and addresses have been made into names. The caller then waits
 * for the node, copies its answers and gives it back; orvel_query does that whole round in one
 * call. Nothing is kept here: the nodes and their locking belong to the table. The last two
 * functions translate between type codes and names.
 */
#include "engine/dns/service/queries.h"

#include <algorithm>

#include "engine/base/address_text.h"
#include "engine/kit/kit_log.h"

namespace Quellex {
namespace {

// The functions for one question drop all other flags, so ORVEL_SINGLE_SERVER can't come in that
// way; orvel_subscribe_node_server sets it itself.
constexpr uint32_t kCallersFlags = ORVEL_ITERATE | ORVEL_RAW_PACKET | ORVEL_SKIP_CACHE;
constexpr std::string_view kRecordTypePrefix = "DNS_";

constexpr dns_code_name kOwnTypes[] = {
    {BL_IP, "BL_IP"}, {BL_DOM, "BL_DOM"},     {BL_IP_TXT, "BL_IP_TXT"}, {BL_DOM_TXT, "BL_DOM_TXT"},
    {BL_A6, "BL_A6"}, {BL_MX, "BL_MX"},       {BL_SRV, "BL_SRV"},       {BL_CNAME, "BL_CNAME"},
    {BL_NS, "BL_NS"}, {DNS_ETXT, "DNS_ETXT"},
};

bool asksForAddress(int type) { return type == DNS_PTR || type == BL_IP || type == BL_IP_TXT; }

// ORVEL_OK, or why it can't be asked.
int check(const orvel_context& ctx, const orvel_key& key) {
  // A sync node asks nothing, so the rules for questions don't apply to it.
  if (key.type == ORVEL_SYNC) return ORVEL_OK;
  // A type from 1 to DNS_LAST_TYPE converts to itself and passes here even without a parser; the
  // last test deals with that. A list of 15 servers passes, one of 16 doesn't.
  if (orvel_convert_type(key.type) == 0 || !dns_name_valid(key.name) ||
      key.servers.size() >= ORVEL_MAX_SERV) {
    return ORVEL_BAD_PARAMETER;
  }
  if (ctx.zones.zones_of(key.type).empty()) {
    ZENDO_LOG_WARNING("Cannot subscribe node, no zones defined for query type");
    return ORVEL_NO_ZONES;
  }
  if (!orvel_type_valid(key.type) && !(key.flags & ORVEL_RAW_PACKET)) {
    ZENDO_LOG_WARNING("There is no parser for such type, use raw packet answer flag");
    return ORVEL_NO_PARSER;
  }
  return ORVEL_OK;
}

int subscribe(orvel_context& ctx, orvel_key key, const platform::Deadline& deadline,
              orvel_query_node*& node) {
  orvel_subscription one{std::move(key)};
  orvel_subscribe_nodes(ctx, {&one, 1}, deadline);
  // Null after a failure, since the table sets the node only when it succeeds.
  node = one.node;
  return one.result;
}

}  // namespace

void orvel_subscribe_nodes(orvel_context& ctx, std::span<orvel_subscription> batch,
                           const platform::Deadline& deadline) {
  for (orvel_subscription& one : batch) {
    one.result = check(ctx, one.key);
    // Servers named outright rule out iterating. This must happen before the table sees the key,
    // because the flags take part in deciding which keys are equal.
    if (!one.key.servers.empty()) one.key.flags &= ~ORVEL_ITERATE;
  }
  ctx.table.subscribe(batch, deadline);
}

int orvel_subscribe_node_servers(orvel_context& ctx, int type, dns_name name,
                                 std::vector<platform::Endpoint> servers, uint32_t flags,
                                 const platform::Deadline& deadline, orvel_query_node*& node) {
  return subscribe(ctx, {type, std::move(name), flags & kCallersFlags, std::move(servers)}, deadline, node);
}

int orvel_subscribe_node_server(orvel_context& ctx, int type, dns_name name, platform::Endpoint server,
                                uint32_t flags, const platform::Deadline& deadline, orvel_query_node*& node) {
  return subscribe(ctx, {type, std::move(name), (flags & kCallersFlags) | ORVEL_SINGLE_SERVER, {server}},
                   deadline, node);
}

int orvel_subscribe_node(orvel_context& ctx, int type, std::string_view data, uint32_t flags,
                         const platform::Deadline& deadline, orvel_query_node*& node) {
  std::optional<dns_name> name;
  if (!asksForAddress(type)) {
    if (!data.empty() && data.size() <= kDnsNameLimit) name = dns_text_to_name(data);
  } else if (data.size() == 4) {
    // For DNS_PTR the name ends in the reverse zone. For the two others it ends at the root, as
    // the server passes their zone along with each query.
    name = dns_ipv4_reverse_name(dns_read_u32(data), type == DNS_PTR ? kDnsReverseZone4 : kDnsRoot);
  }
  // Data that gave no name goes on as an empty one; the verdict is left to check().
  return orvel_subscribe_node_dn(ctx, type, name.value_or(""), flags, deadline, node);
}

int orvel_subscribe_node_text(orvel_context& ctx, int type, std::string_view text, uint32_t flags,
                              const platform::Deadline& deadline, orvel_query_node*& node) {
  std::string bytes;
  // Text that is no address leaves this empty, which then fails the test for four bytes in
  // orvel_subscribe_node. Types asked by name don't use it.
  if (const auto address = ipv4Number(text)) dns_write_u32(bytes, *address);
  return orvel_subscribe_node(ctx, type, asksForAddress(type) ? bytes : text, flags, deadline, node);
}

int orvel_subscribe_syncnode(orvel_context& ctx, const platform::Deadline& deadline,
                             orvel_query_node*& node) {
  return subscribe(ctx, {ORVEL_SYNC, dns_name(kDnsRoot)}, deadline, node);
}

int orvel_signal_syncnode(orvel_context& ctx, orvel_query_node& node) {
  // On any other node the signalled state would rank above ORVEL_NODE_ANSWERED and pass for an
  // answer.
  if (node.key.type != ORVEL_SYNC) return ORVEL_BAD_PARAMETER;
  ctx.table.signal(node);
  return ORVEL_OK;
}

// The state to wait for is kind + 6: ORVEL_WAIT_SUBMITTED gives 4 - 2 + 2 = 4,
// ORVEL_WAIT_ALL_ZONES gives 8. ORVEL_WAIT_CACHED gives 6, which no node has, so it is met from 7
// on. A failed node has 10 and meets every kind, so ORVEL_OK doesn't promise answers;
// orvel_copy_answer tells.
int orvel_wait_multiple_nodes(orvel_context& ctx, std::span<orvel_query_node* const> nodes, int kind,
                              const platform::Deadline& deadline, orvel_query_node** first) {
  // Cleared before the checks, so that it is null after every failure.
  if (first) *first = nullptr;
  if (kind < ORVEL_WAIT_SUBMITTED || kind > ORVEL_WAIT_ALL_ZONES || nodes.empty()) return ORVEL_BAD_PARAMETER;
  if (std::ranges::count(nodes, nullptr) > 0) {
    ZENDO_LOG_ERROR(ORVEL_BAD_PARAMETER, "One of the passed nodes is not subscribed");
    return ORVEL_BAD_PARAMETER;
  }
  // The kinds follow each other as the states do.
  const int result =
      ctx.table.wait(nodes, ORVEL_NODE_SUBMITTED + kind - ORVEL_WAIT_SUBMITTED, deadline, first);
  if (result == ORVEL_SERVER_ERROR) ZENDO_LOG_WARNING("Attempt to wait answer when server is stopped");
  return result;
}

int orvel_query(orvel_context& ctx, int type, std::string_view data, std::vector<orvel_answer>& answers,
                platform::Timeout timeout, int kind, uint32_t flags) {
  // One deadline serves both steps: time spent on getting a slot is taken from the wait for
  // answers.
  const platform::Deadline deadline(timeout);
  orvel_query_node* node = nullptr;
  int result = orvel_subscribe_node(ctx, type, data, flags, deadline, node);
  if (result != ORVEL_OK) return result;
  result = orvel_wait_node(ctx, node, kind, deadline);
  if (result == ORVEL_OK) result = orvel_copy_answer(ctx, *node, answers);
  // Must follow the copying, as it may destroy the node. After a timeout it gives up only the
  // caller's share: the server keeps its own and finishes the question, and `answers` stays as it
  // was.
  orvel_unsubscribe_node(ctx, *node);
  return result;
}

std::string orvel_type_name(int type) {
  // Names in kOwnTypes are complete, while the table of record types has them without the prefix:
  // "MX" there becomes "DNS_MX".
  const bool own = type > DNS_LAST_TYPE;
  const std::span<const dns_code_name> table = own ? kOwnTypes : dns_type_names();
  const auto found = std::ranges::find(table, type, &dns_code_name::code);
  if (type <= 0 || found == table.end()) return {};
  return std::string(own ? "" : kRecordTypePrefix).append(found->name);
}

int orvel_type_by_name(std::string_view name) {
  // Own names go first because "DNS_ETXT" has the prefix too, and would otherwise be sought as
  // "ETXT" among the record types.
  if (const int own = dns_code_by_name(kOwnTypes, name); own > 0) return own;
  if (!startsWithNoCase(name, kRecordTypePrefix)) return 0;
  const int type = dns_code_by_name(dns_type_names(), name.substr(kRecordTypePrefix.size()));
  return type > 0 && type <= DNS_LAST_TYPE ? type : 0;
}

}  // namespace Quellex
