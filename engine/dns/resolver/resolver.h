#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string_view>
#include <vector>

#include "engine/dns/resolver/context.h"
#include "engine/dns/wire/answer.h"

// Asking an open resolver. Only dns_ctx_wait and dns_resolve_wait ever wait or read a clock. Its driver
// goes round: dns_process_timeouts, dns_ctx_wait for as long as that says, dns_process_reply.
namespace Quellex {

enum dns_query_flag : uint32_t {
  DNS_SEARCH = 0x10000,        // try the name under the domains of the search list
  DNS_NO_RECURSION = 0x20000,  // don't ask the server to recurse
  DNS_AUTHORITATIVE = 0x40000,
  DNS_ITERATE = 0x80000,         // follow the delegations from the root servers
  DNS_ROTATE = 0x100000,         // each query begins at the next server
  DNS_SINGLE_SERVER = 0x200000,  // is refused
  DNS_MINIMAL = 0x400000,        // no name servers and no addresses in the answer
  DNS_CACHE_ONLY = 0x800000,     // takes expired entries, too
  DNS_SKIP_CACHE = 0x1000000,
};

struct dns_outcome {
  int status = DNS_E_TEMPFAIL;  // DNS_OK, DNS_E_NXDOMAIN, DNS_E_NODATA or a failure
  bool from_cache = false;
  dns_answer answer = {};  // without items unless the status is DNS_OK or the parser DNS_PKT
};

// Called once, from within dns_process_timeouts, dns_process_reply or dns_ctx_close. It may submit and
// cancel.
using dns_callback = std::function<void(dns_outcome)>;

struct dns_request {
  dns_question question;
  int parser = DNS_PKT;  // the query type in whose form the answer comes
  uint32_t flags = 0;
  dns_name zone = {};  // appended to the name, and kept once for all names in a cache
  std::vector<platform::Endpoint> servers = {};  // in place of the resolver's
  void* user = nullptr;                          // for the trace
};

// A question whose name is text; unless that ends with a dot, the search list applies.
dns_request dns_text_request(std::string_view name, int queryType, uint32_t flags = 0,
                             int recordClass = DNS_CLASS_IN);

using dns_handle = uint64_t;

// 0 when the request is refused, with the reason in ctx.last_error. Nothing is sent before the next
// dns_process_timeouts.
dns_handle dns_submit(dns_ctx& ctx, dns_request request, dns_callback callback);
// Its callback is not called. DNS_E_INVALID when it has ended.
int dns_query_cancel(dns_ctx& ctx, dns_handle handle);
// What a query asks now: an alias or the search list may have changed its name. The type is 0 once it has
// ended. For who embeds the resolver.
dns_name dns_query_name(const dns_ctx& ctx, dns_handle handle);
int dns_query_type(const dns_ctx& ctx, dns_handle handle);
int dns_query_class(const dns_ctx& ctx, dns_handle handle);
uint32_t dns_query_flags(const dns_ctx& ctx, dns_handle handle);
int dns_query_parser(const dns_ctx& ctx, dns_handle handle);
dns_callback dns_query_callback(const dns_ctx& ctx, dns_handle handle);
void* dns_query_user_data(const dns_ctx& ctx, dns_handle handle);
// Those that wait only for the statistics count, too.
size_t dns_active(const dns_ctx& ctx);

// Starts new queries and moves on those whose replies are overdue. Gives the time until it is due again.
dns_time dns_process_timeouts(dns_ctx& ctx, dns_now now);
// Takes datagrams from a socket, but not so many that a flood holds up the others. Any other descriptor
// is ignored.
void dns_process_reply(dns_ctx& ctx, int socket, dns_now now);

// The sockets on which replies are awaited.
std::vector<int> dns_ctx_sockets(const dns_ctx& ctx);
// Waits until some of them, or of the watched descriptors, have something to read, and gives those.
std::vector<int> dns_ctx_wait(dns_ctx& ctx, platform::Timeout timeout);
bool dns_ctx_watch(dns_ctx& ctx, int descriptor);

// Submits and drives the resolver until the query has ended, or the time is over (DNS_E_TEMPFAIL).
dns_outcome dns_resolve_wait(dns_ctx& ctx, dns_request request,
                             platform::Timeout timeout = platform::kForever);

}  // namespace Quellex
