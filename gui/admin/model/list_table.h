#pragma once

#include <optional>
#include <string_view>
#include <vector>

#include "gui/admin/model/admin_state.h"

namespace Quellex::admin {

// What the dialogs of one sort of entry say.
struct EntryTexts {
  std::string_view title, prompt;
  std::string_view box;  // its name
  std::string_view whenEmpty, whenNoRow;
};

struct ListButton {
  enum Action { add, edit, remove, importFile, exportFile, selectAll, clearAll, reset, help };

  Action action;
  std::string_view name;
  std::string_view opens = {};  // the dialog's name, or the help topic

  std::string_view caption() const;
};

// One list of the options window. It is kept in a file of its own, or else it is the row of the
// settings table with the same name.
struct ListRow {
  enum class Offers { whatIsTyped, countries, languages, charsets };
  enum class Tells { nobody, mailProgram, engines };

  std::string_view page;
  std::string_view name;
  std::vector<ListButton> buttons = {};
  const EntryTexts* texts = nullptr;
  Offers offers = Offers::whatIsTyped;

  // ---- For a list in a file
  std::optional<SenderFile> file = {};
  std::optional<SenderFile> takesFrom = {};  // an entry leaves that list when it joins this one
  std::optional<SenderFile> barredBy = {};   // an entry of that list can't join this one
  Tells tells = Tells::nobody;               // of a new entry
  bool deletesQuietly = false;               // else a deletion is told in the same way
  bool manyRows = false;                     // several can be selected
  bool editsWithoutComment = false;          // the dialog shows a row without its "# "
  bool buttonsWaitForRow = false;            // Edit and Delete are disabled until a row is chosen
};

const std::vector<ListRow>& listTable();
// Null for a page without a list.
const ListRow* listOf(std::string_view page);

}  // namespace Quellex::admin
