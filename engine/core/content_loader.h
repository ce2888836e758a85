#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "engine/message/checks/engine_services.h"
#include "engine/update/rule_files.h"
#include "platform/file.h"

namespace Quellex {

// All that decides about the pseudo-domains and the phrase engine of a rule copy, beside rule files 17
// and 18. When it changes, the rules are loaded again.
struct ContentSources {
  struct CustomFile {
    std::string path;
    std::optional<platform::FileStatus> status;
    bool operator==(const CustomFile&) const = default;
  };

  ContentSources() = default;
  explicit ContentSources(const EngineSettings& settings);
  bool operator==(const ContentSources&) const = default;

  bool pseudoDomains = false;
  bool phraseEngine = false;
  bool phraseFile = false;
  std::vector<CustomFile> customFiles;
  std::string contentTypes;
};

// May write all lines of a set into one full file. It gets a function that makes them, for it seldom does.
using MergeOffer = std::function<void(const std::function<std::string()>& lines)>;

// `content` is null where the set has no good file.
QXPseudoDomains loadPseudodomainFile(const ContentSources& sources, const RuleSetContent* content,
                                     int pcreMatchLimit, const MergeOffer& merge, QXLog& log);
// Where the temporary folder can't be used, the rules' own takes its place.
QXPhraseEngine loadPhraseFile(const ContentSources& sources, const RuleSetContent* content,
                              const RuleFolders& folders, const MergeOffer& merge);

}  // namespace Quellex
