// Random messages for the whole zendo kit. The tokens and the visible text must be
// the same however the message is cut into pieces. The first byte chooses how.

#include <algorithm>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <string>

#include "engine/base/text.h"
#include "engine/zendo/zendo.h"
#include "tests/fuzz/pieces.h"

namespace Quellex {
namespace {

int noteToken(scanninfo*, void* user, const zendo_token& token, zendo_action&) {
  const bool isTime = token.code == ZENDO_SENDER_TIME || token.code == ZENDO_XRECEIVED_TIME;
  std::string& seen = *static_cast<std::string*>(user);
  seen += std::to_string(token.code) + " ";
  if (!isTime) seen.append(token.text).append("\n");
  return 0;
}

// The texts of a part join, whatever pieces they come in.
int noteText(scanninfo*, void* user, std::string_view text, std::string_view written) {
  static_cast<std::string*>(user)[1].append(text);
  static_cast<std::string*>(user)[2].append(written);
  return 0;
}

// Ends the program where the two differ, and shows the place.
void requireSame(const std::string& whole, const std::string& pieces) {
  if (whole == pieces) return;
  const size_t same = static_cast<size_t>(
      std::mismatch(whole.begin(), whole.end(), pieces.begin(), pieces.end()).first - whole.begin());
  const size_t start = same - std::min<size_t>(same, 80);
  std::fprintf(stderr, "whole:\n%s\npieces:\n%s\n", whole.substr(start, 160).c_str(),
               pieces.substr(start, 160).c_str());
  std::abort();
}

struct Kit {
  Kit() : context(zendo_init(1)) {
    zendo_set_token_callback_ext(context, noteToken);
    zendo_set_text_callback(context, noteText);
    zendo_set_max_phrase_length(context, 3);
    zendo_set_as_mail_programs(context, true);
    if (zendo_prepare(context) != ZENDO_OK) std::abort();
  }

  void read(std::string_view message, size_t chunkSize, zendo_scan_mode mode, bool words, std::string* seen) {
    scanninfo* scanner = zendo_start_process_message(context, seen, mode);
    if (!scanner) std::abort();
    zendo_set_no_words(scanner, !words);
    while (!message.empty() && zendo_process_chunk(scanner, message.substr(0, chunkSize)) == ZENDO_OK) {
      message.remove_prefix(std::min(chunkSize, message.size()));
    }
    zendo_process_chunk(scanner, {});
    zendo_end_process_message(scanner, false);
  }

  zendo_context* context;
};

}  // namespace
}  // namespace Quellex

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace Quellex;
  if (size == 0) return 0;
  static Kit kit;
  const zendo_scan_mode mode = static_cast<zendo_scan_mode>((data[0] & 3) % 3);
  const bool words = data[0] & 4;
  const size_t chunkSize = 1 + (data[0] >> 3) * 7;
  const std::string_view message(reinterpret_cast<const char*>(data + 1), size - 1);

  std::string whole[3], pieces[3];
  kit.read(message, message.size() + 1, mode, words, whole);
  kit.read(message, chunkSize, mode, words, pieces);
  if (mayDifferInPieces(message)) return 0;
  for (int i = 0; i < 3; ++i) requireSame(whole[i], pieces[i]);
  return 0;
}
