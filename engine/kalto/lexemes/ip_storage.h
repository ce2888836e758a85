// The address ranges of a database, "ips": IPv4 ranges in ascending order, each with its data.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "engine/kalto/lexemes/common.h"
#include "platform/mapped_file.h"

namespace Quellex {

// The header holds this, the version, the number of ranges and the size of the data area. A range is its
// first and last address and the place of its data in that area.
inline constexpr uint32_t IP_MAGIC = 0xFFFFCEAD;

// Only mapped, and never changed: any number of threads may read it.
struct ip_storage_ctx {
  platform::MappedFile file;
  uint32_t version = 0;
  uint32_t count = 0;
  std::string_view ranges;
  std::string_view data;
};

// Null when the file can't be read or its header doesn't fit it.
std::unique_ptr<ip_storage_ctx> ip_storage_init(const std::string& path);

// Looks for the address that the text begins with: 1 found, 0 not found, LEX_INVALID for no address.
// `position` is that of the range in the file.
int ip_search(const ip_storage_ctx& storage, std::string_view text, std::string_view& data,
              uint32_t& position);

// Keys are "first-last".
int ip_storage_export_ext(const ip_storage_ctx& storage, const lex_visitor& visit);
int ip_storage_export(const ip_storage_ctx& storage, std::ostream& lines, const lex_printer& print);

// Takes four decimal numbers with dots between them off the start of a text.
std::optional<uint32_t> ip_take_address(std::string_view& text);

}  // namespace Quellex
