#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "engine/base/md5.h"
#include "engine/zendo/digest/token_stat.h"

namespace Quellex {

struct fl_metric_result {
  std::string digest;  // 32 hexadecimal digits; empty when nothing was counted
  fl_stat stat;        // of the tokens in it
  uint32_t quality = 0;
};

// The digest of all tokens that it is given.
class fl_metric {
 public:
  void add(const fl_token& token) {
    md5Update(md5_, token.text);
    fl_addToStatistic(stat_, token);
  }
  fl_metric_result finish();

 private:
  MD5Context md5_;
  fl_stat stat_;
};

// The digest of a run of words around the longest one in the middle of the body. It stays the same
// when a greeting or a tail is varied.
class fl_window_metric {
 public:
  void add(const fl_token& word);
  fl_metric_result finish() const;

 private:
  struct Word {
    uint32_t offset;
    uint32_t length;
    uint32_t weight;
  };

  std::vector<Word> words_;
  std::string texts_;
};

}  // namespace Quellex
