// Random statistics files: what is read of them can be written and read again.

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <string>
#include <vector>

#include "engine/zendo/statistics/stat_file.h"

namespace Quellex {
namespace {

std::vector<zendo_stat_record> readAll(std::string bytes) {
  std::vector<zendo_stat_record> records;
  StatFileReader file;
  if (file.open(std::move(bytes), "fuzz") != ZENDO_OK) return records;
  for (zendo_stat_record record; file.next(record) == ZENDO_OK;) records.push_back(record);
  return records;
}

bool isSame(const zendo_stat_record& a, const zendo_stat_record& b) {
  return a.type == b.type && a.feature == b.feature && a.counters == b.counters &&
         a.attributes.data == b.attributes.data && a.attributes.user_data == b.attributes.user_data;
}

}  // namespace
}  // namespace Quellex

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace Quellex;
  // Chance does not find the four bytes that a file begins with.
  static const std::string magic = StatFileWriter({}).finish().substr(0, 4);
  const auto records = readAll(magic + std::string(reinterpret_cast<const char*>(data), size));
  StatFileWriter writer({.long_indexes = true, .userdata_size = size});
  for (const zendo_stat_record& record : records) writer.add(record);
  const std::vector<zendo_stat_record> again = readAll(writer.finish());
  if (!std::equal(records.begin(), records.end(), again.begin(), again.end(), isSame)) std::abort();
  return 0;
}
