// Finds the words, numbers, addresses and links in running text: one call, one
// match. It looks only at characters; whether a match is a real address or
// domain is for the caller to say, who can have it taken apart again.
#pragma once

#include <algorithm>
#include <cstddef>
#include <string_view>

#include "engine/zendo/text/token.h"

namespace Quellex {

class WordLexer {
 public:
  // The text goes on here, from where it was read to. A NUL must stand at its end.
  // last: no more will follow, so the end of the text ends every word.
  void setText(const char* begin, const char* end, bool last) {
    // The match that is being split may have moved with the text.
    const ptrdiff_t split = std::clamp<ptrdiff_t>(splitEnd_ - position_, 0, end - begin);
    position_ = begin;
    end_ = end;
    last_ = last;
    splitEnd_ = begin + split;
    noAddressBefore_ = noHostBefore_ = begin;
  }
  // The next text is a new one.
  void restart() { position_ = splitEnd_ = nullptr; }
  // Tell words apart by their script (features 19 to 76); else a word with
  // characters above 127 is a WORD.
  void setScripts(bool on) { scripts_ = on; }
  // Find words that mix Latin letters with others that look like them, see zendo_mixed_word.
  void setFindsMixed(bool on) { findsMixed_ = on; }
  // Find dates such as "Jan 5 12:30:00 2008", as BODYCVSDATE.
  void setLogDates(bool on) { logDates_ = on; }

  const char* position() const { return position_; }
  void setPosition(const char* position) { position_ = position; }
  bool atEnd() const { return position_ >= end_; }

  // Goes on to the next match. A feature or a ZENDO_SKIPPED_ code; 0 at the end of
  // the text, also when it ends inside what may still grow.
  int next();
  // What matched.
  std::string_view text() const { return {start_, static_cast<size_t>(position_ - start_)}; }
  // Takes back a match that proved to be none: its parts come again, cut at dots, colons and at signs.
  void split() {
    splitEnd_ = position_;
    position_ = start_;
  }

 private:
  struct Match {
    int code = 0;
    const char* end = nullptr;
  };

  // Every look at the end of the text passes through here: what touched the end
  // may go on in the next piece.
  const char* see(const char* p) {
    if (p >= end_) touchedEnd_ = true;
    return p;
  }
  const char* skip(const char* p, unsigned classes);
  bool is(const char* p, unsigned classes);
  bool splitsHere(const char* p) const { return p < splitEnd_; }

  Match match(const char* p);
  Match matchWord(const char* p);
  Match matchCompound(const char* p, const char* wordEnd);
  Match matchNumber(const char* p);
  Match matchDotted(const char* p, const char* digitsEnd);
  Match matchMixed(const char* p);
  Match matchWideWord(const char* p);
  Match matchScriptWord(const char* p);
  Match matchHighWord(const char* p);
  Match matchMoney(const char* p);
  Match matchSkipped(const char* p);

  // An address or a host name; code 0 for none.
  Match matchAddress(const char* p);
  const char* linkEnd(const char* p, const char* wordEnd);
  const char* addressEnd(const char* p);
  struct Host {
    const char* end = nullptr;     // null for no host name
    bool international = false;    // it has characters above 127
    const char* runEnd = nullptr;  // where the labels end
  };
  Host matchHost(const char* p);
  const char* spacedLettersEnd(const char* p);
  const char* logDateEnd(const char* p);
  const char* numberSequenceEnd(const char* p, bool& phoneShape);

  const char* start_ = nullptr;  // of the last match
  const char* position_ = nullptr;
  const char* end_ = nullptr;
  const char* splitEnd_ = nullptr;
  // A run of characters without an address or a host name in it has none further
  // on either. It is looked through once, however many words it has.
  const char* noAddressBefore_ = nullptr;
  const char* noHostBefore_ = nullptr;
  bool last_ = true;
  bool scripts_ = false;
  bool logDates_ = false;
  bool findsMixed_ = false;
  bool touchedEnd_ = false;
};

// Internal codes: what only the scanner makes features of.
constexpr int ZENDO_RAW_LINK = 256;                  // a URL as written
constexpr int ZENDO_RAW_INTERNATIONAL_DOMAIN = 257;  // a host name with characters above 127
constexpr int ZENDO_RAW_MIXED_WORD = 258;            // people read it as LatinBasic

}  // namespace Quellex
