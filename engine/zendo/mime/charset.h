// Converters from the charsets of mail to UTF-8, shared by all scanners of a
// context, and the lists that say which charsets are converted at all.
#pragma once

#include <cstddef>
#include <memory>
#include <string>
#include <string_view>

#include "engine/base/limit.h"
#include "engine/base/text.h"
#include "engine/zendo/mime/decode_result.h"
#include "engine/zendo/text/text_room.h"

namespace Quellex {

constexpr size_t ZENDO_LONGEST_CHARSET = usualOrSmall(63, 20);  // bytes of its name

struct zendo_converter;
class zendo_converter_cache;

// ISO-2022-JP shifts between sets of characters with escapes of three bytes.
enum class zendo_shift { NONE, CUT, ASCII, KATAKANA, KANJI };
constexpr size_t ZENDO_SHIFT_LENGTH = 3;
// The escape that the text begins with. CUT: there is too little of it to tell.
zendo_shift zendo_shift_at(std::string_view text);

// Belongs to a context. The lists are set before messages are processed; the
// converter cache may be used by any number of threads.
struct zendo_charsets {
  enum ListMode { NO_LIST = -1, ALLOWED = 0, DENIED = 1 };

  zendo_charsets();
  ~zendo_charsets();

  // Know charsets as mail programs and browsers do, see zendo_set_as_mail_programs.
  bool as_mail_programs = false;
  ListMode list_mode = NO_LIST;
  TextSet list;  // upper case
  std::unique_ptr<zendo_converter_cache> cache;
};

// Convert only the charsets of a comma-separated list, or all but those of it.
// 0; 1 while the other list or an older one is set; 7 for an empty text.
int zendo_create_allowed_charset_list(zendo_charsets& charsets, std::string_view names);
int zendo_create_denied_charset_list(zendo_charsets& charsets, std::string_view names);
void zendo_clean_charset_list(zendo_charsets& charsets);
// Whether text in this charset (a name as zendo_iconv_lock_utf8 makes it) is converted.
bool zendo_check_charset(const zendo_charsets& charsets, std::string_view name);

// A charset and, where its text has to change on the way to UTF-8, a converter
// lent from the cache. Used by one thread; gives the converter back at its end.
class zendo_converter_handle {
 public:
  zendo_converter_handle();
  ~zendo_converter_handle();
  zendo_converter_handle(const zendo_converter_handle&) = delete;
  zendo_converter_handle& operator=(const zendo_converter_handle&) = delete;

  // Upper case, under the name that the converter knows; empty when there is none.
  std::string_view charset() const { return charset_; }
  // Whether there is a converter. Without one, text passes as it is.
  bool converts() const { return converter_ != nullptr; }

 private:
  friend int zendo_iconv_lock_utf8(zendo_charsets&, std::string_view, zendo_converter_handle&);
  friend void zendo_iconv_unlock_utf8(zendo_converter_handle&);
  friend int zendo_iconv_decode(zendo_converter_handle&, std::string_view, size_t&, TextRoom&);
  friend void zendo_iconv_finish(zendo_converter_handle&, TextRoom&);

  std::string charset_;
  zendo_converter_cache* cache_ = nullptr;
  std::unique_ptr<zendo_converter> converter_;
};

// Makes the handle ready for a new text in the named charset. What it held before is
// kept when the charset is the same, else given back.
// OK; NEED_INPUT for an empty name, BAD_CHARSET for one that is refused or
// unknown, BAD_ARGUMENT for one above 63 bytes: the handle is then empty.
int zendo_iconv_lock_utf8(zendo_charsets& charsets, std::string_view name, zendo_converter_handle& handle);
void zendo_iconv_unlock_utf8(zendo_converter_handle& handle);

// Converts as much as fits. Bytes that mean nothing in the charset become
// blanks. OK when all input is used; FULL; NEED_INPUT when the input ends inside
// a character (its first bytes are not consumed); OUTSIDE when the converter fails.
int zendo_iconv_decode(zendo_converter_handle& handle, std::string_view input, size_t& consumed,
                       TextRoom& output);
// At the end of a text: writes the letter that still waits for an accent, in Hebrew and Vietnamese. It has
// at most ZENDO_LONGEST_REST bytes.
void zendo_iconv_finish(zendo_converter_handle& handle, TextRoom& output);
constexpr size_t ZENDO_LONGEST_REST = 4;

}  // namespace Quellex
