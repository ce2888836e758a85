// What the digests know of a token, and how they count what they have hashed.
#pragma once

#include <array>
#include <cstdint>
#include <cstdio>
#include <string>
#include <string_view>
#include <vector>

namespace Quellex {

enum FLIB_TOKEN_TYPE : int { FL_SCANNER_TOKEN = 0, FL_HTML_TAG = 1, FL_HTML_ATTRIBUTE = 2 };

enum fl_class : int {
  FL_NO_CLASS = -1,
  FL_DICT_WORD,
  FL_URL_DOMAIN,
  FL_PHONE,
  FL_SERVICE,  // who sent the message, when and to whom
  FL_TAG,
  FL_ATTRIBUTE,
  FL_CLASSES
};
fl_class fl_token_class(int kind, int code);

enum fl_part : int { FL_NO_PART = -1, FL_HEADER, FL_SUBJECT, FL_PREAMBLE, FL_BODY, FL_PARTS };

struct fl_token {
  fl_part part = FL_NO_PART;
  int kind = FL_SCANNER_TOKEN;
  int code = 0;
  std::string_view text;
  uint32_t weight = 0;
};

// How many tokens of each class were counted.
struct fl_stat {
  std::array<uint32_t, FL_CLASSES> total{};
  std::array<std::array<uint32_t, FL_PARTS>, FL_CLASSES> in_part{};
  std::array<uint32_t, FL_CLASSES> quality{};  // the weights of the tokens
};

// A token outside of all parts counts nothing, nor does one without a class.
void fl_addToStatistic(fl_stat& stat, const fl_token& token);
bool fl_is_stat_empty(const fl_stat& stat);
// The weight of all tokens; 0 unless one is of the body or a service token.
uint32_t fl_stat_quality(const fl_stat& stat);

// ---- For whoever wants to see why two digests differ

int fl_printTokenStats(std::FILE* stream, const fl_stat& stat, const char* title = nullptr);
void fl_print_token(const fl_token& token, std::FILE* stream = stdout);

struct fl_stat_entry {
  int code = 0;
  std::string text;
  uint32_t occurrences = 0;
  uint32_t in_body = 0;
  uint32_t in_subject = 0;
};
// Counts a token. Each text has one entry, in the order in which they came.
void fl_add_to_stat(std::vector<fl_stat_entry>& entries, const fl_token& token);
// Sorts the entries by their texts.
void fl_sort_stat(std::vector<fl_stat_entry>& entries);

}  // namespace Quellex
