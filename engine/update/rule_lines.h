#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

namespace Quellex {

// How the lines of a rule file set are cut into fields.
enum class RuleLineFields {
  Plain,    // at commas, at most seven; an empty field ends the line
  Escaped,  // at commas, a backslash keeps the character after it
  Rule      // sign, kind and the whole rest of the line
};

// One change to one store: "+,igip,1,167772160,167772415" adds, "-,..." removes.
// Fields count from 0; an absent one reads as empty text or 0. The texts live as long
// as the call that hands the line over.
class RuleLine {
 public:
  RuleLine(std::string_view text, RuleLineFields cutting);

  bool adds() const { return sign() == '+'; }
  bool removes() const { return sign() == '-'; }
  // True when the line's kind begins with `kind`, in any case, and it has that many fields.
  bool is(std::string_view kind, size_t fields) const;

  const std::string& field(size_t index) const;
  int32_t number(size_t index) const;
  uint32_t address(size_t index) const;
  std::string_view text() const { return text_; }

 private:
  char sign() const;

  std::string_view text_;
  std::vector<std::string> fields_;
};

// A store's side of loading a rule file set. The loader calls it on one thread.
class RuleLineSink {
 public:
  virtual ~RuleLineSink() = default;

  virtual RuleLineFields cutting() const { return RuleLineFields::Plain; }
  // The files about to be read; the second is empty without incremental files. Empty
  // the store here. False when this source is already loaded: no line follows then.
  virtual bool begin(const std::string& /*fullFile*/, const std::string& /*incrementalFile*/) { return true; }
  // Lines of kinds that the sink doesn't know are none of its business.
  virtual void line(const RuleLine& line) = 0;
};

// Hands every line of a checked rule data file to the sink. False when the file can't
// be read to its end; the lines before that were handed over.
bool parse_rule_lines(const std::filesystem::path& file, RuleLineSink& sink);

}  // namespace Quellex
