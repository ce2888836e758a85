// zendoscan FILE...: prints the tokens of mail messages and the text in them that
// a person would see.
//   -q  only the text      -t  only the tokens      -a  single characters too
//
// zendoscan --stat STATISTICS [--spam|--ham] [FILE...]: adds the features of the
// messages to a statistics file, which is made when it is missing. Files that are
// statistics themselves are merged into it.
// zendoscan --export STATISTICS: prints a statistics file as text.
//
// zendoscan --digests FILE: prints what goes into the fuzzy digests of a message, and the digests as
// the engine makes them with its default options. Compare two to see why they differ.

#include <cstdio>
#include <cstring>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "engine/base/text.h"
#include "engine/zendo/digest/calculation.h"
#include "engine/zendo/statistics.h"
#include "engine/zendo/zendo.h"
#include "platform/code_page.h"
#include "platform/file.h"
#include "platform/output.h"

using namespace Quellex;

namespace {

struct Options {
  bool tokens = true;
  bool text = true;
  bool characters = false;
} options;

// Whoever sent the mail wrote the text. Its lines are parted by `lineFeed`.
std::string printable(std::string_view text, std::string_view lineFeed) {
  std::string result;
  for (const std::string_view line : splitViews(text, "\n"))
    (result += platform::printableText(line)) += lineFeed;
  result.resize(result.size() - lineFeed.size());
  return result;
}

int onToken(scanninfo*, void*, const zendo_token& token, zendo_action& action) {
  if (action == ZENDO_SKIP && !options.characters) return 0;
  const char* name = token.code > ZENDO_FEATURE_BASE ? zendo_feature_type_name(token.code) : "";
  std::string text = printable(token.text, "\\n");
  if (int64_t time = zendo_token_time(token.text);
      token.code < ZENDO_FEATURE_BASE && time > 0 && token.text.size() == 8)
    if (time < (int64_t{1} << 33)) text = std::to_string(time);
  std::printf("%d %-12s %s", token.code, name, text.c_str());
  if (token.phone)
    std::printf("  (confidence %d, country %d)", token.phone->confidence, token.phone->country_code);
  if (const zendo_disguise* index = token.disguise) {
    std::printf("  (disguised: kind %d, amount %d, plausibility %d, country %d)", index->kind, index->amount,
                index->plausibility, index->country_code);
  }
  std::printf("\n");
  return 0;
}

int onText(scanninfo*, void* user, std::string_view text, std::string_view) {
  static_cast<std::string*>(user)->append(text);
  return 0;
}

std::optional<std::string> readMail(const char* path) {
  std::string mail;
  if (platform::readFile(path, mail)) return mail;
  std::fprintf(stderr, "zendoscan: can't read %s\n", path);
  return {};
}

bool isDone(const std::string& path, int result) {
  if (result == ZENDO_OK) return true;
  std::fprintf(stderr, "zendoscan: %s: %s\n", path.c_str(), zendo_result_text(result));
  return false;
}

// Makes a kit that reads mail as the engine does. It still has to be prepared.
zendo_context* makeReader() {
  zendo_context* kit = zendo_init(1);
  if (!kit) return nullptr;
  zendo_set_default_no_words(kit, false);
  zendo_set_stat_table_size(kit, 0);
  zendo_set_as_mail_programs(kit, true);
  return kit;
}

int printMail(int argc, char** argv) {
  int first = 1;
  for (; first < argc && argv[first][0] == '-'; ++first) {
    if (std::strchr(argv[first], 'q')) options.tokens = false;
    if (std::strchr(argv[first], 't')) options.text = false;
    if (std::strchr(argv[first], 'a')) options.characters = true;
  }
  zendo_context* kit = makeReader();
  if (!kit) return 1;
  if (options.tokens) zendo_set_token_callback_ext(kit, onToken);
  zendo_set_text_callback(kit, onText);
  if (zendo_prepare(kit) != ZENDO_OK) return 1;

  int failures = 0;
  for (int i = first; i < argc; ++i) {
    const auto mail = readMail(argv[i]);
    std::string text;
    const int result = mail ? zendo_process_message(kit, &text, *mail, {}) : int{ZENDO_OK};
    if (options.text)
      std::printf("%s%s\n", options.tokens ? "---- text ----\n" : "", printable(text, "\n").c_str());
    if (!mail || !isDone(argv[i], result)) ++failures;
  }
  zendo_free(kit);
  return failures == 0 && platform::finishOutput() ? 0 : 1;
}

struct Digests {
  fl_calculation calculation;
  bool multipartStarts = false;
  bool inPreamble = false;

  static int onToken(scanninfo*, void* user, const zendo_token& token, zendo_action&) {
    static_cast<Digests*>(user)->take(token.code, token.text);
    return 0;
  }
  static int onTag(scanninfo*, void* user, int, std::string_view name, size_t, bool isEnd) {
    const std::string text = (isEnd ? "/" : "") + std::string(name);
    fl_process_zendo_token(static_cast<Digests*>(user)->calculation, 0, text, FL_HTML_TAG);
    return 0;
  }

  // To the digests a multipart's own text ends where its first part begins.
  void take(int code, std::string_view text) {
    const bool beginsPart =
        code == ZENDO_FIELD_START || code == ZENDO_BODY_START || code == ZENDO_ATTACHED_MESSAGE_START;
    if (beginsPart && std::exchange(inPreamble, std::exchange(multipartStarts, false)))
      fl_process_token(calculation, ZENDO_MULTIPART_END, {});
    if (code == ZENDO_MULTIPART_START) multipartStarts = true;
    if (code != ZENDO_MULTIPART_END) fl_process_token(calculation, code, text);
  }
};

int printDigests(const char* path) {
  const auto mail = readMail(path);
  zendo_context* kit = mail ? makeReader() : nullptr;
  if (!kit) return 1;
  zendo_set_token_callback_ext(kit, Digests::onToken);
  zendo_set_html_tag_callback(kit, Digests::onTag);
  zendo_set_lowercase(kit, true);
  zendo_set_limit(kit, 13'000);
  int result = zendo_prepare(kit);
  Digests digests;
  for (std::FILE* printTo : {stdout, static_cast<std::FILE*>(nullptr)}) {
    digests = {};
    fl_calculation_init(digests.calculation, "((filter_subject;filter_body)|md5)");
    digests.calculation.print_to = printTo;
    fl_start_calculation(digests.calculation, ~0u);
    if (result == ZENDO_OK) result = zendo_process_message(kit, &digests, *mail, {});
    fl_finish_calculation(digests.calculation);
  }
  zendo_free(kit);
  for (int metric = 0; const fl_metric_result& made : fl_get_multi_results(digests.calculation)) {
    std::printf("digest %d: %s, quality %u\n", metric++, made.digest.empty() ? "none" : made.digest.c_str(),
                made.quality);
    fl_printTokenStats(stdout, made.stat);
  }
  return isDone(path, result) && platform::finishOutput() ? 0 : 1;
}

// Statistics files that the kit has written start with these four bytes.
bool isStatistics(const std::string& path, std::string_view bytes) {
  return path.ends_with(".gz") || bytes.starts_with("\xa7\x57\x11\x4e");
}

int countMail(int argc, char** argv) {
  const std::string target = argv[2];
  zendo_context* kit = zendo_init(1);
  if (!kit) return 1;
  zendo_set_default_no_words(kit, false);
  if (zendo_prepare(kit) != ZENDO_OK) return 1;

  int failures = 0;
  if (platform::fileStatus(target) && !isDone(target, zendo_load_statistics(kit, target))) return 1;
  zendo_message_class flags;
  for (int i = 3; i < argc; ++i) {
    const std::string_view argument = argv[i];
    if (argument == "--spam" || argument == "--ham") {
      flags.spam = argument == "--spam";
      flags.ham = !flags.spam;
      continue;
    }
    const auto bytes = readMail(argv[i]);
    if (!bytes) {
      ++failures;
      continue;
    }
    const int result = isStatistics(argv[i], *bytes) ? zendo_load_statistics(kit, argv[i])
                                                     : zendo_process_message(kit, nullptr, *bytes, flags);
    if (!isDone(argv[i], result)) ++failures;
  }
  if (!isDone(target, zendo_save_statistics(kit, target, false))) ++failures;
  zendo_free(kit);
  return failures == 0 ? 0 : 1;
}

}  // namespace

int main(int argc, char** argv) {
  const std::string_view mode = argc > 2 ? argv[1] : "";
  if (mode == "--stat") return countMail(argc, argv);
  if (mode == "--digests") return printDigests(argv[2]);
  if (mode == "--export") {
    const int result = zendo_export_statistics_file(argv[2], stdout);
    return isDone(argv[2], result) && platform::finishOutput() ? 0 : 1;
  }
  if (argc > 1 && argv[argc - 1][0] != '-') return printMail(argc, argv);
  std::fprintf(stderr,
               "usage: zendoscan [-q] [-t] [-a] FILE...\n"
               "       zendoscan --stat STATISTICS [--spam|--ham] FILE...\n"
               "       zendoscan --export STATISTICS\n"
               "       zendoscan --digests FILE\n");
  return 2;
}
