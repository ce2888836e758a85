/*
 * Answers batches of DNS questions, writing the results into the caller's queries. send first
 * settles what it can locally: from the SPF list, from names that are addresses themselves, and
 * from the cache. What is left goes to the HTTP tunnel, the running resolver or the system's
 * look-up. Tunnel and system are finished when send returns; only the resolver leaves a Round to
 * wait on, which holds its subscriptions and points into the queries, so these must outlive it.
 * Cache, tunnel and resolver answers pass through takeAnswer, which may leave a query open to be
 * asked again.
 */
#include "engine/sender/dns_client.h"

#include <algorithm>

#include "engine/base/address_text.h"
#include "engine/base/text.h"
#include "engine/dns/cache/replies.h"
#include "engine/dns/payload/tunnel.h"
#include "engine/sender/dns_service.h"
#include "platform/host_name.h"

namespace Quellex {
namespace {

// One length byte, seven letters and the closing zero byte make nine; the explicit length keeps
// that zero in the view.
constexpr std::string_view kInvalidZone("\7invalid\0", 9);
constexpr std::string_view kStatisticsName = "ORVEL_255.255.255.255";
constexpr int kRetryWithoutTtl = 10;

// Empty for a text that is no name, or for a reverse look-up no address.
dns_name wireName(const QXDnsQuery& query) {
  const std::string_view text = query.queryName;
  if (text.empty() || text.size() > kDnsNameLimit) return {};
  if (query.type != QXDnsQuery::ptr) return dns_text_to_name(text).value_or("");

  const size_t zone = text.find(".in-addr.arpa");
  const auto address = ipv4Number(text.substr(0, zone));
  if (!address) return {};
  return *dns_ipv4_reverse_name(zone == std::string_view::npos ? *address : __builtin_bswap32(*address));
}

// Of a question for the addresses of a "name" that is an IPv4 address itself: that address. Else 0.
uint32_t ownAddress(const QXDnsQuery& query) {
  return query.type == QXDnsQuery::a && !query.queryName.empty() && isDigit(query.queryName.back())
             ? ipFromString(query.queryName)
             : 0;
}

void addWord(QXDnsQuery& query, std::string_view word) {
  if (!query.answerText.empty()) query.answerText += ' ';
  query.answerText += word;
}

void addAddress(QXDnsQuery& query, uint32_t address) {
  addWord(query, ipToString(address));
  query.addresses.push_back(address);
}

void addText(QXDnsQuery& query, std::string_view text) {
  // A text that opens with a quote loses its first and last characters. Sender ID records, which
  // begin with "spf2.0", are left out of both the text and the list.
  if (text.size() >= 2 && text[0] == '"') text = text.substr(1, text.size() - 2);
  if (text.size() >= 7 && startsWithNoCase(text, "spf2.0")) return;
  query.answerText += text;
  query.txtStrings.emplace_back(text);
}

// An answered query with empty lists says that nothing was found; callers that have data fill it
// in afterwards. Clearing first keeps the results of an earlier round from piling up.
void answerWithNone(QXDnsQuery& query) {
  query.state = QXDnsQuery::answered;
  query.answerText.clear();
  query.addresses.clear();
  query.txtStrings.clear();
}

// What a packet from the tunnel says to the question; nothing when the resolver would not take it either.
std::optional<dns_reply> replyTo(const dns_question& question, std::string_view packet) {
  dns_header header;
  std::optional<dns_question> asked;
  dns_reply reply{question};
  const bool sound = dns_parse_header(packet, header, asked) == DNS_OK && asked &&
                     dns_question_equal(*asked, question) && !(header.flags & DNS_FLAG_TC) &&
                     dns_check_answer(packet, kDnsRoot, reply) == dns_verdict::sound;
  if (!sound || (reply.rcode() != DNS_NOERROR && reply.rcode() != DNS_NXDOMAIN)) return std::nullopt;
  return reply;
}

orvel_answer answerOf(const dns_reply& reply, int source) {
  orvel_answer answer{reply.question.type, orvel_dns_error(reply.status()), source};
  if (answer.status == ORVEL_OK) answer.answer = dns_answer_of(answer.type, reply);
  return answer;
}

}  // namespace

// One attempt at a batch of questions, step by step.
class QXDnsClient::Round final : public DnsRound {
 public:
  Round(QXDnsClient& client, platform::Timeout wait) : client_(client), deadline_(wait) {}
  // Moving leaves nodes_ empty in the source, so its destructor doesn't give up the subscriptions
  // that the new object now holds.
  Round(Round&&) = default;
  ~Round() override { unsubscribe(); }

  void answerLocally(QXDnsQuery& query, bool cacheOnly);
  // True when there is something to wait for.
  bool ask(bool viaTunnel);
  void wait() override;

 private:
  struct Pending {
    QXDnsQuery* query;
    dns_question question;
  };

  bool answerFromSpfList(QXDnsQuery& query) const;
  void answerFromCache(QXDnsQuery& query, const dns_question& question) const;
  void resolveWithSystem() const;
  void resolveViaTunnel();
  void unpackTunnelResponse(std::string_view response, std::span<const std::string> names);
  void submitQueries(orvel_context& service);
  std::vector<platform::Endpoint> serversFor(std::string_view name) const;
  void unsubscribe();

  void takeNetworkAnswer(QXDnsQuery& query, const orvel_answer& answer, int64_t now) const;
  void takeAnswer(QXDnsQuery& query, const orvel_answer& answer) const;
  bool takeAddress(QXDnsQuery& query, uint32_t address) const;
  bool isProvisional(const QXDnsQuery& query, uint32_t address) const;

  QXDnsClient& client_;
  DnsService& service_ = *client_.service_;
  QXLog& log_ = client_.log_;
  const platform::Deadline deadline_;
  // One snapshot for the whole round: settings published meanwhile take effect only in a later
  // one.
  std::shared_ptr<const EngineSettings> settings_ = client_.settings_.get();
  std::vector<Pending> pending_;
  std::vector<orvel_query_node*> nodes_;  // one for each that is pending, once they are submitted
};

// ---- What is known already

bool QXDnsClient::Round::answerFromSpfList(QXDnsQuery& query) const {
  if (query.mode != QXDnsQuery::plain || query.type != QXDnsQuery::txt) return false;
  auto record = client_.host_.spfListRecord(query.name);
  if (!record) return false;
  answerWithNone(query);
  query.answerText = query.txtStrings.emplace_back(std::move(*record));
  query.elapsedMicros = query.retryAfter = 0;
  return true;
}

void QXDnsClient::Round::answerLocally(QXDnsQuery& query, bool cacheOnly) {
  // The SPF list comes first and replaces even an answer that the query already has.
  if (answerFromSpfList(query) || query.state == QXDnsQuery::answered) return;
  if (const uint32_t address = ownAddress(query)) {
    if (cacheOnly || query.state != QXDnsQuery::open) return;
    answerWithNone(query);
    addAddress(query, address);
    query.answerText = query.queryName;
    return;
  }
  dns_question question{wireName(query), dnsRecordType(query.type)};
  // A text that makes no wire name skips the cache but can still become pending: the system's
  // look-up works from queryName, while the tunnel leaves it out.
  if (!question.name.empty()) {
    if (dns_name_within(question.name, kInvalidZone)) return answerWithNone(query);
    answerFromCache(query, question);
  }
  // A cached address may be provisional and leave the query open; it is then asked again. One that
  // the cached answer turned to failed is not.
  if (!cacheOnly && query.state == QXDnsQuery::open) pending_.push_back({&query, std::move(question)});
}

void QXDnsClient::Round::answerFromCache(QXDnsQuery& query, const dns_question& question) const {
  if (!settings_->dns.enable_dnscache || !service_.prepare(*settings_, deadline_) || !service_.cache())
    return;
  const dns_cached cached = dns_cache_get(*service_.cache(), question, dns_clock());
  if (!cached.complete) return;
  debugLog(log_, 7, "Found answer for %s in cache\n", query.queryName.c_str());
  takeAnswer(query, answerOf(cached.reply, orvel_answer::cache));
}

// ---- Asking

bool QXDnsClient::Round::ask(bool viaTunnel) {
  if (pending_.empty() || !service_.prepare(*settings_, deadline_)) return false;
  if (viaTunnel && service_.usable()) {
    resolveViaTunnel();
  } else if (service_.start(deadline_)) {
    service_.running() ? submitQueries(*service_.running()) : resolveWithSystem();
  }
  // Only subscriptions count; tunnel and system have written their results by now, and what they
  // left open is for another send.
  return !nodes_.empty();
}

// The system knows only addresses, and a look-up that has begun can't be cut short.
void QXDnsClient::Round::resolveWithSystem() const {
  for (const Pending& next : pending_) {
    if (deadline_.passed()) return;
    QXDnsQuery& query = *next.query;
    debugLog(log_, 7, "DNS getaddrinfo type: %d, --%s--\n", query.type, query.queryName.c_str());
    const std::vector<uint32_t> addresses = platform::lookUpHost(query.queryName);
    if (addresses.empty()) {
      // Read at once, before another call can replace the error. It only shapes the log line: both
      // cases end as failed.
      const bool exists = platform::lastSocketError() == platform::kHostHasNoAddress;
      debugLog(log_, 5, "getaddrinfo :%s: %s\n", query.queryName.c_str(),
               exists ? "No address" : "Host not found");
      query.state = QXDnsQuery::failed;
      continue;
    }
    answerWithNone(query);
    for (const uint32_t address : addresses) addAddress(query, address);
    debugLog(log_, 7, "DNS getaddrinfo %s p->sresp is %s\n", query.queryName.c_str(),
             query.answerText.c_str());
  }
}

void QXDnsClient::Round::resolveViaTunnel() {
  if (platform::isInvalidHost(client_.tunnelHost_) || deadline_.passed()) return;
  dnstunp_payload request{kDnstunpRequestSize};
  std::vector<std::string> names;
  std::vector<Pending> sent;
  for (Pending& next : pending_) {
    if (next.question.name.empty()) continue;
    std::string name =
        next.question.type == DNS_PTR ? dns_name_to_text(next.question.name) : next.query->queryName;
    if (dnstunp_request_add_query(request, {next.question.type, name}) != DNSTUNP_OK) continue;
    next.query->startTime = platform::monotonicMicroseconds();
    names.push_back(std::move(name));
    sent.push_back(std::move(next));
  }
  // From here pending_ holds exactly what goes out, in the same order as names, which lets the
  // items be matched by position.
  pending_ = std::move(sent);
  if (pending_.empty()) return;

  std::string response;
  const int result = client_.host_.httpPost(request.bytes, "http://" + client_.tunnelHost_ + "/resolve2",
                                            response, deadline_.remaining());
  debugLog(log_, 7, "http->genericPost is rc %d\n", result);
  if (result == 0) unpackTunnelResponse(response, names);
}

// The items come in the order of the questions, and each must name its own.
void QXDnsClient::Round::unpackTunnelResponse(std::string_view response, std::span<const std::string> names) {
  const int64_t now = platform::monotonicMicroseconds();
  dns_bytes items(response);
  dnstunp_query item;
  std::string_view packet;
  // An item that can't be unpacked ends the loop, and the remaining queries stay open; one with
  // the wrong name, type or packet is only skipped.
  for (size_t i = 0; i < pending_.size() && dnstunp_iter_next(items, item, packet) == DNSTUNP_OK; ++i) {
    const auto& [query, question] = pending_[i];
    const auto reply = item.type == question.type && equalNoCase(item.name, names[i])
                           ? replyTo(question, packet)
                           : std::nullopt;
    if (!reply) continue;
    if (dns_cache* cache = service_.cache()) dns_cache_add_answer(*cache, question.type, names[i], packet);
    takeNetworkAnswer(*query, answerOf(*reply, orvel_answer::servers), now);
  }
}

void QXDnsClient::Round::submitQueries(orvel_context& service) {
  const int64_t now = platform::monotonicMicroseconds();
  const uint32_t flags = settings_->dns.enable_dnscache ? 0u : uint32_t{ORVEL_SKIP_CACHE};
  std::vector<orvel_subscription> batch;
  batch.reserve(pending_.size());
  for (const auto& [query, question] : pending_)
    batch.push_back({{question.type, question.name, flags, serversFor(question.name)}});
  nodes_.reserve(batch.size());
  orvel_subscribe_nodes(service, batch, deadline_);

  for (size_t i = 0; i < batch.size(); ++i) {
    QXDnsQuery& query = *pending_[i].query;
    query.startTime = now;
    // Without a node this one query is marked failed and dropped from pending_ below, so nodes_[i]
    // and pending_[i] keep belonging together.
    if (batch[i].node) {
      nodes_.push_back(batch[i].node);
      client_.host_.server2mstat(kStatisticsName, 0, 0, 1);
      debugLog(log_, 7, "DNS orvel_query type: %d, --%s--\n", query.type, query.queryName.c_str());
    } else {
      debugLog(log_, 5, "subscribe_node failed: %d, %s\n", batch[i].result, query.queryName.c_str());
      query.state = QXDnsQuery::failed;
    }
  }
  std::erase_if(pending_, [](const Pending& next) { return next.query->state == QXDnsQuery::failed; });
}

// None leaves the choice to the resolver.
std::vector<platform::Endpoint> QXDnsClient::Round::serversFor(std::string_view name) const {
  const auto server = ipv4Number(settings_->blockLists.lbl8server_ip);
  const auto zone = server ? dns_text_to_name(client_.lblZone_) : std::nullopt;
  if (zone && !name.empty() && dns_name_within(name, *zone)) return {{*server, 53}};
  return {};
}

void QXDnsClient::Round::wait() {
  // Also true on a second wait, since unsubscribe empties nodes_.
  if (nodes_.empty()) return;
  orvel_context& service = *service_.running();
  const int waited = orvel_wait_multiple_nodes(service, nodes_, ORVEL_WAIT_ALL_ZONES, deadline_);
  // After a timeout some nodes may still have answers, so each is tried below, and the rest stay
  // open. Any other error gives up the round with its queries left open.
  if (waited != ORVEL_OK && waited != ORVEL_TIMED_OUT) {
    debugLog(log_, 5, "orvel_wait_multiple_nodes failed code %d\n", waited);
    return unsubscribe();
  }

  const int64_t now = platform::monotonicMicroseconds();
  std::vector<orvel_answer> answers;
  for (size_t i = 0; i < nodes_.size(); ++i) {
    QXDnsQuery& query = *pending_[i].query;
    if (orvel_copy_answer(service, *nodes_[i], answers) == ORVEL_OK) {
      takeNetworkAnswer(query, answers[0], now);
      client_.host_.recordAssertion(true);
    } else if (waited == ORVEL_TIMED_OUT) {
      client_.host_.server2mstat(kStatisticsName, 0, 1, 0);
      client_.host_.recordAssertion(false);
      debugLog(log_, 7, "TIMEOUT --%s--\n", query.queryName.c_str());
    }
  }
  unsubscribe();
}

void QXDnsClient::Round::unsubscribe() {
  for (orvel_query_node* node : nodes_) orvel_unsubscribe_node(*service_.running(), *node);
  nodes_.clear();
}

// ---- Taking answers

void QXDnsClient::Round::takeNetworkAnswer(QXDnsQuery& query, const orvel_answer& answer, int64_t now) const {
  // Capped because the field is an int, which holds about 35 minutes of microseconds.
  query.elapsedMicros = static_cast<int>(std::min<int64_t>(now - query.startTime, INT32_MAX));
  takeAnswer(query, answer);
  // Must follow takeAnswer, which sets fromCache and then zeroes the time. A network answer counts
  // as at least 1 ms: 400 microseconds give 0 after the division and become 1, while a cached one
  // stays 0.
  client_.host_.server2mstat(kStatisticsName, std::max(query.elapsedMicros / 1000, query.fromCache ? 0 : 1),
                             0, 0);
}

void QXDnsClient::Round::takeAnswer(QXDnsQuery& query, const orvel_answer& answer) const {
  query.fromCache = answer.source != orvel_answer::servers;
  if (query.fromCache) query.elapsedMicros = 0;
  // Any other status changes neither the state nor earlier results, so an open query stays open.
  if (answer.status != ORVEL_OK && answer.status != ORVEL_NXDOMAIN && answer.status != ORVEL_NO_DATA) return;

  answerWithNone(query);
  for (const dns_item& item : answer.answer.items) {
    switch (answer.type) {
      case DNS_A:
        if (!takeAddress(query, dns_read_u32(item.data))) return;
        // listRetryDelay takes this as the seconds to wait before asking again about a provisional
        // address.
        query.retryAfter = answer.answer.min_ttl > 0 ? answer.answer.min_ttl : kRetryWithoutTtl;
        break;
      case DNS_AAAA:
        addWord(
            query,
            '[' + dns_addr_to_text(kAddressIpv6, reinterpret_cast<const uint8_t*>(item.data.data())) + ']');
        // The IPv6 address itself is only in the text; the 1 keeps one entry in the list for each
        // address found.
        query.addresses.push_back(1);
        break;
      case DNS_TXT:
        addText(query, item.data);
        break;
      case DNS_SRV:
        break;
      default:
        addWord(query, item.data);
    }
  }
  if (answer.type == DNS_MX || answer.type == DNS_NS) toLower(query.answerText);
}

// False when the whole answer is not to be believed.
bool QXDnsClient::Round::takeAddress(QXDnsQuery& query, uint32_t address) const {
  // Some public resolvers answer for names that don't exist with their own pages, in 208.67/16.
  if (address >> 16 == (208u << 8 | 67)) {
    query.state = QXDnsQuery::failed;
    query.addresses.clear();
    return false;
  }
  // Kept even when provisional, so that listRetryDelay can settle for it when time runs short.
  addAddress(query, address);
  const bool provisional = isProvisional(query, address);
  if (provisional)
    debugLog(log_, 7, "Mark as pending, --%s-- %s\n", query.queryName.c_str(), ipToString(address).c_str());
  // Each address sets the state anew, so the last of several decides.
  query.state = provisional ? QXDnsQuery::open : QXDnsQuery::answered;
  return true;
}

// The maker's lists have addresses that say "ask again".
bool QXDnsClient::Round::isProvisional(const QXDnsQuery& query, uint32_t address) const {
  // With at most one try there is no asking again, so each address is final.
  if (settings_->dns.dns_server_retries <= 1) return false;
  const uint32_t first = address >> 24, last = address & 0xff;
  if (query.zone == client_.lblZone_) return (first == 62 && last == 201) || (first == 127 && last == 255);
  const bool final = address >> 16 & 2;
  return query.zone == client_.dnsblZone_ && first == 127 && (last == 201 || last == 100) && !final;
}

// ---- The client

int dnsRecordType(int type) {
  if (type == QXDnsQuery::aaaa) return DNS_AAAA;
  // These types have the same number in a query as in DNS; whatever isn't listed is asked as A.
  constexpr int kAsTheyAre[] = {DNS_NS, DNS_CNAME, DNS_PTR, DNS_MX, DNS_TXT, DNS_SRV};
  return std::ranges::count(kAsTheyAre, type) > 0 ? type : DNS_A;
}

QXDnsClient::QXDnsClient(DnsClientHost& host, const Published<EngineSettings>& settings,
                         const SiteSettings& site, QXLog& log)
    : host_(host),
      settings_(settings),
      log_(log),
      lblZone_("lbl8." + site.liveFeed),
      dnsblZone_("dnsbl7." + site.liveFeed),
      tunnelHost_(site.tunnelHost),
      service_(std::make_unique<DnsService>(log)) {}

QXDnsClient::~QXDnsClient() {
  if (!settings_.get()->dns.enable_dnscache) service_->keepFileAsItIs();
}

void QXDnsClient::ensureInit(const std::string& folder) { service_->setFolder(folder); }

void QXDnsClient::stop() { service_->stop(); }

std::unique_ptr<DnsRound> QXDnsClient::send(std::span<QXDnsQuery> queries, platform::Timeout wait,
                                            bool cacheOnly, bool viaTunnel) {
  Round round(*this, wait);
  // All queries pass the local step first, so those left go out as one batch.
  for (QXDnsQuery& query : queries) round.answerLocally(query, cacheOnly);
  // The round moves to the heap only when there is something to wait for. Null says just that
  // there is not; queries may still be open or failed.
  return round.ask(viaTunnel) ? std::make_unique<Round>(std::move(round)) : nullptr;
}

bool QXDnsClient::useTunnel(std::span<const QXDnsQuery> queries) const {
  const std::string choice = settings_.get()->dns.orvel_override;
  if (choice == "no" || platform::isInvalidHost(tunnelHost_)) return false;
  // Without a fixed choice the tunnel is taken only when no query has an answer or a failure yet;
  // an empty batch passes too.
  return choice == "yes" || std::ranges::all_of(queries, [](const QXDnsQuery& query) {
           return query.state == QXDnsQuery::open;
         });
}

int QXDnsClient::listRetryDelay(std::span<QXDnsQuery> queries, int remainingSeconds, bool& stillOpen) const {
  int delay = 0;
  stillOpen = false;
  for (QXDnsQuery& query : queries) {
    if (query.state == QXDnsQuery::open && (query.zone == lblZone_ || query.zone == dnsblZone_)) {
      // An answer in hand is accepted when its retry wouldn't fit: with retryAfter 10 and 8
      // seconds left the query becomes answered, with 30 left it asks for a delay of 10.
      if (query.retryAfter >= remainingSeconds && !query.answerText.empty()) {
        query.state = QXDnsQuery::answered;
      } else {
        delay = std::max(delay, query.retryAfter);
      }
    }
    // Queries of other zones count here too, so stillOpen can be true with a delay of 0.
    stillOpen |= query.state == QXDnsQuery::open;
  }
  return delay;
}

}  // namespace Quellex
