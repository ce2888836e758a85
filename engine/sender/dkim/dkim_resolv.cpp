/*
 * Fetches key records as TXT answers from an orvel service and turns its codes into DKIM statuses.
 * A query subscribes to a name, is waited for, and then has its answer copied; keySource does all
 * three in one call, while a caller who doesn't want to block can start a query and ask for the
 * answer himself. The service is the caller's or one that dkim_lib_init_resolver sets up, and the
 * destructor closes only the latter.
 */
#include "engine/sender/dkim/dkim_resolv.h"

#include "engine/base/files.h"
#include "engine/base/text.h"

namespace Quellex {
namespace {

// The message ends where its code belongs.
bool succeeded(int code, const std::string& message) {
  if (code != ORVEL_OK) ZENDO_LOG_ERROR(DKIM_RESOLVER_ERROR, "%s %d", message.c_str(), code);
  return code == ORVEL_OK;
}

bool setUp(orvel_context& service, const dkim_resolver::Options& options) {
  const auto set = [&](orvel_option option, const char* name, uint32_t value) {
    return succeeded(orvel_set_opt(service, option, value),
                     formatString("Unable to set option (%s), target value - %u, code -", name, value));
  };
  return set(ORVEL_NEGATIVE_TTL, "NXDOM_TTL", options.negative_ttl) &&
         set(ORVEL_MINIMUM_TTL, "MIN_TTL", options.minimum_ttl) &&
         set(ORVEL_MIN_CACHE_DELAY, "CACHE_DELAY", 0) && set(ORVEL_CLOSE_FAST, "CLOSE_FAST", 1) &&
         succeeded(
             orvel_set_dns_server(service, options.server, options.port, false),
             formatString("Unable to set dns server, target values: server - %s, port - %d. Error code:",
                          options.server.c_str(), options.port));
}

}  // namespace

std::unique_ptr<dkim_resolver> dkim_resolver::dkim_lib_init_resolver(const Options& options) {
  std::unique_ptr<orvel_context> service;
  if (!succeeded(orvel_init(service, options.table_size, options.cache_size),
                 "Unable to initialize orvel handler, code -"))
    return nullptr;
  // Without a cache the name stays empty, so that no file is read here and the destructor saves
  // none.
  const std::string file = options.cache_size > 0 ? options.cache_file : "";
  if (fileExists(file) &&
      !succeeded(orvel_cacheload(*service, file), "Unable to load cache from file " + file + ", code -"))
    return nullptr;
  if (!setUp(*service, options) ||
      !succeeded(orvel_open(*service), "Unable to open initialized orvel handler, code -"))
    return nullptr;
  // The reference stays good after the move below, as moving a unique_ptr leaves the object where
  // it is.
  auto resolver = std::make_unique<dkim_resolver>(*service);
  resolver->own_ = std::move(service);
  resolver->cacheFile_ = file;
  return resolver;
}

dkim_resolver::~dkim_resolver() {
  if (own_) succeeded(orvel_close(*own_), "Error occured while closing orvel instance, code -");
  // own_ is destroyed only after this body, so the closed context is still there for the save.
  if (!cacheFile_.empty())
    succeeded(orvel_cachesave(*own_, cacheFile_), "Error occured while trying to save cache, code -");
}

dkim_status dkim_resolver::dkim_key_query_start(const dkim_sig& signature, platform::Timeout timeout,
                                                Query& query) const {
  orvel_query_node* node = nullptr;
  const int code = orvel_subscribe_node(service_, DNS_TXT, signature.dkim_key_query_name(), 0,
                                        platform::Deadline(timeout), node);
  if (code != ORVEL_OK) return code == ORVEL_TIMED_OUT ? DKIM_PENDING : DKIM_RESOLVER_ERROR;
  // The last copy of the query ends the subscription. It refers to the service, not to the
  // resolver, and has to be gone before the service is.
  query.reset(node,
              [&service = service_](orvel_query_node* held) { orvel_unsubscribe_node(service, *held); });
  return DKIM_OK;
}

dkim_status dkim_resolver::dkim_key_query_answer(const Query& query, std::string& record) const {
  std::vector<orvel_answer> answers;
  const int code = orvel_copy_answer(service_, *query, answers);
  // Here ORVEL_NO_DATA means that the answer hasn't come yet; as the status of an answer, below,
  // it means that there is no key.
  if (code != ORVEL_OK) return code == ORVEL_NO_DATA ? DKIM_PENDING : DKIM_RESOLVER_ERROR;
  const orvel_answer& first = answers.front();
  if (first.status == ORVEL_NO_DATA || first.status == ORVEL_NXDOMAIN) return DKIM_NO_KEY;
  if (first.status != ORVEL_OK) return DKIM_RESOLVER_ERROR;
  if (first.answer.items.size() != 1) return DKIM_MULTIPLE_REPLIES;
  record = first.answer.items.front().data;
  return DKIM_OK;
}

dkim_key_source dkim_resolver::keySource(platform::Timeout timeout) const {
  return [this, timeout](const dkim_sig& signature, std::string& record) {
    // Started before the subscription, so that waiting for a slot counts: of 300 ms, 100 spent
    // there leave 200 for the answer.
    const platform::Deadline deadline(timeout);
    Query query;
    if (const dkim_status status = dkim_key_query_start(signature, timeout, query)) return status;
    if (orvel_wait_node(service_, query.get(), ORVEL_WAIT_ALL_ZONES, deadline) != ORVEL_OK)
      return DKIM_RESOLVER_ERROR;
    return dkim_key_query_answer(query, record);
  };
}

}  // namespace Quellex
