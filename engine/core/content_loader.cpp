/*
 * Builds the pseudo-domains and the phrase engine of a rule copy from lines of text.
 * ContentSources first boils the settings down to what bears on the two, so that comparing two of
 * them shows a change. Each loader then fills a list from the set's files, offers it for merging
 * and builds its result from it; where it is switched off, it returns a default object.
 */
#include "engine/core/content_loader.h"

#include <filesystem>

#include "engine/base/files.h"
#include "engine/base/log.h"
#include "engine/base/text.h"
#include "engine/base/version.h"
#include "engine/message/content/phrase_list.h"
#include "engine/options/settings.h"

namespace Quellex {

// phraseFile is worked out from phraseEngine, which holds its value by then because the struct
// declares it first.
ContentSources::ContentSources(const EngineSettings& settings)
    : pseudoDomains(settings.kits.enable_pseudodomain &&
                    (settings.rules.enable_domain_cache || !settings.blockLists.livefeed.empty() ||
                     !settings.blockLists.dnsbl_list.empty())),
      phraseEngine(settings.kits.phraseEngine && settings.rules.enable_spamcompiler_v5),
      phraseFile(phraseEngine && settings.kits.enable_phrase_cache),
      contentTypes(settings.kits.content_type) {
  for (const std::string_view name : splitViews(settings.rules.custom_rules_list, ",")) {
    if (trimmed(name).empty()) continue;
    const std::string path =
        platform::findIgnoringCase(std::filesystem::path(settings.folders.confdir) / trimmed(name));
    // A file without a status keeps its entry, so its appearing later makes the sources differ.
    customFiles.push_back({path, platform::fileStatus(path)});
  }
}

QXPseudoDomains loadPseudodomainFile(const ContentSources& sources, const RuleSetContent* content,
                                     int pcreMatchLimit, const MergeOffer& merge, QXLog& log) {
  if (!sources.pseudoDomains) debugLog(log, 5, "Pseudodomain disabled\n");
  if (!sources.pseudoDomains || !content) return {};
  HosterList list(versionToInt(kEngineVersion));
  for (const RuleFileContent& file : content->files) parse_rule_lines(file.text, list);
  merge([&] { return list.dump(); });
  debugLog(log, 5, "Pseudodomain Initialized\n");
  return QXPseudoDomains(list, pcreMatchLimit, log);
}

QXPhraseEngine loadPhraseFile(const ContentSources& sources, const RuleSetContent* content,
                              const RuleFolders& folders, const MergeOffer& merge) {
  QXLog& log = folders.log;
  if (!sources.phraseEngine) {
    debugLog(log, 10, "Phrase log: Phrase engine disabled\n");
    return {};
  }
  PhraseList list(versionToInt(kEngineVersion));
  if (!sources.phraseFile) {
    debugLog(log, 6, "Phrase log: qx18 read skipped 1 0\n");
  } else if (!content) {
    debugLog(log, 6, "Phrase log: qx18 read_cache FAILED\n");
  } else {
    for (const RuleFileContent& file : content->files) list.read(file.text, false);
    // Offered before the custom files are read, so that their lines don't get into the set's full
    // file.
    merge([&] { return list.dumpPhrases(); });
  }
  // These count even where phraseFile is off or the set has no good file.
  for (const ContentSources::CustomFile& file : sources.customFiles) {
    if (const auto lines = readFile(file.path)) {
      list.read(*lines, true);
    } else {
      debugLog(log, 5, "Phrase log: can't read %s\n", file.path.c_str());
    }
  }
  if (list.entries().empty()) {
    debugLog(log, 5, "Phrase log: phrase list empty or phrase processor uninitialized\n");
    return {};
  }
  QXPhraseEngine phrases(list, folders.work, log);
  // A second try in the rules' folder, unless that is the one that has just failed.
  if (!phrases.isUsable() && folders.work != folders.rules)
    phrases = QXPhraseEngine(list, folders.rules, log);
  if (!phrases.isUsable()) {
    log.alarm("There are no phrases and no classes of message: their database can't be made in " +
              folders.work.string() + ". Is the disk full, or do address ranges contradict each other?");
  }
  return phrases;
}

}  // namespace Quellex
