// What a datagram means for the query that awaits it.
#include <algorithm>
#include <utility>

#include "engine/dns/resolver/machine.h"

namespace Quellex {
namespace {

constexpr int kDatagramsPerTurn = 64;

}  // namespace

void dns_machine::receive(int socket, dns_now now) {
  now_ = now;
  for (int count = 0; count < kDatagramsPerTurn; ++count) {
    platform::Socket* from = sockets_.find(socket);
    if (!from || (count > 0 && !sockets_.awaits(socket))) break;
    platform::Endpoint peer;
    const ptrdiff_t size = from->receiveFrom(received_.data(), received_.size(), peer);
    if (size >= 0) {
      takeDatagram(socket, {{received_.data(), static_cast<size_t>(size)}, peer});
      continue;
    }
    if (platform::lastSocketError() != platform::kSocketWouldBlock) {
      trace(nullptr, {DNS_TRACE_RECEIVE_FAILED});
      sockets_.give_up(socket);
    }
    break;
  }
  notifyTimer();
}

// A datagram that isn't the reply to one of ours, from where that went, changes nothing at all.
void dns_machine::takeDatagram(int socket, Datagram datagram) {
  dns_header header;
  std::optional<dns_question> question;
  if (dns_parse_header(datagram.packet, header, question) != DNS_OK)
    return trace(nullptr, datagram.as(DNS_TRACE_REJECTED));

  for (auto [entry, end] = byTransaction_.equal_range(transaction(socket, header.id)); entry != end;
       ++entry) {
    dns_query& query = *entry->second;
    const auto send = std::ranges::find_if(query.sends, [&](const dns_query::Send& sent) {
      return sent.socket == socket && sent.id == header.id && sent.server == datagram.peer;
    });
    if (send == query.sends.end() || (question && !dns_question_equal(*question, query.question))) continue;

    const bool sentEdns = send->edns;
    datagram.rtt = dns_time_diff_ms(now_.time, send->sent);
    dropSend(query, send - query.sends.begin());
    if (dns_srv_stats* stats = ctx_.stats.lookup(datagram.peer)) {
      dns_stats_reply(*stats, option(DNS_OPT_BSC_UPDTIME), datagram.rtt, now_.time);
    }
    return takeReply(query, datagram, header, sentEdns);
  }
  trace(nullptr, datagram.as(DNS_TRACE_UNMATCHED));
}

void dns_machine::takeReply(dns_query& query, const Datagram& datagram, const dns_header& header,
                            bool sentEdns) {
  if (query.callers.empty()) return passOver(query, datagram.as(DNS_TRACE_LATE), false);
  if (!(header.flags & DNS_FLAG_QR)) return passOver(query, datagram.as(DNS_TRACE_NO_RESPONSE), true);
  constexpr uint16_t kRecursed = DNS_FLAG_RD | DNS_FLAG_RA;
  if (!(query.flags & (DNS_NO_RECURSION | DNS_ITERATE)) && (header.flags & kRecursed) != kRecursed) {
    trace(&query, datagram.as(DNS_TRACE_NO_RECURSION));
  }
  if (header.flags & DNS_FLAG_TC) return passOver(query, datagram.as(DNS_TRACE_TRUNCATED), true);

  dns_reply reply{query.question};
  const std::string_view zone = query.iteration ? query.iteration->zone : kDnsRoot;
  if (dns_check_answer(datagram.packet, zone, reply) != dns_verdict::sound) {
    return passOver(query, datagram.as(DNS_TRACE_REJECTED), true);
  }
  const int rcode = header.rcode();
  if (rcode > DNS_REFUSED) return passOver(query, datagram.as(DNS_TRACE_REJECTED), false);
  if (sentEdns && (rcode == DNS_FORMERR || rcode == DNS_NOTIMPL)) return askWithoutEdns(query, datagram);
  if (rcode != DNS_NOERROR && rcode != DNS_NXDOMAIN)
    return passOver(query, datagram.as(DNS_TRACE_SERVER_FAILED), true);

  if (dns_srv_stats* stats = ctx_.stats.lookup(datagram.peer)) ++stats->answers;
  if (reply.records.empty() && query.probe) return passOver(query, datagram.as(DNS_TRACE_ACCEPTED), true);
  if (reply.records.empty() && query.iteration) return iterate(query, std::move(reply), datagram);
  accept(query, std::move(reply), datagram);
}

void dns_machine::askWithoutEdns(dns_query& query, const Datagram& datagram) {
  if (dns_srv_stats* stats = ctx_.stats.lookup(datagram.peer)) stats->no_edns = true;
  // A server that was sent the question twice objects twice.
  if (!std::exchange(query.server(datagram.peer)->noEdns, true)) sendTo(query, datagram.peer);
  passOver(query, datagram.as(DNS_TRACE_NO_EDNS), false);
}

void dns_machine::accept(dns_query& query, dns_reply reply, const Datagram& datagram) {
  trace(&query, datagram.as(DNS_TRACE_ACCEPTED));
  cacheReply(query, reply, reply.records.empty());
  settle(query, std::move(reply), false);
}

// The query goes on without this reply.
void dns_machine::passOver(dns_query& query, const dns_trace& reason, bool serverFailed) {
  trace(&query, reason);
  if (serverFailed) query.server(reason.peer)->failed = true;
  if (query.sends.empty()) return advance(query);
  scheduleBySends(query);
}

}  // namespace Quellex
