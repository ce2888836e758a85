#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace Quellex::admin {

// What a check list offers: the names that it shows and the codes that quellex.conf holds.
class Catalogue {
 public:
  struct Entry {
    std::string code;
    std::string name;
    std::string_view group = {};
  };

  explicit Catalogue(std::vector<Entry> entries) : entries_(std::move(entries)) {}

  const std::vector<Entry>& entries() const { return entries_; }
  std::vector<std::string> getAllNames() const;
  // Empty for what is not there. A name must be exact; a code is turned to upper case first.
  std::string GetNameFromCode(std::string& code) const;
  std::string GetCodeFromName(std::string_view name) const;

 private:
  std::vector<Entry> entries_;
};

struct countries : Catalogue {
  countries();
};

struct languages : Catalogue {
  languages();
};

// Each is its own code and belongs to a group, such as "Cyrillic". A group's entries stand together.
struct charsets : Catalogue {
  charsets();
};

}  // namespace Quellex::admin
