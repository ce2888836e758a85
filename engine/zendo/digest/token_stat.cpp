/*
 * Sorts tokens into classes and counts them by class and part. Weighing and counting rest on the
 * same classing function, so a token's weight and its row in the counters belong together. The
 * remaining functions are for inspection: they print counters and tokens, or collect in a separate
 * list how often each text came.
 */
#include "engine/zendo/digest/token_stat.h"

#include <algorithm>
#include <numeric>

#include "engine/base/text.h"
#include "engine/zendo/text/token.h"

namespace Quellex {

fl_class fl_token_class(int kind, int code) {
  // HTML tokens are classed by kind alone, so their code may be 0.
  if (kind == FL_HTML_TAG) return FL_TAG;
  if (kind == FL_HTML_ATTRIBUTE) return FL_ATTRIBUTE;
  if (kind != FL_SCANNER_TOKEN) return FL_NO_CLASS;
  if (zendo_is_word(code)) return FL_DICT_WORD;
  switch (code) {
    case ZENDO_DOMAIN:
    case ZENDO_IPDOMAIN:
      return FL_URL_DOMAIN;
    case ZENDO_PHONE:
      return FL_PHONE;
    case ZENDO_SENDER_IP:
    case ZENDO_SENDER_TIME:
    case ZENDO_RFDOMAIN1:
    case ZENDO_RFDOMAIN2:
    case ZENDO_FROMEMAIL:
    case ZENDO_SMTPFROMDOMAIN:
    case ZENDO_SMTPFROMIP:
      return FL_SERVICE;
  }
  // A code between these two that no line above takes becomes a service token, so their order in
  // the enumeration matters.
  return code >= ZENDO_HEADERTOEMAIL && code <= ZENDO_SMTPFROMEMAIL ? FL_SERVICE : FL_NO_CLASS;
}

void fl_addToStatistic(fl_stat& stat, const fl_token& token) {
  const fl_class found = fl_token_class(token.kind, token.code);
  // Both values are -1 and would index in front of the arrays below.
  if (token.part == FL_NO_PART || found == FL_NO_CLASS) return;
  ++stat.total[found];
  ++stat.in_part[found][token.part];
  stat.quality[found] += token.weight;
}

// The totals are enough, as one of them goes up with each token counted.
bool fl_is_stat_empty(const fl_stat& stat) { return stat.total == fl_stat().total; }

uint32_t fl_stat_quality(const fl_stat& stat) {
  // The class does not matter here: an HTML tag in the body is enough.
  const bool hasBody =
      std::ranges::any_of(stat.in_part, [](const auto& parts) { return parts[FL_BODY] > 0; });
  if (!hasBody && stat.total[FL_SERVICE] == 0) return 0;
  return std::accumulate(stat.quality.begin(), stat.quality.end(), 0u);
}

int fl_printTokenStats(std::FILE* stream, const fl_stat& stat, const char* title) {
  constexpr const char* kLabels[FL_CLASSES] = {"dictWord", "url_domain", "phone",
                                               "service",  "html_tag",   "html_attr"};
  std::string text = formatString("%s (Total:Header:Subject:Preamble:Body):\n", title ? title : "Counters");
  for (int i = 0; i < FL_CLASSES; ++i) {
    // These names follow the order of fl_part, and the labels that of fl_class, so a change to
    // either enumeration has to be made here too.
    const auto& [header, subject, preamble, body] = stat.in_part[i];
    text +=
        formatString("\t%s :\t%u:%u:%u:%u:%u\n", kLabels[i], stat.total[i], header, subject, preamble, body);
  }
  const auto& sums = stat.quality;
  return std::fprintf(stream, "%sQuality: %u:%u:%u:%u:%u:%u\n", text.c_str(), sums[0], sums[1], sums[2],
                      sums[3], sums[4], sums[5]);
}

void fl_print_token(const fl_token& token, std::FILE* stream) {
  const char* name = token.code > ZENDO_FEATURE_BASE ? zendo_feature_type_name(token.code) : nullptr;
  std::fprintf(stream, "Token: type=%d %d %-20s len=%2d val: <", token.code, token.part,
               name ? name : "(null)", static_cast<int>(token.text.size()));
  // Written by length, because the view need not end in a zero byte.
  for (const char c : token.text) std::fputc(c, stream);
  std::fputs(">\n", stream);
}

void fl_add_to_stat(std::vector<fl_stat_entry>& entries, const fl_token& token) {
  auto entry = std::ranges::find(entries, token.text, &fl_stat_entry::text);
  // The entry keeps the code of the first token with this text. The iterator is taken anew, as
  // insert may move the entries.
  if (entry == entries.end()) entry = entries.insert(entry, {token.code, std::string(token.text)});
  ++entry->occurrences;
  entry->in_body += token.part == FL_BODY;
  entry->in_subject += token.part == FL_SUBJECT;
}

void fl_sort_stat(std::vector<fl_stat_entry>& entries) {
  // Bytes are compared, so "a" comes before "ab" and "ab" before "b"; the order of arrival is
  // lost.
  std::ranges::sort(entries, {}, &fl_stat_entry::text);
}

}  // namespace Quellex
