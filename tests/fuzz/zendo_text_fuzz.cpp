// Random messages for the decoder and the HTML scanner. How a message arrives, how
// much room there is for its text and whether its lines end with CR LF or with LF
// must make no difference. The first byte chooses.

#include <cstdint>
#include <cstdlib>

#include "engine/zendo/html/test_reader.h"
#include "tests/fuzz/pieces.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace Quellex;
  if (size == 0) return 0;
  static TestReader reader, again;
  reader.readsHtml = again.readsHtml = data[0] & 1;
  reader.options.keep_body = again.options.keep_body = data[0] & 2;
  for (TestReader* each : {&reader, &again})
    each->options.as_mail_programs = each->charsets.as_mail_programs = data[0] & 8;
  const size_t chunkSize = 1 + (data[0] >> 4);
  const size_t room = data[0] & 4 ? 64 : 4096;

  const std::string_view message(reinterpret_cast<const char*>(data + 1), size - 1);
  reader.read(message);
  again.read(message, chunkSize, room);
  if (mayDifferInPieces(message)) return 0;
  if (reader.log != again.log || reader.bodies != again.bodies) std::abort();
  return 0;
}
