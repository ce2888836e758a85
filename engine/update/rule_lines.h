#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace Quellex {

// How the lines of a rule file set are cut into fields.
enum class RuleLineFields {
  plain,    // at commas, at most seven; an empty field ends the line
  escaped,  // at commas; a backslash makes the character after it part of the field
  rule,     // sign, kind and the whole rest of the line
};

// One change to one store: "+,igip,1,167772160,167772415" adds, "-,..." removes.
// Fields count from 0; an absent one reads as empty text or 0.
class RuleLine {
 public:
  RuleLine() = default;
  RuleLine(std::string_view text, RuleLineFields cutting) { assign(text, cutting); }
  void assign(std::string_view text, RuleLineFields cutting);

  bool adds() const { return field(0).starts_with('+'); }
  bool removes() const { return field(0).starts_with('-'); }
  // True when the line's kind begins with `kind`, in any letter case, and the line has
  // at least so many fields.
  bool is(std::string_view kind, size_t fields) const;

  const std::string& field(size_t index) const;
  int32_t number(size_t index) const;
  uint32_t address(size_t index) const;

  // The line as it stands in the file; valid until the sink returns.
  std::string_view text() const { return text_; }

 private:
  std::string_view text_;
  std::vector<std::string> fields_;
};

// The files that a load is about to hand over, by name.
struct RuleSource {
  std::string full;
  std::string incremental;  // the newest one; empty without any
  bool complete = true;     // false when a file of the set could not be read this time
};

// A store's side of a rule file set. One thread calls it, for one load at a time.
class RuleLineSink {
 public:
  virtual ~RuleLineSink() = default;

  virtual RuleLineFields cutting() const { return RuleLineFields::plain; }
  // Called once before the first line: empty the store here. False when the store
  // doesn't want this source; no line follows then.
  virtual bool begin(const RuleSource& /*source*/) { return true; }
  // Called for every line of the full file and then of the incremental files. Lines of
  // kinds that the store doesn't know are for others.
  virtual void line(const RuleLine& line) = 0;
};

// Hands over every line of a rule file's content.
void parse_rule_lines(std::string_view content, RuleLineSink& sink);

}  // namespace Quellex
