// The life of a query: how it comes into the queue, gets its turn and leaves.
#include <algorithm>
#include <utility>

#include "engine/dns/resolver/machine.h"

namespace Quellex {
namespace {

constexpr uint32_t kCallersFlags = 0xffff0000;
constexpr uint32_t kFlagsThatTellApart = 0x01cf0000;

// Brings a request into the form in which it is asked. DNS_OK, or why it is refused.
int complete(dns_request& request, uint32_t defaultFlags) {
  dns_question& question = request.question;
  request.flags = (request.flags | defaultFlags) & kCallersFlags;
  if (!dns_name_valid(question.name) || question.type <= 0 || question.type > DNS_LAST_TYPE ||
      question.record_class == 0) {
    return DNS_E_BADQUERY;
  }
  if (request.flags & DNS_SINGLE_SERVER) return DNS_E_UNSUPPORTED;
  if (!request.servers.empty()) request.flags &= ~DNS_ITERATE;
  if (request.flags & DNS_ITERATE || !request.zone.empty()) request.flags &= ~DNS_SEARCH;
  if (request.zone.empty()) return DNS_OK;

  const auto whole =
      dns_name_valid(request.zone) ? dns_name_append(question.name, request.zone) : std::nullopt;
  if (whole) question.name = *whole;
  return whole ? DNS_OK : DNS_E_BADQUERY;
}

std::string mergeKeyOf(const dns_request& request) {
  std::string key = request.question.name;
  toLower(key);
  dns_write_u32(key, request.flags & kFlagsThatTellApart);
  dns_write_u16(key, request.question.record_class);
  dns_write_u16(key, request.question.type);
  return key;
}

dns_query::Search searchFor(const dns_name& name, const std::vector<dns_name>& domains, int ndots) {
  dns_query::Search search;
  const auto add = [&search](const std::optional<dns_name>& next) {
    if (next && std::ranges::count(search.names, *next) == 0) search.names.push_back(*next);
  };
  if (dns_name_labels(name) > ndots) add(name);
  for (const dns_name& domain : domains) add(dns_name_append(name, domain));
  add(name);
  search.bare = std::ranges::find(search.names, name) - search.names.begin();
  return search;
}

}  // namespace

dns_query::Server* dns_query::server(platform::Endpoint address) {
  for (auto* list : {&toTry, &tried}) {
    const auto found = std::ranges::find(*list, address, &Server::address);
    if (found != list->end()) return &*found;
  }
  return nullptr;
}

void dns_query::addServer(platform::Endpoint address) {
  if (!server(address)) toTry.push_back({address});
}

dns_machine::dns_machine(dns_ctx& ctx)
    : ctx_(ctx),
      sockets_(option(DNS_OPT_NSOCK), ctx.socket_callback,
               [this](bool opened, int socket) {
                 trace(nullptr, {.event = opened ? DNS_TRACE_SOCKET_OPENED : DNS_TRACE_SOCKET_CLOSED,
                                 .socket = socket});
               }),
      received_(option(DNS_OPT_UDPBUF), 0) {}

dns_handle dns_machine::submit(dns_request request, dns_callback callback) {
  const int result = closing_ ? DNS_E_TEMPFAIL : complete(request, option(DNS_OPT_FLAGS));
  if (result != DNS_OK) {
    ctx_.last_error = result;
    return 0;
  }
  if (option(DNS_OPT_SHSIZE) == 0 || !request.servers.empty())
    return addCaller(makeQuery(request), request, std::move(callback));

  std::string key = mergeKeyOf(request);
  dns_query*& query = byMergeKey_[key];
  if (!query) {
    query = &makeQuery(request);
    query->mergeKey = std::move(key);
  }
  return addCaller(*query, request, std::move(callback));
}

dns_query& dns_machine::makeQuery(dns_request& request) {
  auto query = std::make_unique<dns_query>();
  dns_name& name = (query->question = std::move(request.question)).name;
  query->zoneSize = request.zone.size();
  query->flags = request.flags;
  query->lookInCache = !(request.flags & DNS_SKIP_CACHE);
  for (platform::Endpoint server : request.servers) {
    if (server.port == 0) server.port = static_cast<uint16_t>(option(DNS_OPT_PORT));
    query->addServer(server);
  }
  if (request.flags & DNS_ITERATE) {
    query->iteration = {name, name, {}, {}, false, option(DNS_OPT_MAXLOOP), option(DNS_OPT_MAXCHILD)};
  }
  if (request.flags & DNS_SEARCH) {
    query->search = searchFor(name, ctx_.search_list, option(DNS_OPT_NDOTS));
    name = query->search->names[0];
  }
  return enqueue(std::move(query));
}

dns_query& dns_machine::enqueue(std::unique_ptr<dns_query> query) {
  const auto place = queue_.emplace(dns_time(), std::move(query));
  place->second->place = place;
  return *place->second;
}

dns_handle dns_machine::addCaller(dns_query& query, const dns_request& request, dns_callback callback) {
  query.callers.push_back({++lastHandle_, request.parser, std::move(callback), request.user});
  byHandle_[lastHandle_] = &query;
  notifyTimer();
  return lastHandle_;
}

void dns_machine::schedule(dns_query& query, dns_time deadline) {
  if (query.place->first == deadline) return;
  auto node = queue_.extract(query.place);
  node.key() = deadline;
  query.place = queue_.insert(std::move(node));
}

void dns_machine::scheduleBySends(dns_query& query) {
  schedule(query, std::ranges::min(query.sends, {}, &dns_query::Send::overdue).overdue);
}

std::unique_ptr<dns_query> dns_machine::remove(dns_query& query) {
  dropSends(query);
  for (const dns_query::Caller& caller : query.callers) byHandle_.erase(caller.handle);
  if (!query.mergeKey.empty()) byMergeKey_.erase(query.mergeKey);
  return std::move(queue_.extract(query.place).mapped());
}

int dns_machine::cancel(dns_handle handle) {
  const auto found = byHandle_.find(handle);
  if (found == byHandle_.end()) return DNS_E_INVALID;
  dns_query& query = *found->second;
  if (query.callers.size() == 1) {
    remove(query);
  } else {
    byHandle_.erase(found);
    std::erase_if(query.callers,
                  [handle](const dns_query::Caller& caller) { return caller.handle == handle; });
  }
  notifyTimer();
  return DNS_OK;
}

std::pair<dns_request, dns_callback> dns_machine::pending(dns_handle handle) const {
  const auto found = byHandle_.find(handle);
  if (found == byHandle_.end()) return {};
  const dns_query& query = *found->second;
  const auto caller = std::ranges::find(query.callers, handle, &dns_query::Caller::handle);
  return {{.question = query.question, .parser = caller->parser, .flags = query.flags, .user = caller->user},
          caller->callback};
}

void dns_machine::fail(dns_query& query, int status) {
  const auto ended = remove(query);
  for (const dns_query::Caller& caller : ended->callers) {
    ctx_.last_error = status;
    if (caller.callback) caller.callback({status});
  }
}

void dns_machine::close() {
  closing_ = true;
  while (!queue_.empty()) fail(*queue_.begin()->second, DNS_E_TEMPFAIL);
  notifyTimer();
}

dns_time dns_machine::processTimeouts(dns_now now) {
  now_ = now;
  while (!queue_.empty() && queue_.begin()->first <= now.time) step(*queue_.begin()->second);
  if (queue_.empty()) sockets_.close_spares();
  notifyTimer();
  return queue_.empty() ? dns_time::infinite() : queue_.begin()->first - now.time;
}

void dns_machine::step(dns_query& query) {
  if (std::exchange(query.lookInCache, false) && answerFromCache(query)) return;
  if (std::exchange(query.isNew, false)) {
    if (query.flags & DNS_CACHE_ONLY) return fail(query, DNS_E_TEMPFAIL);
    if (query.iteration) useCachedDelegation(query);
    if (query.toTry.empty())
      useServers(query, ctx_.servers, query.flags & DNS_ROTATE ? &nextServer_ : nullptr);
  }
  dropExpiredSends(query);
  advance(query);
}

void dns_machine::notifyTimer() {
  const dns_time deadline = queue_.empty() ? dns_time::infinite() : queue_.begin()->first;
  if (ctx_.timer_callback && std::exchange(reportedDeadline_, deadline) != deadline) {
    ctx_.timer_callback(std::max(deadline - now_.time, dns_time()));
  }
}

void dns_machine::trace(const dns_query* query, dns_trace event) const {
  if (!ctx_.trace_callback) return;
  if (!query || query->callers.empty()) return ctx_.trace_callback(event);
  for (const dns_query::Caller& caller : query->callers) {
    event.user = caller.user;
    ctx_.trace_callback(event);
  }
}

}  // namespace Quellex
