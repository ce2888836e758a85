// The terms that the detectors of content classes share.
#pragma once

#include <string_view>

#include "engine/zendo/mime/content_kind.h"
#include "engine/zendo/text/token.h"

namespace Quellex {

enum cnt_class : int {
  // The kinds that can be asked for:
  CNT_BOUNCE = 1,
  CNT_AUTO_RPL = 2,
  CNT_BLANK = 3,
  CNT_RE_FW = 4,
  CNT_PHISH = 5,
  CNT_BULK = 6,

  CNT_NOT_BOUNCE = 100,
  CNT_BOUNCE_GENERAL,
  CNT_BOUNCE_SPAM,
  CNT_BOUNCE_SUCCESS,
  CNT_BOUNCE_SOFT,
  CNT_BOUNCE_HARD,
  CNT_BOUNCE_TRANSIENT,
  CNT_BOUNCE_BLOCK,
  CNT_BOUNCE_SUSPECT,

  CNT_NOT_AUTO_RPL = 200,
  CNT_VACATION,
  CNT_CHALLENGE,
  CNT_SUSPECT,
  CNT_CONFIRMATION,
  CNT_NEWSLETTER,
  CNT_SAFELIST,
  CNT_BULK_LEGAL,

  CNT_REPLY = 300,
  CNT_FORWARD,
};

struct cnt_verdict {
  int id = 0;          // cnt_class
  int confidence = 0;  // 0 to 100
  bool operator==(const cnt_verdict&) const = default;
};

// Bounce types: what a phrase file says of a word, a phrase, a header's name or its value.
enum cnt_type : int {
  CNT_TYPE_NONE = 0,
  // The wording of bounces
  CNT_TYPE_GENERAL = 1,
  CNT_TYPE_REPORT = 2,  // the returned message follows
  CNT_TYPE_SPAM = 3,
  CNT_TYPE_TRANSIENT = 4,
  CNT_TYPE_BLOCKED = 5,
  CNT_TYPE_ANY_BOUNCE = 6,
  CNT_TYPE_DELIVERED = 30,
  // The wording of automatic replies
  CNT_TYPE_VACATION = 7,
  CNT_TYPE_CHALLENGE = 8,
  CNT_TYPE_NEWSLETTER = 9,
  CNT_TYPE_CONFIRMATION = 10,
  CNT_TYPE_SAFELIST = 11,
  CNT_TYPE_ANY_AUTOMATIC = 12,
  // Fields, in a header or quoted in a text
  CNT_TYPE_TOKEN_FIELD = 14,  // holds a bounce token
  CNT_TYPE_SPAM_FIELD = 16,   // its value may say that the returned message was spam
  CNT_TYPE_REPLY_FIELD = 17,
  CNT_TYPE_REFERENCE_FIELD = 18,
  CNT_TYPE_WEAK_AUTOMATIC_FIELD = 19,
  CNT_TYPE_AUTOMATIC_FIELD = 20,
  CNT_TYPE_BULK_FIELD = 21,     // as name and value together
  CNT_TYPE_MACHINE = 23,        // a sender's name
  CNT_TYPE_NOT_AUTOMATIC = 26,  // a value
  CNT_TYPE_LIST_FIELD = 27,
  // The first word of a subject
  CNT_TYPE_FORWARD = 31,
  CNT_TYPE_REPLY = 32,
};

constexpr bool cnt_is_bounce_wording(int type) {
  return (type >= CNT_TYPE_GENERAL && type <= CNT_TYPE_ANY_BOUNCE) || type == CNT_TYPE_DELIVERED;
}
constexpr bool cnt_is_automatic_wording(int type) {
  return type >= CNT_TYPE_VACATION && type <= CNT_TYPE_ANY_AUTOMATIC;
}

// Where in the message the tokens are, in the order in which a message passes these.
enum class cnt_state {
  header,
  subject,
  behindSubject,
  preamble,
  behindPreamble,
  body,
  behindBody,
  attachedHeader,
  behindAttached
};

// A token of the mail reader, or a phrase that ended with the last one.
struct cnt_token {
  int code = 0;
  std::string_view text{};
  int type = CNT_TYPE_NONE;
  int words = 0;                          // of a phrase; 0 for a token
  const zendo_link_info* link = nullptr;  // of a URL
};

constexpr bool cnt_is_script_word(int code) { return code >= ZENDO_LatinBasic && code <= ZENDO_Tibetan; }
// Documents, archives and images.
constexpr bool cnt_is_file(int kind) {
  return kind >= ZENDO_KIND_OCTET_STREAM && kind <= ZENDO_KIND_POSTSCRIPT;
}

}  // namespace Quellex
