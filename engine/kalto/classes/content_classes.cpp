/*
 * Routes the tokens, header fields and part kinds of one message to whichever detectors are
 * present, and collects their verdicts. A small state machine follows the structural codes, and
 * its state goes along with each token to the detectors of bounces and automatic replies. Blank
 * messages, replies and forwards are judged here, from a few flags. Input must come in the order
 * of the message, since the state and the flag for a begun body decide what later input may still
 * change.
 */
#include "engine/kalto/classes/content_classes.h"

namespace Quellex {
namespace {

// Gives the state that a structural code leads to. Most changes depend on the present state: a
// second subject start, say, finds behindSubject instead of header and changes nothing.
cnt_state stateBehind(int code, cnt_state state) {
  using enum cnt_state;
  switch (code) {
    case ZENDO_MESSAGE_END:
    case ZENDO_PART_END:
      return state == body ? behindBody : state;
    case ZENDO_BODY_START:
      // Text ahead of the first part stays preamble. It takes ZENDO_MULTIPART_END to reach
      // behindPreamble, from where the next body start leads to the body.
      return state == preamble ? preamble : body;
    case ZENDO_SUBJECT_START:
      return state == header ? subject : state;
    case ZENDO_SUBJECT_END:
      return state == subject ? behindSubject : state;
    case ZENDO_MULTIPART_START:
      return preamble;
    case ZENDO_MULTIPART_END:
      return behindPreamble;
    case ZENDO_ATTACHED_MESSAGE_START:
      return attachedHeader;
    case ZENDO_ATTACHED_MESSAGE_END:
      return behindAttached;
    default:
      return state;
  }
}

// While neither a reply nor a forward is known the confidence is 0, even if a reference field was
// seen. After that it is 100 with such a field and 40 without.
cnt_verdict verdictOf(const cnt::ReplyOrForward& reply) {
  return {reply.id, reply.id == CNT_RE_FW ? 0 : reply.isCertain ? 100 : 40};
}

}  // namespace

cnt cnt_create_ext(const cnt_options& options) {
  cnt detector;
  if (options.auto_reply) detector.auto_reply.emplace();
  if (options.blank) detector.blank = cnt::Blank();
  if (options.reply) detector.reply = cnt::ReplyOrForward();
  if (options.bounce_ring > 0)
    cnt_add_bounce(detector, options.bounce_ring, options.bounce_key, options.bounce_tag);
  return detector;
}

cnt cnt_create() { return cnt_create_ext({.auto_reply = true, .blank = true, .reply = true}); }

// Replaces a detector that is already there, along with what it has seen.
void cnt_add_bounce(cnt& detector, size_t ring, std::string_view key, std::string_view tag) {
  detector.bounce.emplace(ring, key, tag);
}

void cnt_add_phish(cnt& detector, size_t hosts) {
  // With 0 hosts a detector added earlier stays as it is.
  if (hosts > 0) detector.links.emplace(hosts);
}

// Makes ready for the next message with the same choice of detectors. Those for bounces and links
// are reset in place, because the ring, key, tag and number of hosts they were built with are not
// kept here.
void cnt_reset(cnt& detector) {
  if (detector.auto_reply) detector.auto_reply.emplace();
  if (detector.blank) detector.blank = cnt::Blank();
  if (detector.reply) detector.reply = cnt::ReplyOrForward();
  if (detector.bounce) detector.bounce->reset();
  if (detector.links) detector.links->reset();
  detector.state = cnt_state::header;
  detector.body_began = false;
}

void cnt_process_token(cnt& detector, const cnt_token& token) {
  if (token.code < ZENDO_FEATURE_BASE) {
    // The state moves first, so the detectors get a structural code together with the state behind
    // it.
    detector.state = stateBehind(token.code, detector.state);
    // Stays set when the body ends, unlike the state.
    detector.body_began |= detector.state == cnt_state::body;
  } else if (detector.blank && detector.state >= cnt_state::preamble && token.words == 0 &&
             token.code != ZENDO_INVURL) {
    detector.blank->hasContent = true;
  }
  if (detector.auto_reply) detector.auto_reply->token(token, detector.state);
  if (detector.bounce) detector.bounce->token(token, detector.state);
  if (detector.links && token.words == 0) detector.links->token(token);
}

void cnt_process_header(cnt& detector, int name_type, int value_type, std::string_view value) {
  if (value.empty()) return;
  if (detector.bounce) detector.bounce->header(name_type, value_type, value);
  // Behind the start of a body, a field may belong to a quoted or attached message and says
  // nothing about this one.
  if (detector.reply && !detector.body_began) {
    detector.reply->isCertain |= name_type == CNT_TYPE_REPLY_FIELD || name_type == CNT_TYPE_REFERENCE_FIELD;
  }
  if (detector.auto_reply) detector.auto_reply->header(name_type, value_type);
}

void cnt_process_attachment(cnt& detector, int kind) {
  // A file is content even if no token comes out of it; for other kinds the tokens decide.
  if (detector.blank && cnt_is_file(kind)) detector.blank->hasContent = true;
  if (detector.bounce) detector.bounce->part(kind);
}

void cnt_process_kind(cnt& detector, int type) {
  // The first reply or forward type wins, as the id is no longer CNT_RE_FW afterwards.
  if (!detector.reply || detector.reply->id != CNT_RE_FW) return;
  if (type == CNT_TYPE_REPLY) detector.reply->id = CNT_REPLY;
  if (type == CNT_TYPE_FORWARD) detector.reply->id = CNT_FORWARD;
}

void cnt_mark_bulk(cnt& detector) {
  if (detector.auto_reply) detector.auto_reply->markBulk();
}

std::string_view cnt_process_prefix(cnt& detector, std::string_view piece) {
  if (piece == ":" && detector.bounce) detector.bounce->colon();
  // "re22" becomes "re", and "r2" becomes "r", which is too short to return. For digits alone the
  // search gives npos, and adding 1 wraps to 0, an empty word. The result points into the caller's
  // text.
  const std::string_view word = piece.substr(0, piece.find_last_not_of("0123456789") + 1);
  return word.size() > 1 && !detector.body_began ? word : std::string_view();
}

cnt_verdict cnt_get_class(const cnt& detector, int kind) {
  if (kind == CNT_BOUNCE && detector.bounce) return detector.bounce->verdict();
  if (kind == CNT_AUTO_RPL && detector.auto_reply) return detector.auto_reply->verdict();
  if (kind == CNT_BLANK && detector.blank) return {CNT_BLANK, detector.blank->hasContent ? 0 : 100};
  if (kind == CNT_RE_FW && detector.reply) return verdictOf(*detector.reply);
  if (kind == CNT_PHISH && detector.links) return detector.links->verdict();
  if (kind == CNT_BULK && detector.auto_reply) return detector.auto_reply->bulkVerdict();
  // Reached for a missing detector as well as for a number that is no kind.
  return {kind, 0};
}

std::map<int, cnt_verdict> cnt_get_all_classes(const cnt& detector) {
  std::map<int, cnt_verdict> verdicts;
  // Takes any of the optional detectors and adds an entry only if it is there. CNT_BULK is not
  // among the kinds asked below, so it needs a call of its own.
  const auto ask = [&](const auto& part, int kind) {
    if (part) verdicts[kind] = cnt_get_class(detector, kind);
  };
  ask(detector.bounce, CNT_BOUNCE);
  ask(detector.auto_reply, CNT_AUTO_RPL);
  ask(detector.blank, CNT_BLANK);
  ask(detector.reply, CNT_RE_FW);
  ask(detector.links, CNT_PHISH);
  return verdicts;
}

const char* cnt_class_name(int id) {
#define NAMED(id) \
  { id, #id }
  // The table is local, but its names are string literals and outlive the call. A class added to
  // the enum needs an entry here, or it is reported as "unknown".
  constexpr struct {
    int id;
    const char* name;
  } kNames[] = {NAMED(CNT_BOUNCE),
                NAMED(CNT_AUTO_RPL),
                NAMED(CNT_BLANK),
                NAMED(CNT_RE_FW),
                NAMED(CNT_PHISH),
                NAMED(CNT_BULK),
                NAMED(CNT_NOT_BOUNCE),
                NAMED(CNT_BOUNCE_GENERAL),
                NAMED(CNT_BOUNCE_SPAM),
                NAMED(CNT_BOUNCE_SUCCESS),
                NAMED(CNT_BOUNCE_SOFT),
                NAMED(CNT_BOUNCE_HARD),
                NAMED(CNT_BOUNCE_TRANSIENT),
                NAMED(CNT_BOUNCE_BLOCK),
                NAMED(CNT_BOUNCE_SUSPECT),
                NAMED(CNT_NOT_AUTO_RPL),
                NAMED(CNT_VACATION),
                NAMED(CNT_CHALLENGE),
                NAMED(CNT_SUSPECT),
                NAMED(CNT_CONFIRMATION),
                NAMED(CNT_NEWSLETTER),
                NAMED(CNT_SAFELIST),
                NAMED(CNT_BULK_LEGAL),
                NAMED(CNT_REPLY),
                NAMED(CNT_FORWARD)};
#undef NAMED
  for (const auto& known : kNames) {
    if (known.id == id) return known.name;
  }
  return "unknown";
}

}  // namespace Quellex
