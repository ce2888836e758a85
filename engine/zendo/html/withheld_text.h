// The text of a page that styles hide. It waits for the end of the page, for a style sheet may give it
// back, wherever that stands. Text that style sheets themselves add comes at the end of the page, too.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "engine/zendo/html/html_style.h"

namespace Quellex {

class WithheldText {
 public:
  // A piece of a style sheet, and its end: false where there was none.
  void addSheet(std::string_view piece) { sheet_ += piece; }
  bool endSheet();
  // Text that the style of an element shows.
  void addTextOf(std::string_view style);

  // The elements whose letters the style sheets up to here turn round.
  const TurnedElements& turned() const { return sheets_.turned; }
  // Whether a style sheet shows the values of this attribute.
  bool showsAttribute(std::string_view name) const;

  // Those of the given reasons (see html_hiding) that no style sheet up to here may undo.
  uint8_t believed(uint8_t reasons) const { return reasons & static_cast<uint8_t>(~sheets_.undone); }
  // Withholds text of the page, as HTML without its tags, and notes why it isn't seen.
  void add(std::string_view text, uint8_t reasons);

  // At the end of the page: what may be seen after all, and what may not.
  void divide(std::string& seen, std::string& hidden);

 private:
  struct Run {
    uint8_t reasons;
    size_t end;  // in the text
  };
  std::vector<Run> runs_;
  std::string text_;
  std::string sheet_;  // that is being read
  html_sheet sheets_;
};

}  // namespace Quellex
