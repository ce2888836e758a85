#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/site_settings.h"

// Constant databases: tables from key to values in one file that is written whole
// and then only read. Keys are stored scrambled and count up to their first 512
// bytes; a value is read back up to its first 8,191 bytes.
namespace Quellex {

// Writes a constant database beside its target and puts it in place at commit.
// Without a commit the old file stays.
class QXCdbWriter {
 public:
  QXCdbWriter(const std::string& target, const SiteSettings& site);
  ~QXCdbWriter();
  QXCdbWriter(const QXCdbWriter&) = delete;
  QXCdbWriter& operator=(const QXCdbWriter&) = delete;

  // False when the new file could not be made; nothing else will succeed then.
  explicit operator bool() const { return state_ != nullptr; }

  // A key may be added several times, each with another value.
  bool add(std::string_view key, std::string_view value);

  // True when the new file replaced the target. The writer is finished either way.
  bool commit();

 private:
  struct State;
  std::unique_ptr<State> state_;
};

// A constant database that stays open, also when its file is replaced. Any number of threads may ask it.
class QXCdbReader {
 public:
  QXCdbReader(const std::string& path, const SiteSettings& site);
  ~QXCdbReader();

  // Every value stored under the key, in file order. Empty as well when the file is missing or broken.
  std::vector<std::string> findAll(std::string_view key) const;

 private:
  struct State;
  const std::unique_ptr<State> state_;
};

// The same for one question.
std::vector<std::string> cdbFindAll(const std::string& path, std::string_view key, const SiteSettings& site);

// Calls `visit` with each key (plain) and value in file order. False when the file
// can't be read or is broken.
bool cdbForEach(const std::string& path, const SiteSettings& site,
                const std::function<void(std::string_view key, std::string_view value)>& visit);

}  // namespace Quellex
