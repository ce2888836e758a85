// A token, and what its callbacks get and answer.
#pragma once

#include <cstdint>
#include <string_view>

#include "engine/zendo/text/feature_types.h"

namespace Quellex {

// One message on its way through the kit.
struct scanninfo;

// Token codes below 4096 tell where in the message the scan stands, or carry
// facts of its Received fields. Codes from 4097 are features (feature_types.h).
// Those marked "time" carry 8 bytes, read with zendo_token_time.
enum zendo_token_code : int {
  ZENDO_MESSAGE_END = 3000,  // the last token of every message
  ZENDO_BODY_START = 3001,   // a header block ended, its body starts
  ZENDO_PART_END = 3002,     // a body part ended
  ZENDO_SUBJECT_START = 3003,
  ZENDO_SUBJECT_END = 3004,
  ZENDO_SENDER_IP = 3005,    // address of the host that handed the message over
  ZENDO_SENDER_TIME = 3006,  // time: when it did
  ZENDO_MULTIPART_START = 3007,
  ZENDO_MULTIPART_END = 3008,  // its closing boundary was seen
  ZENDO_PHRASE_KILL = 3009,    // a run of words ended
  ZENDO_RECEIVED_START = 3010,
  ZENDO_SKIPPED_BYTE = 3011,  // a byte between tokens, in Subject and bodies
  ZENDO_SKIPPED_CHAR = 3012,  // a character of several bytes between tokens
  ZENDO_NO_SENDER_IP = 3013,  // a Received field without an address
  ZENDO_RECEIVED_BY_IP = 3014,
  ZENDO_RECEIVED_BY_HOST = 3015,
  ZENDO_RECEIVED_VIA = 3016,
  ZENDO_RECEIVED_WITH = 3017,
  ZENDO_RECEIVED_ID = 3018,
  ZENDO_RECEIVED_FOR = 3019,
  ZENDO_FIELD_START = 3020,  // a header field starts; its name
  ZENDO_FIELD_END = 3021,
  ZENDO_RECEIVED_BY_OTHER = 3022,
  ZENDO_ATTACHED_MESSAGE_START = 3023,
  ZENDO_ATTACHED_MESSAGE_END = 3024,
  ZENDO_MESSAGE_ID = 3025,  // without its angle brackets
  ZENDO_XRECEIVED_HAS_IP = 3026,
  ZENDO_XRECEIVED_NO_IP = 3027,
  ZENDO_XRECEIVED_DOMAIN1 = 3028,
  ZENDO_XRECEIVED_DOMAIN2 = 3029,
  ZENDO_XRECEIVED_TIME = 3030,  // time
  ZENDO_XRECEIVED_BY_IP = 3031,
  ZENDO_XRECEIVED_BY_HOST = 3032,
  ZENDO_XRECEIVED_BY_OTHER = 3033,
  ZENDO_XRECEIVED_FOR = 3034,
  ZENDO_XRECEIVED_VIA = 3035,
  ZENDO_XRECEIVED_WITH = 3036,
  ZENDO_XRECEIVED_ID = 3037,
  ZENDO_BEEN_THERE = 3038,     // an address of the X-BeenThere field
  ZENDO_RECEIVED_TIME = 3039,  // time: of a Received field that gave no sender
  ZENDO_DATE = 3040,           // time: the Date field; its text when it makes no sense
  ZENDO_LIMIT_REACHED = 3041,  // the first zendo_set_limit bytes of the message are through
  ZENDO_SENDER_IP6 = 3044,
};

// What a callback wants to happen; it finds ZENDO_CONTINUE.
enum zendo_action : uint8_t {
  ZENDO_CONTINUE = 0,
  ZENDO_MARK_HAM = 1,
  ZENDO_MARK_SPAM = 2,
  // Don't store this token, don't count the message, take no more tokens.
  ZENDO_ABORT = 3,
  // Don't store this token. As the answer to ZENDO_MULTIPART_START: skip the multipart.
  ZENDO_SKIP = 4,
  // Take no more tokens from this message.
  ZENDO_STOP = 5,
};

// How much a PHONE token looks like a telephone number.
struct zendo_phone_info {
  int score1 = 0;
  int score2 = 0;
  int confidence = 0;    // 0 to 100
  int country_code = 0;  // 0 when the number has none
};

// How a domain or a telephone number was disguised.
struct zendo_disguise {
  int kind = 0;           // 0 to 100: which disguises were used
  int amount = 0;         // 0 to 100: how much of them
  int changes = 0;        // the next four together
  int spacing = 0;        // blanks inside a domain; runs of three separators in a number
  int words = 0;          // "dot" and its like
  int substitutions = 0;  // letters for digits, separators for dots
  int junk = 0;           // characters that were dropped
  int plausibility = 0;   // 0 to 100: how much the result looks like what it is taken for
  int country_code = 0;
};

// Where a link stands.
struct zendo_link_info {
  int kind = 0;       // 0: in the text; else it tells the attribute, 1 is "href"
  int side = -1;      // the innermost open html_tag, 0 without one; -1 outside of HTML
  int attribute = 0;  // see html_grammar.h
};

// One token. The views live until the callback returns. The text has at most
// ZENDO_LONGEST_TOKEN bytes; raw is what stood in the message (empty where nothing did).
struct zendo_token {
  int code = 0;
  std::string_view text;
  std::string_view raw;
  const zendo_phone_info* phone = nullptr;   // a plain PHONE
  const zendo_link_info* link = nullptr;     // links in the text and in HTML tags
  const zendo_disguise* disguise = nullptr;  // a DOMAIN or PHONE that was written in disguise
};

struct zendo_message_class {
  bool nonexistent_recipient = false;
  bool spam_bait = false;
  bool trusted_source = false;
  bool spam = false;
  bool ham = false;  // wins over spam
};

// Every callback gets the scanner and the user pointer of its message. It
// returns 0; anything else ends the call that feeds the scanner with that code.

using zendo_token_callback = int (*)(scanninfo*, void* user, int code, std::string_view text,
                                     zendo_action& action);
using zendo_token_callback_ext = int (*)(scanninfo*, void* user, const zendo_token& token,
                                         zendo_action& action);

}  // namespace Quellex
