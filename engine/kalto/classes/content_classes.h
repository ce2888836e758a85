// Tells what kind of message one is: a bounce, an automatic reply, a blank one, a reply or a forward, or one
// with suspect links. A detector is fed one message in the order of its text and then asked; it belongs to
// one thread.
#pragma once

#include <map>
#include <optional>
#include <string_view>

#include "engine/kalto/classes/auto_reply_detector.h"
#include "engine/kalto/classes/bounce_detector.h"
#include "engine/kalto/classes/link_scheme_detector.h"

namespace Quellex {

struct cnt {
  struct Blank {
    bool hasContent = false;
  };
  struct ReplyOrForward {
    int id = CNT_RE_FW;
    bool isCertain = false;
  };

  // A detector that is missing gives the confidence 0.
  std::optional<AutoReplyDetector> auto_reply;
  std::optional<Blank> blank;
  std::optional<ReplyOrForward> reply;
  std::optional<BounceDetector> bounce;
  std::optional<LinkSchemeDetector> links;

  cnt_state state = cnt_state::header;
  bool body_began = false;
};

struct cnt_options {
  bool auto_reply = false, blank = false, reply = false;
  size_t bounce_ring = 0;  // 0: no detector of bounces; see cnt_add_bounce
  std::string_view bounce_key{}, bounce_tag{};
};
constexpr cnt_options cnt_default_options() { return {true, true, true, 16}; }

cnt cnt_create_ext(const cnt_options& options);
// With the detectors of automatic replies, blank messages, and replies and forwards.
cnt cnt_create();
// `ring`: how many words back a phrase can reach. Key and tag are those of bounce tokens.
void cnt_add_bounce(cnt& detector, size_t ring, std::string_view key = {}, std::string_view tag = {});
void cnt_add_phish(cnt& detector, size_t hosts);
void cnt_reset(cnt& detector);

// ZENDO_MULTIPART_END must stand where the first part of a multipart begins.
void cnt_process_token(cnt& detector, const cnt_token& token);
void cnt_process_header(cnt& detector, int name_type, int value_type, std::string_view value);
// The zendo_content_kind of a part: behind its ZENDO_BODY_START, before its tokens.
void cnt_process_attachment(cnt& detector, int kind);
// The bounce type of the subject's first word.
void cnt_process_kind(cnt& detector, int type);
void cnt_mark_bulk(cnt& detector);
// For a caller who has the subject's first word and its colon as pieces: returns the word without the
// number behind it ("Re2"), to be looked up. Empty for the colon, a single letter, and behind the header.
std::string_view cnt_process_prefix(cnt& detector, std::string_view piece);

// `kind` is one of the first six classes.
cnt_verdict cnt_get_class(const cnt& detector, int kind);
// By kind, one for each detector that is there.
std::map<int, cnt_verdict> cnt_get_all_classes(const cnt& detector);
// "CNT_BOUNCE_HARD"; "unknown" for a number that is no class.
const char* cnt_class_name(int id);

}  // namespace Quellex
