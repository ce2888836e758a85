// Reads any bytes as the file of a word history, and as a message that is scored and learnt.
#include <cstdint>

#include "engine/message/message.h"
#include "engine/message/test_engine.h"

using namespace Quellex;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const std::string_view text(reinterpret_cast<const char*>(data), size);
  WordTable().read(sourceOf(text));

  static TestEngine engine;
  engine.options->learning.enable_word_training = true;
  QXMessage message(engine);
  unsigned score = 0;
  if (message.computeScore(text.data(), static_cast<unsigned>(size), &score) != 0) return 0;
  int64_t sum = 0;
  for (const Evidence& reason : message.verdict().reasons) sum += reason.points;
  if (sum != score) __builtin_trap();
  engine.words->train(message.learntMessage(), size % 2 ? MessageKind::spam : MessageKind::ham, 15, 100);
  return 0;
}
