// Tells the language of a message word by word: by what a lexeme database says of the word, by its
// script when only one language uses that, or by libraries that know a language's words. Without
// database and libraries it tells little more than scripts.
#pragma once

#include <array>
#include <bitset>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/kalto/database/storage.h"
#include "engine/kalto/language/lang_tables.h"
#include "platform/shared_library.h"

namespace Quellex {

// Languages and script groups whose share of a text is wanted, such as those that a person reads.
struct lang_set {
  std::bitset<LANG_IDS> ids;
  int count = 0;  // of all that were added, also twice
};

// Both give the number of members of `outcome`, which may be one of the two sets.
int lang_set_intersect(const lang_set& first, const lang_set& second, lang_set& outcome);
int lang_set_subtract(const lang_set& first, const lang_set& second, lang_set& outcome);

using lang_hashes = std::array<uint32_t, 20>;
lang_hashes lang_word_hashes(std::string_view word);

// Once its sets are filled, any number of sessions on any threads may use it.
struct lang_detector {
  struct Bloom {
    platform::SharedLibrary library;
    int (*checkEntryInBloomEX)(const uint32_t* hashes,
                               int count) = nullptr;  // non-zero for a word of its own
  };

  std::unique_ptr<lex_storage> storage;
  std::vector<Bloom> blooms;  // by language; empty without a folder
  std::vector<lang_set> sets;
};

// Either folder may be empty. A library is named after its language: "german.so". Null for a negative
// number of sets, and when the database can't be opened.
std::unique_ptr<lang_detector> lang_init(int sets, const std::string& lexeme_folder,
                                         const std::string& bloom_folder);

// A name or a code. A detector without data takes a language's scripts in its place. 0 or a lang_error.
int lang_set_add(lang_detector& detector, int set, std::string_view name);
int lang_set_add_id(lang_detector& detector, int set, int id);
int lang_set_count(const lang_detector& detector, int set);
// Ascending; none for a set that isn't there.
std::vector<int> lang_set_list(const lang_detector& detector, int set);

struct lang_result {
  std::vector<int> set_scores;
  int percent = 0;                      // of the words that were given to a language
  int words = 0;                        // these, or those of the most frequent script if they are more
  std::array<float, LANG_IDS> score{};  // percent of the evidence
};

// One message on one thread. The detector must outlive it.
struct lang_session {
  explicit lang_session(const lang_detector& used) : detector(used) {}

  struct Counts {
    int32_t seen = 0;
    int32_t recognised = 0;
    std::array<int32_t, LANG_LANGUAGES> weak{};  // weights of words that several languages share
    std::array<int32_t, LANG_LANGUAGES> strong{};
    std::array<int32_t, LANG_GROUPS> unrecognised{};
  };

  const lang_detector& detector;
  Counts counts;
  std::string pairs;  // of the word that was looked up last
};

inline void lang_session_reset(lang_session& session) { session.counts = {}; }

// kind: the code of the word's token. 1 when it was given to a language, 0 when not, or a lang_error.
int lang_process_token(lang_session& session, int kind, std::string_view word);
// The same without the database.
int lang_process_word(lang_session& session, int kind, std::string_view word);
// What the database says of a word: pairs of bytes, a language and its weight.
int lang_process_ovp(lang_session& session, std::string_view pairs);

lang_result lang_calculate(const lang_session& session);
// The two best ids, -1 for fewer than 5 words. 1 when the best reaches the threshold, 2 when both
// together do, else 0.
int lang_get_result(const lang_result& result, int threshold, int& best, int& second);

}  // namespace Quellex
