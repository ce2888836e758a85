/*
 * Lays down Outlook Express accounts under the current user's registry root for tests and reads
 * back the three values that a rewrite changes.
 */
#pragma once

#include <map>
#include <string>

#include "gui/common/reg_op.h"

namespace Quellex {

inline const std::string kSharedAccounts = R"(Software\Microsoft\Internet Account Manager\Accounts\)";

inline RegOp testKey(const std::string& path) { return RegOp(RegOp::Root::HKEY_CURRENT_USER, path); }

// The account u1 at mailhost, port 995, but for `changes`.
inline void addAccount(const std::string& path, std::map<std::string, Variant> changes = {}) {
  // insert() passes over names already present, so `changes` win: with {"POP3 Port", 110} given,
  // the 995 is not taken.
  changes.insert(
      {{"Account Name", "Home"}, {"POP3 User Name", "u1"}, {"POP3 Server", "mailhost"}, {"POP3 Port", 995}});
  for (const auto& [name, value] : changes) testKey(path).Value(name, value);
}

inline std::string loginOf(const std::string& path) {
  const RegOp key = testKey(path);
  return textOf(key.Value("POP3 User Name")) + " " + textOf(key.Value("POP3 Server")) + " " +
         textOf(key.Value("POP3 Port"));
}

}  // namespace Quellex
