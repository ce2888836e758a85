#pragma once

#include <string_view>
#include <vector>

#include "engine/base/limit.h"
#include "engine/message/record/message_record.h"
#include "engine/zendo/digest/calculation.h"
#include "engine/zendo/text/token.h"

namespace Quellex {

class QXLog;
struct EngineSettings;

// Makes the fuzzy digests of one message while it is read.
class QXFuzzy {
 public:
  // The number of bytes of a message that go into its digests.
  static constexpr size_t kLimit = usualOrSmall(13'000, 130);

  // An expression that is none is logged, and gives no digests.
  QXFuzzy(const EngineSettings& settings, QXLog& log);

  void token(int code, std::string_view text) {
    if (code != ZENDO_SKIPPED_BYTE) fl_process_token(calculation_, code, text);  // half of all tokens
  }
  void tag(std::string_view name, bool isEnd);
  // The digests in the order of their metrics, without those that got too little text.
  std::vector<FuzzyDigest> finish();

 private:
  fl_calculation calculation_;
  std::string endTag_;
};

}  // namespace Quellex
