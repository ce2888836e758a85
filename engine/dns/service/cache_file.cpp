// Each block of the file is marked with the role that its cache had. Older files have one block for both
// roles: nobody can tell its answers from what servers said unasked, so it is passed over.
#include <fstream>

#include "engine/dns/cache/dump.h"
#include "engine/dns/service/orvel.h"
#include "engine/kit/kit_log.h"

namespace Quellex {
namespace {

constexpr size_t kMarkSize = 4;

// Lists just the attached caches, each with the role that marks its block. The pointers are
// borrowed from the resolver and hold while it keeps its caches.
std::vector<std::pair<dns_cache*, uint32_t>> cachesOf(const dns_ctx& resolver) {
  std::vector<std::pair<dns_cache*, uint32_t>> caches;
  if (resolver.answer_cache) caches.emplace_back(resolver.answer_cache.get(), DNS_ANSWER_CACHE);
  if (resolver.recursion_cache) caches.emplace_back(resolver.recursion_cache.get(), DNS_RECURSION_CACHE);
  return caches;
}

int failed(int resolverResult, const char* message) {
  ZENDO_LOG_ERROR(orvel_dns_error(resolverResult), "%s", message);
  return orvel_dns_error(resolverResult);
}

}  // namespace

int orvel_cachesave(const orvel_context& ctx, const std::string& path) {
  std::vector<dns_dump_source> blocks;
  for (const auto& [cache, role] : cachesOf(ctx.resolver))
    dns_write_u32(blocks.emplace_back(dns_dump_source{cache, {}}).user_data, role);
  const int result = dns_dump_save(path, blocks);
  return result == DNS_OK ? ORVEL_OK : failed(result, "Unable to finalize dump saving");
}

int orvel_cacheload(orvel_context& ctx, const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  if (!file) {
    ZENDO_LOG_ERROR(ORVEL_FILE_ERROR, "Unable to open file \"%s\" for reading", path.c_str());
    return ORVEL_FILE_ERROR;
  }
  if (dns_dump_check_header(file) != DNS_OK) {
    ZENDO_LOG_ERROR(ORVEL_FAILED, "Unable to initialize dump context");
    return ORVEL_FAILED;
  }

  std::vector<dns_dump_block> blocks;
  // The walk's result is put aside until the end, so that blocks found before the damage are still
  // loaded.
  const int walked = dns_dump_blocks(file, blocks);
  for (const dns_dump_block& block : blocks) {
    // A longer mark can't be a role. Nothing of this block is loaded, though earlier ones already
    // were.
    if (block.user_data.size() > kMarkSize) return failed(DNS_E_NOMEM, "Unable to read user-data for cache");
    for (const auto& [cache, role] : cachesOf(ctx.resolver)) {
      // Marks are compared whole, not bit by bit, so one with both role bits matches neither
      // cache. A block whose cache isn't attached is skipped in the same way, without an error.
      if (dns_read_u32(block.user_data) != role) continue;
      const int result = dns_dump_load_cache(file, block, *cache, dns_clock());
      // DNS_E_NODATA doesn't end the load; the blocks after it still get their turn.
      if (result != DNS_OK && result != DNS_E_NODATA)
        return failed(result, "Unable to load final answers cache");
    }
  }
  return walked == DNS_OK ? ORVEL_OK : failed(walked, "Error during caches enumeration in dump");
}

}  // namespace Quellex
