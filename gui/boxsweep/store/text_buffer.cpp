/*
 * Implements the text class: positions from 1 are turned into indexes of a std::string, and
 * changes of the text are made on a copy that becomes a new CString. Loading replaces the whole
 * object, so its capacity starts again from 4096.
 */
#include "gui/boxsweep/store/text_buffer.h"

#include <numeric>

#include "apps/common/text_edits.h"
#include "engine/base/files.h"
#include "engine/base/text.h"
#include "gui/common/console_log.h"
#include "platform/text_transfer.h"

namespace Quellex {
namespace {

// Drops one slash on either side, so "host/" and "/text" give "host/text". An empty host gives a
// name that begins with "/".
std::string joined(std::string_view host, std::string_view name) {
  if (host.ends_with('/')) host.remove_suffix(1);
  if (name.starts_with('/')) name.remove_prefix(1);
  return std::string(host) + "/" + std::string(name);
}

template <class Change>
CString changed(std::string text, Change change) {
  change(text);
  return CString(text);
}

}  // namespace

CString CString::valueOfSingle(float value) { return CString(formatDouble("%.7G", value)); }

void CString::append(std::string_view text) {
  WriteTrace("CString::append");
  text_ += text;
  // A text that just fills the capacity leaves it alone. Once it is longer, the capacity grows
  // until it exceeds the length: 16384 characters pass 16384 and end at 65536.
  if (length() <= capacity_) return;
  while (capacity_ <= length()) capacity_ *= 4;
}

std::string CString::subStringVB(int64_t start, int64_t end) const {
  // substr() cuts off an end beyond the text, so the default end means the rest.
  return start < 1 || start > length() || end < start ? "" : text_.substr(start - 1, end - start + 1);
}

bool CString::getBytes(int64_t from, int64_t to, std::string& bytes) const {
  if (from < 1 || to < from || to > length()) {
    // Called for its line in the log; the error it returns is dropped, and the caller's bytes stay
    // as they were.
    loggedOutOfBounds();
    return false;
  }
  bytes = subStringVB(from, to);
  return true;
}

CString CString::replace(std::string_view from, std::string_view to) const {
  return changed(text_, [&](std::string& text) { replace_all(text, from, to); });
}
CString CString::toLowerCase() const { return changed(text_, toLower); }
CString CString::toUpperCase() const { return changed(text_, toUpper); }
CString CString::trim() const {
  // In a text of spaces both positions are -1, for which the result is empty.
  return subString(position(text_.find_first_not_of(' ')), position(text_.find_last_not_of(' ')));
}

double CString::hashCode() const {
  // For "abc" this is (97 * 31 + 98) * 31 + 99 = 96354. Characters above 127 count as positive
  // through uint8_t.
  return std::accumulate(text_.begin(), text_.end(), 0.0, [](double sum, uint8_t c) { return sum * 31 + c; });
}

bool CString::regionMatches(bool ignoreCase, int64_t offset, const CString& other, int64_t otherOffset,
                            int64_t count) const {
  const auto region = [count](const CString& text, int64_t start) {
    if (start < 1 || start + count - 1 > text.length()) throw outOfBounds();
    return text.subString(start, start + count - 1);
  };
  const CString mine = region(*this, offset), theirs = region(other, otherOffset);
  return ignoreCase ? mine.equalsIgnoreCase(theirs) : mine.equals(theirs);
}

void CString::load(const std::string& path) { *this = CString(readFile(path).value_or("")); }

void CString::loadBinary(const std::string& path, const ScanLimit& limit) try {
  StoreFile file;
  // A file that couldn't be opened has size 0 and gives an empty text without an exception. The
  // handler below is for one that shrinks before it is read.
  file.loadBinary(path, limit);
  *this = CString(file.getBytes(0, file.size()));
} catch (const RaisedError&) {
  Clear();
}

void CString::loadHTTP(std::string_view host, std::string_view name) {
  *this = CString(platform::GetUrlText("http://" + joined(host, name)));
}

void CString::loadFTP(std::string_view host, const std::string& user, const std::string& password,
                      std::string_view name) {
  const std::string login = user.empty() ? "" : user + ":" + password + "@";
  *this = CString(platform::GetUrlText("ftp://" + login + joined(host, name)));
}

bool CString::saveFTP(const std::string& host, const std::string& user, const std::string& password,
                      const std::string& name) const {
  // Without a user the given password is ignored too.
  return platform::FtpPutText(host, user.empty() ? "ftp" : user,
                              user.empty() ? "user@quellex.invalid" : password, joined("", name), text_);
}

}  // namespace Quellex
