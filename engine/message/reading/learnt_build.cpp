#include "engine/message/reading/learnt_build.h"

#include <algorithm>
#include <array>
#include <bitset>

#include "engine/base/text.h"
#include "engine/zendo/html/html_grammar.h"
#include "engine/zendo/mime/content_kind.h"

namespace Quellex {
namespace {

// What stays the same in all the ids that one program makes: "20260102.ab12cd" gives "9.x". A run of
// digits is "9", of hexadecimal digits "x", of any other letters and digits "a".
std::string shapeOf(std::string_view id) {
  constexpr size_t kLongest = 16;
  std::string shape;
  bool inRun = false;
  for (const char c : id) {
    if (shape.size() == kLongest) break;
    const char sort = isDigit(c) ? '9' : hexDigitValue(c) >= 0 ? 'x' : isLetter(c) ? 'a' : '\0';
    if (!sort || !inRun) {
      shape += sort ? sort : c;
    } else if (shape.back() != 'a' && sort != '9') {
      shape.back() = sort;
    }
    inRun = sort;
  }
  return shape;
}

void addShapes(WordSet& words, const MessageRecord& record) {
  if (const std::string* id = record.header("Message-ID")) {
    words.add(WordPlace::build, "message-id",
              shapeOf(trimmed(std::string_view(*id).substr(0, id->find('@')))));
  }
  const std::string* type = record.header("Content-Type");
  const size_t boundary = type ? findNoCase(*type, "boundary=") : std::string::npos;
  if (boundary != std::string::npos) {
    words.add(WordPlace::build, "boundary", shapeOf(std::string_view(*type).substr(boundary)));
  }
}

// Adds which fields follow each other, for those that every program writes. Other fields tell nothing: the
// servers on the way put theirs anywhere.
void addOrderOfFields(WordSet& words, const MessageRecord& record) {
  constexpr std::array<std::string_view, 8> kUsual = {
      "from", "to", "subject", "date", "message-id", "reply-to", "mime-version", "content-type"};
  std::array<std::string_view, 2> before = {};
  for (const HeaderField& field : record.headers) {
    const auto usual = std::ranges::find_if(kUsual, [&](auto name) { return equalNoCase(name, field.name); });
    if (usual == kUsual.end()) continue;
    if (!before[0].empty()) {
      words.add(WordPlace::build, std::string(before[0]).append(" ").append(before[1]), *usual);
    }
    before = {before[1], *usual};
  }
}

std::string_view nameOfKind(int kind) {
  if (kind == ZENDO_KIND_NONE || kind == ZENDO_KIND_PLAIN) return "plain";
  if (kind == ZENDO_KIND_HTML) return "html";
  if (kind == ZENDO_KIND_PDF) return "pdf";
  if (kind == ZENDO_KIND_ZIP || kind == ZENDO_KIND_GZIP) return "archive";
  return kind >= ZENDO_KIND_JPEG && kind <= ZENDO_KIND_OTHER_IMAGE ? "image" : "file";
}

void addPartsAndTags(WordSet& words, const MessageRecord& record) {
  if (record.headerGoesOn) return;
  constexpr size_t kFirstParts = 4;
  std::string kinds;
  for (size_t i = 0; i < std::min(record.parts.size(), kFirstParts); ++i) {
    kinds.append(i ? "+" : "").append(nameOfKind(record.parts[i].kind));
  }
  words.add(WordPlace::build, "parts", kinds);

  std::bitset<256> seen;
  for (const uint8_t tag : record.tags) {
    if (!seen[tag]) words.add(WordPlace::build, "tag", html_tag_name(tag));
    seen[tag] = true;
  }
}

}  // namespace

void addBuild(WordSet& words, const MessageRecord& record, bool easyFields) {
  for (const std::string& trait : record.traits)
    words.add(isOfProvider(trait) ? WordPlace::field : WordPlace::build, trait);
  addPartsAndTags(words, record);
  if (!easyFields) return;
  addShapes(words, record);
  addOrderOfFields(words, record);
}

}  // namespace Quellex
