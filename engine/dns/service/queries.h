#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/dns/service/orvel.h"

// Asking an open look-up service, from any thread. Each subscription that succeeded is given back once;
// its node is the caller's to use until then. Results are an orvel_result.
namespace Quellex {

inline constexpr size_t ORVEL_MAX_SERV = 16;  // a list holds fewer

// Each joins the node that asks the same, or waits for a free slot until the deadline. Flags are orvel_flag.
void orvel_subscribe_nodes(orvel_context& ctx, std::span<orvel_subscription> batch,
                           const platform::Deadline& deadline);

// The same for one question.
int orvel_subscribe_node_servers(orvel_context& ctx, int type, dns_name name,
                                 std::vector<platform::Endpoint> servers, uint32_t flags,
                                 const platform::Deadline& deadline, orvel_query_node*& node);
int orvel_subscribe_node_server(orvel_context& ctx, int type, dns_name name, platform::Endpoint server,
                                uint32_t flags, const platform::Deadline& deadline, orvel_query_node*& node);
inline int orvel_subscribe_node_dn(orvel_context& ctx, int type, dns_name name, uint32_t flags,
                                   const platform::Deadline& deadline, orvel_query_node*& node) {
  return orvel_subscribe_node_servers(ctx, type, std::move(name), {}, flags, deadline, node);
}
// `data` is a name as text, but for DNS_PTR, BL_IP and BL_IP_TXT the four bytes of an address.
int orvel_subscribe_node(orvel_context& ctx, int type, std::string_view data, uint32_t flags,
                         const platform::Deadline& deadline, orvel_query_node*& node);
// The same with the address as dotted text.
int orvel_subscribe_node_text(orvel_context& ctx, int type, std::string_view text, uint32_t flags,
                              const platform::Deadline& deadline, orvel_query_node*& node);
inline void orvel_unsubscribe_node(orvel_context& ctx, orvel_query_node& node) {
  ctx.table.unsubscribe(node);
}

// A node that asks nothing: each signal ends one wait for it.
int orvel_subscribe_syncnode(orvel_context& ctx, const platform::Deadline& deadline, orvel_query_node*& node);
int orvel_signal_syncnode(orvel_context& ctx, orvel_query_node& node);

// How far a node must have come. One that failed has come all the way.
enum orvel_wait_kind : int {
  ORVEL_WAIT_SUBMITTED = -2,
  ORVEL_WAIT_ASKING = -1,
  ORVEL_WAIT_CACHED = 0,
  ORVEL_WAIT_FIRST_ZONE = 1,
  ORVEL_WAIT_ALL_ZONES = 2,
};

// For all of the nodes, or with `first` for any of them. After ORVEL_TIMED_OUT it can be called again.
int orvel_wait_multiple_nodes(orvel_context& ctx, std::span<orvel_query_node* const> nodes, int kind,
                              const platform::Deadline& deadline, orvel_query_node** first = nullptr);
inline int orvel_wait_node(orvel_context& ctx, orvel_query_node* node, int kind,
                           const platform::Deadline& deadline) {
  return orvel_wait_multiple_nodes(ctx, {&node, 1}, kind, deadline);
}

// The answers so far in the order of the zones, early ones from expired entries last. ORVEL_NO_DATA while
// there are none, ORVEL_SERVER_ERROR for a node that failed.
inline int orvel_copy_answer(const orvel_context& ctx, const orvel_query_node& node,
                             std::vector<orvel_answer>& answers) {
  return ctx.table.copy_answers(node, answers);
}

// For a service that is about to close: every wait ends, and later ones fail.
inline void orvel_end_waits(orvel_context& ctx) { ctx.table.turn_away(); }

// Subscribes, waits, copies and unsubscribes.
int orvel_query(orvel_context& ctx, int type, std::string_view data, std::vector<orvel_answer>& answers,
                platform::Timeout timeout, int kind = ORVEL_WAIT_ALL_ZONES, uint32_t flags = 0);

// "DNS_MX", "BL_IP"; empty for a type without a name.
std::string orvel_type_name(int type);
// In either case of letters; 0 for an unknown name.
int orvel_type_by_name(std::string_view name);
// Whether it can be asked without ORVEL_RAW_PACKET.
inline bool orvel_type_valid(int type) { return dns_base_type(type) != 0; }

}  // namespace Quellex
