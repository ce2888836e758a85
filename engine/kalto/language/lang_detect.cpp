#include "engine/kalto/language/lang_detect.h"

#include <algorithm>
#include <numeric>
#include <utility>

#include "engine/kalto/lexemes/value_pack.h"
#include "engine/kit/kit_log.h"
#include "engine/zendo/text/feature_types.h"

namespace Quellex {
namespace {

constexpr int kSure = 100;
constexpr int kUnrecognised = 5;  // what such a word weighs
constexpr size_t kMostStoredPairs = 68;

void loadBlooms(lang_detector& detector, const std::string& folder) {
  detector.blooms.resize(LANG_LANGUAGES);
  bool any = false;
  for (int id = 1; id < LANG_LANGUAGES; ++id) {
    auto& [library, check] = detector.blooms[id];
    library = platform::SharedLibrary(folder + '/' + std::string(lang_name(id)) + ".so");
    check = reinterpret_cast<decltype(lang_detector::Bloom::checkEntryInBloomEX)>(
        library.symbol("checkEntryInBloomEX"));
    if (!check) library = {};
    any |= check != nullptr;
  }
  if (!any) ZENDO_LOG_WARNING("No one bloom library was found\n");
}

// 0 when none knows the word.
int askBlooms(const lang_detector& detector, const lang_script& script, std::string_view word) {
  if (detector.blooms.empty()) return 0;
  const lang_hashes hashes = lang_word_hashes(word);
  for (const int id : script.languages) {
    const auto check = detector.blooms[id].checkEntryInBloomEX;
    if (check && check(hashes.data(), static_cast<int>(hashes.size()))) return id;
  }
  return 0;
}

bool hasSet(const lang_detector& detector, int set) { return set >= 0 && set < std::ssize(detector.sets); }

int sumOf(const auto& counts) { return std::accumulate(counts.begin(), counts.end(), 0); }

}  // namespace

lang_hashes lang_word_hashes(std::string_view word) {
  lang_hashes h{};
  // The first eight take the byte, the next eight its complement.
  const auto mix = [](uint32_t* v, uint32_t b, uint32_t factor, uint32_t last) {
    v[0] ^= (v[0] << 7) + (v[0] >> 7) + b;
    v[1] = (v[1] * 33) ^ b;
    v[2] ^= v[2] * factor + b;
    v[3] = v[3] * 65599 + b;
    v[4] = v[4] * 65587 + b;
    v[5] ^= (v[5] << 5) + (v[5] >> 2) + b;
    v[6] = (v[6] * 16777619) ^ b;
    v[7] = (v[7] + b) * last;
    v[7] ^= v[7] >> 6;
  };
  for (const char c : word) {
    const uint32_t b = static_cast<uint8_t>(c);
    const auto turned = [b](int bits) {
      return static_cast<uint32_t>(static_cast<int32_t>(~b) >> bits) ^ (~b << bits);
    };
    mix(&h[0], b, 16777618, 1025);
    mix(&h[8], ~b, 16777874, 513);
    h[16] ^= (h[16] << 7) + (h[16] >> 7) + 8 * b + (b >> 3);
    h[17] ^= (h[17] << 6) + (h[17] >> 6) + 4 * b + (b >> 2);
    h[18] ^= turned(3) + (h[18] << 5) + (h[18] >> 5);
    h[19] ^= turned(2) + (h[19] << 4) + (h[19] >> 4);
  }
  h[7] *= 9;
  h[7] = (h[7] ^ h[7] >> 11) * 32769;
  return h;
}

std::unique_ptr<lang_detector> lang_init(int sets, const std::string& lexeme_folder,
                                         const std::string& bloom_folder) {
  if (sets < 0) return nullptr;
  auto detector = std::make_unique<lang_detector>();
  detector->sets.resize(static_cast<size_t>(sets));
  if (!lexeme_folder.empty() && !(detector->storage = lex_storage_init_dir(lexeme_folder))) return nullptr;
  if (!bloom_folder.empty()) loadBlooms(*detector, bloom_folder);
  return detector;
}

// ---- Sets

int lang_set_add(lang_detector& detector, int set, std::string_view name) {
  if (!hasSet(detector, set)) return LANG_BAD_ARGUMENT;
  int id = lang_id_by_name(name);
  if (id == LANG_UNKNOWN) id = lang_id_by_code(name);
  return id == LANG_UNKNOWN ? id : lang_set_add_id(detector, set, id);
}

int lang_set_add_id(lang_detector& detector, int set, int id) {
  if (!hasSet(detector, set) || id < 1 || id >= LANG_IDS) return LANG_FAILED;
  const bool hasData = detector.storage || !detector.blooms.empty();
  for (const int added : hasData || id >= LANG_LANGUAGES ? std::vector{id} : lang_script_groups(id)) {
    detector.sets[set].ids.set(added);
    ++detector.sets[set].count;
  }
  return 0;
}

int lang_set_count(const lang_detector& detector, int set) {
  return hasSet(detector, set) ? detector.sets[set].count : LANG_BAD_ARGUMENT;
}

std::vector<int> lang_set_list(const lang_detector& detector, int set) {
  std::vector<int> ids;
  for (int id = 0; id < LANG_IDS && hasSet(detector, set); ++id)
    if (detector.sets[set].ids[id]) ids.push_back(id);
  return ids;
}

int lang_set_intersect(const lang_set& first, const lang_set& second, lang_set& outcome) {
  outcome.ids = first.ids & second.ids;
  return outcome.count = static_cast<int>(outcome.ids.count());
}

int lang_set_subtract(const lang_set& first, const lang_set& second, lang_set& outcome) {
  return lang_set_intersect(first, {.ids = ~second.ids}, outcome);
}

// ---- Words

int lang_process_token(lang_session& session, int kind, std::string_view word) {
  const lex_storage* storage = session.detector.storage.get();
  if (storage && lang_script_of(kind) && !word.empty()) {
    lex_record record;
    lexpk_unpacker unpacker;
    const int found = lex_search_lookup(lex_search(*storage), LEX_LEXEME, word, record);
    if (found < 0) return LANG_FAILED;
    if (found > 0 && lexpk_unpacker_find(unpacker, record.data, LEXPK_LANGDETECT) > 0 &&
        lexpk_unpacker_unpack(unpacker, session.pairs) == LEX_OK &&
        session.pairs.size() <= 2 * kMostStoredPairs)
      return lang_process_ovp(session, session.pairs);
  }
  return lang_process_word(session, kind, word);
}

int lang_process_word(lang_session& session, int kind, std::string_view word) {
  const lang_script* script = lang_script_of(kind);
  if (!script || word.empty()) return LANG_BAD_ARGUMENT;
  lang_session::Counts& counts = session.counts;
  ++counts.seen;
  const int language =
      script->languages.size() == 1 ? script->languages[0] : askBlooms(session.detector, *script, word);
  if (language == 0) {
    ++counts.unrecognised[script->group - LANG_LANGUAGES];
    return 0;
  }
  counts.strong[language] += kind == ZENDO_Arabic ? kSure / 10 : kSure;  // others write it too
  ++counts.recognised;
  return 1;
}

int lang_process_ovp(lang_session& session, std::string_view pairs) {
  const size_t count = pairs.size() / 2;
  if (count == 0 || count > LANG_LANGUAGES) return LANG_BAD_ARGUMENT;
  lang_session::Counts& counts = session.counts;
  for (size_t i = 0; i < count; ++i) {
    const auto id = static_cast<uint8_t>(pairs[2 * i]), weight = static_cast<uint8_t>(pairs[2 * i + 1]);
    if (id == 0) ZENDO_LOG_WARNING(LANG_GENERIC_WARNING);
    if (id < LANG_LANGUAGES) (weight == kSure || count == 1 ? counts.strong : counts.weak)[id] += weight;
  }
  ++counts.seen;
  ++counts.recognised;
  return 1;
}

// ---- Results

lang_result lang_calculate(const lang_session& session) {
  const lang_session::Counts& counts = session.counts;
  const std::vector<lang_set>& sets = session.detector.sets;
  lang_result result{.set_scores = std::vector<int>(sets.size())};
  const int sure = sumOf(counts.strong) + kUnrecognised * sumOf(counts.unrecognised);
  const auto total = static_cast<float>(sumOf(counts.weak) + sure);
  if (total == 0) return result;
  result.percent = counts.recognised * 100 / counts.seen;
  result.words = std::max(counts.recognised, std::ranges::max(counts.unrecognised));

  // A weak weight counts the more, the more strong evidence its language has.
  float raised = 0;
  for (int id = 0; id < LANG_LANGUAGES; ++id) {
    const auto share = static_cast<float>(1.9 * counts.strong[id] / total);
    const auto weak = static_cast<float>(counts.weak[id] * (counts.strong[id] != 0 ? 1.0 + share : 0.3));
    if (id > 0) raised += weak;
    result.score[id] = 100 * (static_cast<float>(counts.strong[id]) + weak);
  }
  if (raised == 0 && sumOf(counts.strong) == 0) result.score[0] = 0;
  for (int group = 0; group < LANG_GROUPS; ++group)
    result.score[LANG_LANGUAGES + group] =
        static_cast<float>(100 * kUnrecognised * counts.unrecognised[group]);

  const float evidence = raised + static_cast<float>(sure);
  if (evidence <= 0) return result;
  for (size_t set = 0; set < sets.size(); ++set) {
    int sum = 0;
    for (int id = 0; id < LANG_IDS; ++id)
      if (sets[set].ids[id]) sum += static_cast<int>(result.score[id]);
    result.set_scores[set] = static_cast<int>(static_cast<float>(sum) / evidence);
  }
  for (float& score : result.score) score /= evidence;
  return result;
}

int lang_get_result(const lang_result& result, int threshold, int& best, int& second) {
  constexpr int kFewestWords = 5;
  best = second = -1;
  if (result.words < kFewestWords) return 0;
  int bestScore = -1, secondScore = -1;
  for (int id = 0; id < LANG_IDS; ++id) {
    const float score = result.score[id];
    if (score > static_cast<float>(bestScore)) {
      second = std::exchange(best, id);
      secondScore = std::exchange(bestScore, static_cast<int>(score));
    } else if (score > static_cast<float>(secondScore)) {
      second = id;
      secondScore = static_cast<int>(score);
    }
  }
  return bestScore >= threshold ? 1 : bestScore + secondScore >= threshold ? 2 : 0;
}

}  // namespace Quellex
