#include "engine/sender/dkim/dkim_resolv.h"

#include "engine/base/files.h"

namespace Quellex {

std::unique_ptr<dkim_resolver> dkim_resolver::dkim_lib_init_resolver(const Options& options) {
  const auto failed = [](int code, const char* step) {
    if (code != ORVEL_OK) ZENDO_LOG_ERROR(DKIM_RESOLVER_ERROR, "Unable to %s, code - %d", step, code);
    return code != ORVEL_OK;
  };
  const std::string file = options.cache_size > 0 ? options.cache_file : "";
  std::unique_ptr<orvel_context> service;
  if (failed(orvel_init(service, options.table_size, options.cache_size), "initialize orvel handler") ||
      failed(orvel_zonesmap_reset(*service), "initialize orvel zone map") ||
      (fileExists(file) && failed(orvel_cacheload(*service, file), "load cache from file")) ||
      failed(orvel_set_opt(*service, ORVEL_NEGATIVE_TTL, options.negative_ttl), "set option (NXDOM_TTL)") ||
      failed(orvel_set_opt(*service, ORVEL_MINIMUM_TTL, options.minimum_ttl), "set option (MIN_TTL)") ||
      failed(orvel_set_opt(*service, ORVEL_MIN_CACHE_DELAY, 0), "set option (CACHE_DELAY)") ||
      failed(orvel_set_opt(*service, ORVEL_CLOSE_FAST, 1), "set option (CLOSE_FAST)") ||
      failed(orvel_set_dns_server(*service, options.server, options.port, false), "set dns server") ||
      failed(orvel_open(*service), "open initialized orvel handler")) {
    return nullptr;
  }
  auto resolver = std::make_unique<dkim_resolver>(*service);
  resolver->own_ = std::move(service);
  resolver->cacheFile_ = file;
  return resolver;
}

dkim_resolver::~dkim_resolver() {
  if (own_) orvel_close(*own_);
  if (const int code = cacheFile_.empty() ? ORVEL_OK : orvel_cachesave(*own_, cacheFile_)) {
    ZENDO_LOG_ERROR(DKIM_RESOLVER_ERROR, "Error occured while trying to save cache, code - %d", code);
  }
}

dkim_status dkim_resolver::dkim_key_query_start(const dkim_sig& signature, platform::Timeout timeout,
                                                Query& query) const {
  orvel_query_node* node = nullptr;
  const int code = orvel_subscribe_node(service_, DNS_TXT, signature.dkim_key_query_name(), 0,
                                        platform::Deadline(timeout), node);
  if (code != ORVEL_OK) return code == ORVEL_TIMED_OUT ? DKIM_PENDING : DKIM_RESOLVER_ERROR;
  query.reset(node,
              [&service = service_](orvel_query_node* held) { orvel_unsubscribe_node(service, *held); });
  return DKIM_OK;
}

dkim_status dkim_resolver::dkim_key_query_answer(const Query& query, std::string& record) const {
  std::vector<orvel_answer> answers;
  const int code = orvel_copy_answer(service_, *query, answers);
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
    const platform::Deadline deadline(timeout);
    Query query;
    if (const dkim_status status = dkim_key_query_start(signature, timeout, query)) return status;
    if (orvel_wait_node(service_, query.get(), ORVEL_WAIT_ALL_ZONES, deadline) != ORVEL_OK)
      return DKIM_RESOLVER_ERROR;
    return dkim_key_query_answer(query, record);
  };
}

}  // namespace Quellex
