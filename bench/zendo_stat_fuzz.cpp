// Random statistics files: whatever is read can be written and read again.

#include <cstdint>
#include <cstdlib>
#include <string>

#include "engine/zendo/stat_file.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace Quellex;
  StatFileReader file;
  // Input that is no statistics file is an ordinary case, not a finding.
  if (file.open(std::string(reinterpret_cast<const char*>(data), size), "fuzz") != ZENDO_OK) return 0;
  zendo_stat_record record;
  while (file.next(record) == ZENDO_OK) {
    // Each record gets a file of its own, whose room for user data is that of the record.
    StatFileWriter writer({.long_indexes = true, .userdata_size = record.attributes.user_data.size()});
    writer.add(record);
    StatFileReader again;
    zendo_stat_record same;
    // The fuzzer takes an abort as a finding and keeps the input that led to it.
    if (again.open(writer.finish(), "again") != ZENDO_OK || again.next(same) != ZENDO_OK) std::abort();
    if (same.feature != record.feature || same.counters != record.counters ||
        same.attributes.data != record.attributes.data)
      std::abort();
  }
  return 0;
}
