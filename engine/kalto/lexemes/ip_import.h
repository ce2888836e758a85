// Collects address ranges and makes the content of an "ips" file of them.
#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "engine/kalto/lexemes/common.h"

namespace Quellex {

struct ip_import_ctx {
  struct Span {
    uint32_t last;
    size_t addition;  // whose data it has
  };
  std::map<uint32_t, Span> spans;  // by first address; they don't overlap
  std::vector<std::string> data;   // of each addition
};

// Ranges may overlap when their data is the same; else LEX_FAILED, and the import is of no more use.
int ip_add(ip_import_ctx& import, uint32_t first, uint32_t last, std::string_view data);
// The key is an address, two with "-" between them, or one with "/" and the length of a prefix.
// LEX_INVALID for any other.
int ip_import_add(ip_import_ctx& import, std::string_view key, std::string_view data);
bool ip_is_range(std::string_view key);
// Takes the addresses of such a key out of the ranges so far, so that they can get other data.
void ip_import_remove(ip_import_ctx& import, std::string_view key);

// Whether the key of an import line has one of these forms, whatever its numbers.
bool ip_is_range_text(std::string_view key);
// Such a line. One that is no good is skipped with a warning.
int ip_import_scan_line(ip_import_ctx& import, std::string_view key, std::string_view text, int line,
                        const lex_converter& convert);
// A text of such lines alone.
int ip_import_scan_file(ip_import_ctx& import, std::istream& lines, const lex_converter& convert,
                        int first_line = 1);

// Empty without ranges.
std::string ip_import_create_db(const ip_import_ctx& import);

}  // namespace Quellex
