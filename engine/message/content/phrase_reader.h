// The inside of QXPhraseEngine.
#pragma once

#include <map>
#include <memory>
#include <set>
#include <string>
#include <utility>

#include "engine/base/log.h"
#include "engine/base/text.h"
#include "engine/kalto/database/lexemes.h"
#include "engine/message/record/message_record.h"

namespace Quellex {

struct PhraseDatabase {
  using EntryId = std::pair<lex_kind, uint32_t>;  // its position in the file of that kind

  std::unique_ptr<lex_storage> storage;
  std::set<int32_t> ruleIds;
  TextSet skippedTokens;
  std::map<EntryId, std::string> customTexts;
};

void readPhrases(const PhraseDatabase& database, MessageRecord& record, bool withClasses, QXLog& log);

}  // namespace Quellex
