// zendoscan FILE...: prints the tokens of mail messages and the text in them that
// a person would see.
//   -q  only the text      -t  only the tokens      -a  single characters too

#include <cstdio>
#include <cstring>
#include <ctime>
#include <fstream>
#include <iterator>
#include <string>

#include "engine/zendo/zendo.h"

using namespace Quellex;

namespace {

struct Options {
  bool tokens = true;
  bool text = true;
  bool characters = false;
} options;

std::string printable(std::string_view text) {
  std::string result;
  for (char c : text) {
    if (c == '\n')
      result += "\\n";
    else
      result += static_cast<unsigned char>(c) < ' ' ? '?' : c;
  }
  return result;
}

int onToken(scanninfo*, void*, const zendo_token& token, zendo_action& action) {
  const bool single = action == ZENDO_SKIP;
  if (!options.tokens || (single && !options.characters)) return 0;
  const char* name = token.code > ZENDO_FEATURE_BASE ? zendo_feature_type_name(token.code) : "";
  std::string text = printable(token.text);
  if (int64_t time = zendo_token_time(token.text);
      token.code < ZENDO_FEATURE_BASE && time > 0 && token.text.size() == 8)
    if (time < (int64_t{1} << 33)) text = std::to_string(time);
  std::printf("%d %-12s %s", token.code, name, text.c_str());
  if (token.phone)
    std::printf("  (confidence %d, country %d)", token.phone->confidence, token.phone->country_code);
  std::printf("\n");
  return 0;
}

int onText(scanninfo*, void* user, std::string_view text) {
  static_cast<std::string*>(user)->append(text);
  return 0;
}

}  // namespace

int main(int argc, char** argv) {
  int first = 1;
  for (; first < argc && argv[first][0] == '-'; ++first) {
    if (std::strchr(argv[first], 'q')) options.tokens = false;
    if (std::strchr(argv[first], 't')) options.text = false;
    if (std::strchr(argv[first], 'a')) options.characters = true;
  }
  if (first == argc) {
    std::fprintf(stderr, "usage: zendoscan [-q] [-t] [-a] FILE...\n");
    return 2;
  }
  zendo_context* kit = zendo_init(1);
  zendo_set_default_no_words(kit, false);
  zendo_set_token_callback_ext(kit, onToken);
  zendo_set_text_callback(kit, onText);
  if (!kit || zendo_prepare(kit) != ZENDO_OK) return 1;

  int failures = 0;
  for (int i = first; i < argc; ++i) {
    std::ifstream file(argv[i], std::ios::binary);
    if (!file) {
      std::fprintf(stderr, "zendoscan: can't read %s\n", argv[i]);
      ++failures;
      continue;
    }
    std::string mail{std::istreambuf_iterator<char>(file), {}};
    std::string text;
    int result = zendo_process_message(kit, &text, mail, {});
    if (options.text) std::printf("%s%s\n", options.tokens ? "---- text ----\n" : "", text.c_str());
    if (result != ZENDO_OK) {
      std::fprintf(stderr, "zendoscan: %s: %s\n", argv[i], zendo_result_text(result));
      ++failures;
    }
  }
  zendo_free(kit);
  return failures == 0 ? 0 : 1;
}
