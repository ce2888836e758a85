#include "engine/dns/resolver/resolver.h"

#include <algorithm>

#include "engine/dns/resolver/machine.h"

namespace Quellex {
namespace {

std::pair<dns_request, dns_callback> pending(const dns_ctx& ctx, dns_handle handle) {
  return ctx.machine ? ctx.machine->pending(handle) : std::pair<dns_request, dns_callback>();
}

}  // namespace

dns_request dns_text_request(std::string_view name, int queryType, uint32_t flags, int recordClass) {
  bool absolute = false;
  dns_request request{{dns_text_to_name(name, &absolute).value_or(""), queryType, recordClass}};
  request.flags = absolute ? flags : flags | DNS_SEARCH;
  if (const int recordType = dns_base_type(queryType)) {
    request.question.type = recordType;
    request.parser = queryType;
  }
  return request;
}

dns_handle dns_submit(dns_ctx& ctx, dns_request request, dns_callback callback) {
  if (ctx.machine) return ctx.machine->submit(std::move(request), std::move(callback));
  ctx.last_error = DNS_E_INVALID;
  return 0;
}

int dns_query_cancel(dns_ctx& ctx, dns_handle handle) {
  return ctx.machine ? ctx.machine->cancel(handle) : DNS_E_INVALID;
}

dns_name dns_query_name(const dns_ctx& ctx, dns_handle handle) {
  return pending(ctx, handle).first.question.name;
}
int dns_query_type(const dns_ctx& ctx, dns_handle handle) { return pending(ctx, handle).first.question.type; }
int dns_query_class(const dns_ctx& ctx, dns_handle handle) {
  return pending(ctx, handle).first.question.record_class;
}
uint32_t dns_query_flags(const dns_ctx& ctx, dns_handle handle) { return pending(ctx, handle).first.flags; }
int dns_query_parser(const dns_ctx& ctx, dns_handle handle) { return pending(ctx, handle).first.parser; }
dns_callback dns_query_callback(const dns_ctx& ctx, dns_handle handle) { return pending(ctx, handle).second; }
void* dns_query_user_data(const dns_ctx& ctx, dns_handle handle) { return pending(ctx, handle).first.user; }

size_t dns_active(const dns_ctx& ctx) { return ctx.machine ? ctx.machine->active() : 0; }

dns_time dns_process_timeouts(dns_ctx& ctx, dns_now now) {
  return ctx.machine ? ctx.machine->processTimeouts(now) : dns_time::infinite();
}

void dns_process_reply(dns_ctx& ctx, int socket, dns_now now) {
  if (ctx.machine) ctx.machine->receive(socket, now);
}

std::vector<int> dns_ctx_sockets(const dns_ctx& ctx) {
  return ctx.machine ? ctx.machine->sockets().in_use() : std::vector<int>();
}

std::vector<int> dns_ctx_wait(dns_ctx& ctx, platform::Timeout timeout) {
  return ctx.machine ? ctx.machine->sockets().wait(timeout) : std::vector<int>();
}

bool dns_ctx_watch(dns_ctx& ctx, int descriptor) {
  return ctx.machine && ctx.machine->sockets().watch(descriptor);
}

dns_outcome dns_resolve_wait(dns_ctx& ctx, dns_request request, platform::Timeout timeout) {
  const platform::Deadline deadline(timeout);
  std::optional<dns_outcome> outcome;
  const dns_handle handle =
      dns_submit(ctx, std::move(request), [&outcome](dns_outcome ended) { outcome = std::move(ended); });
  if (handle == 0) return {ctx.last_error};

  while (!outcome && !deadline.passed()) {
    const dns_time due = dns_process_timeouts(ctx, {});
    if (outcome) break;
    for (const int socket : dns_ctx_wait(ctx, std::min(due.timeout(), deadline.remaining())))
      dns_process_reply(ctx, socket, {});
  }
  if (!outcome) dns_query_cancel(ctx, handle);
  return outcome ? std::move(*outcome) : dns_outcome();
}

}  // namespace Quellex
