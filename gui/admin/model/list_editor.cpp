#include "gui/admin/model/list_editor.h"

#include <algorithm>
#include <numeric>

#include "engine/base/sender_name.h"
#include "engine/base/text.h"
#include "gui/admin/model/catalogues.h"
#include "gui/common/console_log.h"

namespace Quellex::admin {
namespace {

using Entries = std::vector<std::string>;

bool holds(const Entries& entries, std::string_view entry) {
  return std::ranges::any_of(entries, [&](const std::string& held) { return equalNoCase(held, entry); });
}

void setHeld(Entries& entries, const std::string& entry, bool held) {
  if (!held) std::erase_if(entries, [&](const std::string& other) { return equalNoCase(other, entry); });
  if (held && !holds(entries, entry)) entries.push_back(entry);
}

// A list in a file of its own. Every change is written at once.
class SenderEditor : public ListEditor {
 public:
  SenderEditor(const ListRow& row, AdminState& state, SettingsForm& form) : ListEditor(row, state, form) {}

  void refresh() override {
    list().reloadIfChanged();
    rows_ = list().Entries();
  }

  void remove(const std::vector<size_t>& rows) override {
    if (rows.empty()) return;
    Entries entries;
    for (const size_t row : rows) entries.push_back(rows_[row]);
    if (!attempt([&] { list().Change(entries, {}); })) return;
    form_.enableApply();
    if (!row_.deletesQuietly) news_ = row_.tells;
  }

  void importFile(const std::string& path) override {
    const bool done = attempt([&] {
      if (!platform::fileStatus(path)) throw RaisedError::ofFile(path);
      list().Import(path);
    });
    if (done) form_.enableApply();
  }

  void exportFile(const std::string& path) override {
    attempt([&] { list().Save(path); });
  }

 private:
  AddressList& list() { return state_.list(*row_.file); }

  // As its file is now. Throws when that can't be read.
  AddressList& current(SenderFile file) {
    AddressList& senders = state_.list(file);
    senders.Change({}, {});
    return senders;
  }

  bool put(const std::string& text, const std::optional<std::string>& replaced) override {
    const std::string entry = replaced && switchesOff(text, *replaced) ? text : typedEntry(text);
    if (entry.empty()) return refuse(std::string(row_.texts->whenEmpty));
    const Entries former = replaced ? Entries{*replaced} : Entries();
    bool added = false;
    attempt([&] {
      if (row_.barredBy && current(*row_.barredBy).Exists(entry)) {
        refuse(
            "We are unable to add this sender to your list of blocked senders because it exists in your "
            "ignore list.");
      } else if (isPresent(entry, replaced)) {
        refuseAsPresent(entry);
      } else {
        list().Change(former, {entry});
        added = true;
        news_ = row_.tells;
        if (row_.takesFrom) removeEveryCopy(current(*row_.takesFrom), entry);
      }
    });
    return added;
  }

  // Whether an edited row becomes or stays a comment: a mark before somebody new is none.
  static bool switchesOff(const std::string& text, const std::string& replaced) {
    const auto behindMarks = [](const std::string& row) {
      return listedSender(row.substr(std::min(row.find_first_not_of("#;/*- "), row.size())));
    };
    return listedSender(text).empty() &&
           (listedSender(replaced).empty() || behindMarks(text) == behindMarks(replaced));
  }

  // A row that is edited may get another spelling of the sender whom it names.
  bool isPresent(const std::string& entry, const std::optional<std::string>& replaced) {
    const AddressList& senders = current(*row_.file);
    if (!senders.Exists(entry)) return false;
    Entries others = senders.Entries();
    if (replaced && *replaced != entry) std::erase(others, *replaced);
    const SortKey sought(entry, KeyOrder::sender);
    return std::ranges::any_of(others, [&](const std::string& other) {
      return SortKey(other, KeyOrder::sender).name == sought.name;
    });
  }

  // An import may have left it there twice, and a copy on the approved list would outweigh a block.
  static void removeEveryCopy(AddressList& senders, const std::string& entry) {
    while (senders.Exists(entry)) senders.Remove(entry);
  }

  bool attempt(const std::function<void()>& change) {
    bool done = true;
    try {
      change();
    } catch (const RaisedError& error) {
      LogError(row_.name, error);
      state_.user.tell({.text = error.text(), .kind = Notice::Kind::error});
      done = false;
    }
    rows_ = list().Entries();
    return done;
  }
};

// A list of quellex.conf. Its changes are edits of the form.
class SettingEditor : public ListEditor {
 public:
  SettingEditor(const ListRow& row, AdminState& state, SettingsForm& form)
      : ListEditor(row, state, form), setting_(settingOf(row.name)) {}

  void reset() override {
    form_.reset(setting_);
    refresh();
  }

 protected:
  const Value& value() const { return form_.value(setting_); }

  void edit(const std::function<void(Value&)>& change) {
    Value edited = value();
    change(edited);
    form_.set(setting_, std::move(edited));
    refresh();
  }

  const Setting& setting_;
};

class TypedEditor : public SettingEditor {
 public:
  using SettingEditor::SettingEditor;

  void refresh() override { rows_ = value().entries; }

  void remove(const std::vector<size_t>& rows) override {
    edit([&](Value& list) {
      for (const size_t row : rows) drop(list, rows_[row]);
    });
  }

  bool checkable() const override { return setting_.kind == &kCheckList; }
  bool checked(size_t row) const override { return holds(value().checked, rows_[row]); }

  void setChecked(const std::vector<size_t>& rows, bool on) override {
    edit([&](Value& list) {
      for (const size_t row : rows) setHeld(list.checked, rows_[row], on);
    });
  }

 private:
  bool put(const std::string& entry, const std::optional<std::string>& replaced) override {
    if (std::ranges::count(rows_, entry) > 0) return refuseAsPresent(entry);
    edit([&](Value& list) {
      if (replaced) drop(list, *replaced);
      list.entries.push_back(entry);
      if (checkable()) setHeld(list.checked, entry, true);
    });
    return true;
  }

  static void drop(Value& list, const std::string& entry) {
    std::erase(list.entries, entry);
    setHeld(list.checked, entry, false);
  }
};

// Whether an entry is that of the code, be it with points behind it.
auto names(std::string_view code) {
  return
      [code](std::string_view entry) { return equalNoCase(trimmed(entry.substr(0, entry.find(':'))), code); };
}

// Offers a catalogue; the setting holds the codes of what is checked, some with points of their own, as in
// "RU:20". Entries that are not offered stay.
class CatalogueEditor : public SettingEditor {
 public:
  CatalogueEditor(const ListRow& row, AdminState& state, SettingsForm& form)
      : SettingEditor(row, state, form), offered_(offeredBy(row.offers)) {
    rows_ = Catalogue(offered_).getAllNames();
  }

  void refresh() override {}

  bool checkable() const override { return true; }
  bool checked(size_t row) const override {
    return std::ranges::any_of(value().entries, names(offered_[row].code));
  }
  std::string_view groupOf(size_t row) const override { return offered_[row].group; }

  void setChecked(const std::vector<size_t>& rows, bool on) override {
    edit([&](Value& list) {
      for (const size_t row : rows) {
        const std::string& code = offered_[row].code;
        if (!on) std::erase_if(list.entries, names(code));
        if (on && std::ranges::none_of(list.entries, names(code))) list.entries.push_back(code);
      }
    });
  }

 private:
  static std::vector<Catalogue::Entry> offeredBy(ListRow::Offers offers) {
    if (offers == ListRow::Offers::charsets) return charsets().entries();
    const bool ofCountries = offers == ListRow::Offers::countries;
    std::vector<Catalogue::Entry> byName = ofCountries ? countries().entries() : languages().entries();
    std::ranges::sort(byName, {}, [](const Catalogue::Entry& entry) { return lowered(entry.name); });
    return byName;
  }

  const std::vector<Catalogue::Entry> offered_;
};

}  // namespace

std::unique_ptr<ListEditor> ListEditor::create(const ListRow& row, AdminState& state, SettingsForm& form) {
  if (row.file) return std::make_unique<SenderEditor>(row, state, form);
  if (row.offers == ListRow::Offers::whatIsTyped) return std::make_unique<TypedEditor>(row, state, form);
  return std::make_unique<CatalogueEditor>(row, state, form);
}

std::string ListEditor::textToEdit(const std::string& entry) const {
  return row_.editsWithoutComment ? StripCommentPrefix(entry) : entry;
}

bool ListEditor::enter(std::string& text, const std::optional<std::string>& replaced) {
  trimWhitespace(text);
  if (text.empty()) return refuse(std::string(row_.texts->whenEmpty));
  toLower(text);
  return put(text, replaced);
}

void ListEditor::setAllChecked(bool on) {
  std::vector<size_t> all(rows_.size());
  std::iota(all.begin(), all.end(), 0);
  setChecked(all, on);
}

bool ListEditor::refuse(std::string text) {
  state_.user.tell({.text = std::move(text)});
  return false;
}

bool ListEditor::refuseAsPresent(const std::string& entry) {
  return refuse(ReplaceParam("%1 is already on the list.", entry));
}

void tellOthers(ListRow::Tells whom) {
  if (whom == ListRow::Tells::mailProgram) NotifyOEPlugin(kListReload);
  if (whom == ListRow::Tells::engines) {
    NotifyOEPlugin(kEngineReload);
    NotifyDaemon(kEngineReload);
  }
}

}  // namespace Quellex::admin
