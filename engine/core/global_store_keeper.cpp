#include "engine/core/global_store_keeper.h"

#include "engine/base/data_file.h"
#include "engine/base/log.h"
#include "engine/options/settings.h"
#include "engine/rules/word_history.h"
#include "engine/update/xml_rpc_stream.h"
#include "engine/update/xml_rpc_text.h"

namespace Quellex {
namespace {

// Hands the array of an offset file to the store, without ever holding all of it.
class OffsetReader {
 public:
  explicit OffsetReader(GlobalOffsets& store) : store_(store) {}

  void take(std::string_view piece) {
    if (broken_ || open_.empty()) return;
    text_ += piece;
    size_t position = 0;
    // Records can be taken out only between two of them.
    parse(std::string_view(text_).substr(0, endOfLastRecord()), position);
    parse(text_, position);
    text_.erase(0, position);
  }

  bool isWhole() const { return !broken_ && open_.empty(); }

 private:
  size_t endOfLastRecord() const {
    constexpr std::string_view kEnd = "</value>";
    size_t end = text_.rfind("</struct>", text_.rfind(kEnd));
    if (end != std::string::npos) end = text_.find(kEnd, end);
    return end == std::string::npos ? 0 : end + kEnd.size();
  }

  void parse(std::string_view text, size_t& position) {
    broken_ = broken_ || !parseRpcValueStream(text, position, tags_, open_);
    if (broken_ || open_.size() > 1 || records_.getType() != QXRpcValue::Array) return;
    for (QXRpcValue& record : records_.asArray()) {
      const std::string* fingerprint = record.member("fprint").peek<std::string>();
      const int32_t* offset = record.member("offset").peek<int32_t>();
      if (fingerprint && offset && !fingerprint->starts_with('\n')) store_.set(*fingerprint, *offset);
    }
    records_.asArray().clear();
  }

  GlobalOffsets& store_;
  std::string text_;  // not read yet
  QXRpcValue records_;
  std::vector<RpcTag> tags_;
  std::vector<QXRpcValue*> open_{&records_};
  bool broken_ = false;
};

class OffsetLoader final : public CachedStoreLoader {
 public:
  explicit OffsetLoader(std::shared_ptr<const GlobalOffsets>& inForce)
      : CachedStoreLoader({10, 4,
                           [](const EngineSettings& now) { return now.rules.enable_fingerprint_cache; },
                           Kind::whenDue}),
        inForce_(inForce) {}

 private:
  void prepare(StoreCache cache) override { next_ = std::make_shared<GlobalOffsets>(std::move(cache)); }

  RuleFileState read(const RuleFolders& folders, const std::string& name) override {
    OffsetReader reader(*next_);
    const RuleFileState state =
        stream_rule_file(folders, name, [&](std::string_view piece) { reader.take(piece); });
    if (state == RuleFileState::good && !reader.isWhole())
      debugLog(folders.log, 5, "The offsets of %s can't be read to their end\n", name.c_str());
    return state;
  }

  void writeText(gzbf& file, const EngineSettings&) const override {
    file.write("<value><array><data>");
    next_->table().forEach([&](const std::string& fingerprint, const std::string& offset) {
      file.write("\n<value><struct><member><name>fprint</name><value><string>" + escapeXmlText(fingerprint) +
                 "</string></value></member><member><name>offset</name><value><i4>" + offset +
                 "</i4></value></member></struct></value>");
    });
    file.write("\n</data></array></value>\n");
  }

  void exportCdb(QXCdbWriter& writer) const override { next_->table().exportCdb(writer); }
  void putInForce() override { inForce_ = std::move(next_); }

  std::shared_ptr<const GlobalOffsets>& inForce_;
  std::shared_ptr<GlobalOffsets> next_;
};

bool wantsWords(const EngineSettings& settings) {
  return settings.rules.enable_rules && settings.rules.extended_rules2;
}

}  // namespace

GlobalStoreKeeper::GlobalStoreKeeper() : offsetLoader_(std::make_unique<OffsetLoader>(stores_.offsets)) {}

CachedStoreLoader::Outcome GlobalStoreKeeper::load(const RuleFolders& folders,
                                                   const EngineSettings& settings) {
  CachedStoreLoader::Outcome outcome = offsetLoader_->load(folders, settings);
  wantsWords_ = wantsWords(settings);
  if (wantsWords_) {
    outcome.complete &= loadWords(folders);
  } else {
    stores_.words.reset();
    wordFile_.reset();
  }
  return outcome;
}

bool GlobalStoreKeeper::isDue(const EngineSettings& settings) const {
  return offsetLoader_->isDue(settings) || wantsWords(settings) != wantsWords_;
}

// False when the file has to be tried again. A history stays in force until a better one is there.
bool GlobalStoreKeeper::loadWords(const RuleFolders& folders) {
  const std::string name = find_rule_file_set(folders.rules, rule_file_base(6)).full;
  const auto status = platform::fileStatus(folders.rules / name);
  if (name.empty() || status == wordFile_) return true;

  std::string text;
  if (stream_rule_file(folders, name, [&](std::string_view piece) { text += piece; }) != RuleFileState::good)
    return false;
  wordFile_ = status;
  if (auto words = QXWordHistory::fromText(text, folders.log)) {
    stores_.words = std::move(words);
  } else {
    debugLog(folders.log, 5, "%s holds no word history\n", name.c_str());
  }
  return true;
}

}  // namespace Quellex
