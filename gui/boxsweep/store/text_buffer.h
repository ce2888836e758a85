#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "gui/boxsweep/store/store_file.h"
#include "gui/common/reg_op.h"

namespace Quellex {

// A text of 8-bit characters that grows. Positions count from 1, and -1 stands for none.
// For who builds on this library; our programs don't use it.
class CString {
 public:
  CString() = default;
  explicit CString(std::string_view text) { append(text); }
  static CString valueOfBool(bool value) { return CString(textOf(value)); }
  static CString valueOfLong(int32_t value) { return CString(std::to_string(value)); }
  static CString valueOfInt(int16_t value) { return valueOfLong(value); }
  static CString valueOfDouble(double value) { return CString(textOf(value)); }
  static CString valueOfSingle(float value);

  void append(std::string_view text);
  void Clear() { *this = CString(); }
  int64_t length() const { return std::ssize(text_); }
  int64_t getCapacity() const { return capacity_; }
  void setCapacity(int64_t capacity) { capacity_ = std::max(capacity_, capacity); }

  const std::string& toString() const { return text_; }
  const std::string& toCharArray() const { return text_; }
  std::string charAt(int64_t position) const { return subStringVB(position, position); }
  // The end is included.
  std::string subStringVB(int64_t start, int64_t end = INT64_MAX) const;
  CString subString(int64_t start, int64_t end = INT64_MAX) const { return CString(subStringVB(start, end)); }
  // False, and a line in the log, unless all of them are there.
  bool getBytes(int64_t from, int64_t to, std::string& bytes) const;

  CString replace(std::string_view from, std::string_view to) const;
  CString toLowerCase() const;
  CString toUpperCase() const;
  CString trim() const;
  double hashCode() const;

  bool equalsVB(std::string_view other) const { return text_ == other; }
  bool equalsIgnoreCaseVB(std::string_view other) const { return equalsIgnoreCase(CString(other)); }
  bool startsWithVB(std::string_view other) const { return text_.starts_with(other); }
  bool endsWithVB(std::string_view other) const { return text_.ends_with(other); }
  int64_t indexOfVB(std::string_view other) const { return position(text_.find(other)); }
  int64_t lastIndexOfVB(std::string_view other) const { return position(text_.rfind(other)); }
  bool equals(const CString& other) const { return equalsVB(other.text_); }
  bool equalsIgnoreCase(const CString& other) const { return compareToIgnoreCase(other) == 0; }
  bool startsWith(const CString& other) const { return startsWithVB(other.text_); }
  bool endsWith(const CString& other) const { return endsWithVB(other.text_); }
  int64_t indexOf(const CString& other) const { return indexOfVB(other.text_); }
  int64_t lastIndexOf(const CString& other) const { return lastIndexOfVB(other.text_); }
  int compareTo(const CString& other) const { return (text_ > other.text_) - (text_ < other.text_); }
  int compareToIgnoreCase(const CString& other) const { return toLowerCase().compareTo(other.toLowerCase()); }
  // Raises a RaisedError for a region that is not within its text.
  bool regionMatches(bool ignoreCase, int64_t offset, const CString& other, int64_t otherOffset,
                     int64_t count) const;

  // After a failure of one of these the text is empty.
  void load(const std::string& path);
  void loadBinary(const std::string& path, const ScanLimit& limit = {});
  void loadHTTP(std::string_view host, std::string_view name);
  void loadFTP(std::string_view host, const std::string& user, const std::string& password,
               std::string_view name);

  bool save(const std::string& path) const { return platform::writeFile(path, text_); }
  // Without a user it logs in as "ftp".
  bool saveFTP(const std::string& host, const std::string& user, const std::string& password,
               const std::string& name) const;

 private:
  static int64_t position(size_t index) {
    return index == std::string::npos ? -1 : static_cast<int64_t>(index) + 1;
  }

  std::string text_;
  int64_t capacity_ = 4096;
};

}  // namespace Quellex
