#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "engine/message/record/findings.h"

namespace Quellex {

struct HeaderField {
  std::string name;       // as written
  std::string value;      // unfolded, encoded words decoded, UTF-8, as people read it
  std::string written{};  // the same as the sender wrote it; empty where people read just that
};

// One leaf of the message's tree of parts.
struct MessagePart {
  int kind = 0;  // zendo_content_kind
  std::string charset;
  std::string name;           // file name
  std::string text;           // what a reader sees; empty for parts that hold no text
  std::string written;        // see HeaderField
  double disguisedWords = 0;  // see zendo_disguised_words
  size_t size = 0;            // of the decoded body
  uint16_t number = 0;
  bool isAttached = false;  // to be opened, not to be read along with the message
  bool isReplaced = false;  // plain text that mail programs don't show, for the same follows as HTML

  void cutText(size_t bytes);
};

// A host of the Internet through which the message came.
struct SendingHost {
  std::string address;  // IPv4 or IPv6
  uint32_t ipv4 = 0;    // 0 for IPv6
  int field = -1;       // its Received field among the headers; -1 when only the caller named it
};

// A domain or an IPv4 address that the body names.
struct Link {
  std::string domain;  // "example.org"
  std::string host;    // "www.example.org"
  uint16_t part = 0;
};

// What the SMTP dialogue said, as far as it is known.
struct Envelope {
  std::string helo;
  std::string sender;     // else of the topmost Return-Path; empty for a bounce
  std::string recipient;  // the first
};

// A hash of some of a message's tokens, which near copies share.
struct FuzzyDigest {
  int metric = 0;   // fl_metric_id
  std::string hex;  // 32 digits
};

// Whether tokens with this code are the ordinary stuff of a text.
bool isWordOrNumber(int code);

// One message as the scanner read it, once. Its checks read nothing else.
struct MessageRecord {
  enum class Place : uint8_t { headerField, recipientField, subject, body };

  struct Token {
    uint16_t code;  // zendo_feature_code or zendo_token_code
    Place place;
    bool isAnchor;    // what the next text leads to when a reader clicks on it
    uint16_t part;    // number of the part that it stands in
    uint32_t offset;  // in tokenTexts
    uint32_t length;
    bool isDisguised = false;  // an address whose text is not as it was written
    uint8_t linkKind = 0;      // of a URL, see zendo_link_info
    int8_t linkSide = 0;
  };

  enum class Scan : uint8_t {
    complete,
    brokeOff,  // the message is made so that it can't be read to its end
    failed,    // for reasons of our own
  };

  // Makes room for what a message of so many bytes usually holds.
  void reserveFor(size_t bytes);
  void addToken(int code, Place place, bool isAnchor, uint16_t part, std::string_view text);
  void addMark(int code, Place place, uint16_t part, std::string_view text = {});
  // Calls visit(token) for tokens and marks, in the order of the message.
  template <class Visit>
  void replay(Visit visit) const {
    auto mark = marks.begin();
    for (const Token& token : tokens) {
      for (; mark != marks.end() && mark->offset <= token.offset; ++mark) visit(*mark);
      visit(token);
    }
    for (; mark != marks.end(); ++mark) visit(*mark);
  }
  // Forgets the text and the tokens of some parts.
  void leaveOut(bool (*isUnread)(const MessagePart&));
  // Forgets the visible text behind so many bytes, and the body's tokens from there on.
  void cutText(size_t bytes);
  std::string_view text(const Token& token) const {
    return std::string_view(tokenTexts).substr(token.offset, token.length);
  }

  // The value of the first field with this name (any letter case), null when there is none.
  const std::string* header(std::string_view name) const;
  // Whether the message surely has no such field. Where its header goes on behind what was read, the field
  // may stand there, and no message may be judged for lacking it.
  bool lacks(std::string_view name) const { return !headerGoesOn && !header(name); }

  // The sender's IP; null when the message names no host of the Internet.
  const SendingHost* senderHost() const { return sendingHosts.empty() ? nullptr : &sendingHosts.front(); }
  // The name with which that host greeted, in lower case; empty when it is no host name.
  std::string heloName() const;
  // The first From address; empty without one.
  std::string_view fromAddress() const;
  // The digest of the words; empty when they are too few.
  std::string fuzzyFingerprint() const;
  // How often the body names each domain.
  std::map<std::string, int32_t> linkDomains() const;

  // From the top, each once, without private and ignored ones. Only the first can be believed: it may
  // have written the fields of all the others.
  std::vector<SendingHost> sendingHosts;
  Envelope envelope;
  std::vector<Link> links;  // in order, as often as they stand there

  std::vector<HeaderField> headers;  // of the message itself, not of its parts
  std::vector<MessagePart> parts;
  std::vector<Token> tokens;
  // Where the subject, bodies, parts and attached messages start and end. ZENDO_MULTIPART_END stands
  // where the first part of a multipart begins: it ends the text before that.
  std::vector<Token> marks;
  std::string tokenTexts;
  std::vector<FuzzyDigest> digests;   // the verified ones; made only where a setting needs them
  std::vector<uint8_t> tags;          // html_tag of every tag that opens, in order
  std::vector<std::string> charsets;  // all that are named anywhere, lower case, each once
  std::vector<std::string> traits;    // see traitsOf
  std::string senderAddress;          // IP address of the host that handed the message over
  int64_t date = -1;                  // of the Date field; -1 without one that makes sense
  int64_t received = -1;              // when the last relay took the message; -1 likewise
  size_t hiddenText = 0;              // letters that the HTML holds, but doesn't show
  Scan scan = Scan::complete;
  bool isCut = false;         // the message is longer than what was read
  bool headerGoesOn = false;  // its header is, too, so fields and all of the text are missing here
  Findings findings;
};

}  // namespace Quellex
