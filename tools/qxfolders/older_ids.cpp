#include "tools/qxfolders/older_ids.h"

#include <algorithm>

#include "apps/common/installation.h"
#include "engine/base/text.h"
#include "gui/boxsweep/store/dbx.h"
#include "gui/common/conf.h"
#include "platform/file.h"
#include "tools/qxfolders/store_writer.h"

namespace Quellex {
namespace {

std::string contentOf(const std::string& path) {
  std::string text;
  platform::readFile(path, text);
  return text;
}

// Reads the ids of learnt messages. The scanner's id file alone won't do: an empty folder empties it, but not
// the id files that tell what the learning stores hold. Those begin with the store's identity.
std::set<uint32_t> learntIds(const std::string& path) {
  std::string text = contentOf(path);
  for (const char* store : {".words", ".rules"}) {
    const std::string learnt = contentOf(path + store);
    text += learnt.substr(std::min(learnt.find('\n'), learnt.size()));
  }
  std::set<uint32_t> ids;
  for (const std::string_view line : splitViews(text, "\r\n")) {
    const auto id = static_cast<uint32_t>(leadingInt(line));
    if (id <= StoreWriter::kHighestId) ids.insert(id);
  }
  return ids;
}

}  // namespace

bool OlderIds::areIn(std::string_view list) { return list.find(' ') > list.find('\n'); }

OlderIds::OlderIds(const std::filesystem::path& store) : store_(store) {
  const std::string confFolder = program_folder() + "conf/";
  Conf conf;
  conf.ConfigFile(confFolder + "quellex.conf");
  conf.Load();
  passes_ = {{{"Inbox", "Inbox", learntIds(confFolder + "oeinbox")},
              {"Sent Items", "Sent Items", learntIds(confFolder + "oesent")},
              {conf.GetValue("oe_approve_folder"), "Quellex Approve", learntIds(confFolder + "oeapproved")},
              {conf.GetValue("oe_block_folder"), "Quellex Block", learntIds(confFolder + "oeblocked")}}};
  for (Pass& pass : passes_) {
    const std::string list = contentOf(store / (pass.firstFolder + std::string(kListEnding)));
    if (areIn(list)) pass.highestOfFirst = leadingInt(list);
  }
}

uint32_t OlderIds::highestLearnt() const {
  uint32_t highest = 0;
  for (const Pass& pass : passes_)
    highest = std::max(highest, pass.learnt.empty() ? 0 : *pass.learnt.rbegin());
  return highest;
}

void OlderIds::eachLearnt(
    const std::function<void(const std::string& folder, uint32_t id, std::string_view text)>& use) const {
  for (const std::string& name : platform::listFolder(store_).value_or(std::vector<std::string>())) {
    if (!name.ends_with(kListEnding) || !areIn(contentOf(store_ / name))) continue;
    const std::string folder = name.substr(0, name.size() - kListEnding.size());
    const std::set<uint32_t> learnt = learntOf(folder);
    CDbx dbx;
    if (learnt.empty() || !dbx.openFile(store_ / (folder + ".dbx"))) continue;
    for (const CDbx::Item item : dbx.EMails())
      if (learnt.contains(item.Id)) use(folder, item.Id, dbx.readEmail(item, true).Body);
  }
}

// The ids that the older scanner had learnt from a folder. When the user chose another folder, the scanner
// passed over those of its messages whose ids the first folder had had. So only higher ids count as learnt
// there.
std::set<uint32_t> OlderIds::learntOf(const std::string& folder) const {
  for (const Pass& pass : passes_) {
    if (equalNoCase(folder, pass.firstFolder)) return pass.learnt;
    if (equalNoCase(folder, pass.folder))
      return {pass.learnt.upper_bound(pass.highestOfFirst), pass.learnt.end()};
  }
  return {};
}

}  // namespace Quellex
