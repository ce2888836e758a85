/*
 * Turns QXRpcValue trees into XML-RPC text and back, and handles the envelopes of calls and
 * responses. Writing recurses through appendXml(), and buildMethodCall() then replaces forbidden
 * characters in the finished message. Reading goes through ValueReader, which works on views of
 * the text, carries one position along and recurses once for each level; its scalars end in
 * readRpcScalar(). The small tag functions share a rule that the reader builds on: they move the
 * position only when they find what they look for.
 */
#include "engine/update/xml_rpc_text.h"

#include <algorithm>
#include <array>
#include <cstdio>

#include "engine/base/base_encoding.h"
#include "engine/base/text.h"
#include "engine/zendo/text/utf8.h"

namespace Quellex {
namespace {

constexpr size_t npos = std::string_view::npos;

struct Entity {
  char character;
  std::string_view name;
};
constexpr std::array<Entity, 5> kEntities = {
    {{'<', "&lt;"}, {'>', "&gt;"}, {'&', "&amp;"}, {'\'', "&apos;"}, {'"', "&quot;"}}};

struct ScalarTag {
  std::string_view tag;
  QXRpcValue::Type type;
};
// Of two tags for one type the first is written.
constexpr std::array<ScalarTag, 7> kScalarTags = {{{"<boolean>", QXRpcValue::Boolean},
                                                   {"<i4>", QXRpcValue::Int},
                                                   {"<int>", QXRpcValue::Int},
                                                   {"<double>", QXRpcValue::Double},
                                                   {"<string>", QXRpcValue::String},
                                                   {"<dateTime.iso8601>", QXRpcValue::DateTime},
                                                   {"<base64>", QXRpcValue::Base64}}};

// Turns "<i4>" into "</i4>".
std::string closingTag(std::string_view tag) { return "</" + std::string(tag.substr(1)); }

size_t behindSpace(std::string_view text, size_t position) {
  while (position < text.size() && isSpace(text[position])) ++position;
  return position;
}

// `decode(rest, out)` appends what the text at an "&" stands for and gives its length, or 0.
template <class Decode>
std::string replaceReferences(std::string_view text, Decode decode) {
  std::string out;
  out.reserve(text.size());
  // Goes over the text once and never looks at its own output, so "&amp;lt;" becomes "&lt;" and
  // not "<". An "&" that decode() doesn't know is copied and stepped over alone.
  for (size_t at; (at = text.find('&')) != npos;) {
    out += text.substr(0, at);
    const size_t length = decode(text.substr(at), out);
    if (length == 0) out += '&';
    text.remove_prefix(at + std::max<size_t>(length, 1));
  }
  return out += text;
}

// ---- Writing

std::string scalarText(const QXRpcValue& value) {
  if (const auto* flag = value.peek<bool>()) return *flag ? "1" : "0";
  if (const auto* number = value.peek<int32_t>()) return intToString(*number);
  // "%f" gives six decimals: 0.5 is written as 0.500000.
  if (const auto* number = value.peek<double>()) return formatDouble("%f", *number).substr(0, 255);
  if (const auto* text = value.peek<std::string>()) return escapeXmlText(*text);
  if (const auto* time = value.peek<QXRpcDateTime>()) {
    const auto& [year, month, day, hour, minute, second] = *time;
    return formatString("%4d%02d%02dT%02d:%02d:%02d", year, month, day, hour, minute, second).substr(0, 19);
  }
  // Only bytes are left here: appendXml() has dealt with arrays, structs and values without a
  // kind, for which this pointer would be null.
  const auto& bytes = *value.peek<QXRpcValue::Bytes>();
  return base64Encode({reinterpret_cast<const char*>(bytes.data()), bytes.size()});
}

void appendXml(std::string& out, const QXRpcValue& value) {
  if (value.getType() == QXRpcValue::Invalid) return;
  if (const auto* members = value.peek<QXRpcValue::Members>()) {
    out += "\n<value><struct>";
    for (const auto& [name, member] : *members) {
      out += "\n<member><name>" + escapeXmlText(name) + "</name>";
      appendXml(out, member);
      out += "</member>";
    }
    out += "</struct>";
  } else if (const auto* elements = value.peek<QXRpcValue::Elements>()) {
    out += "<value><array><data>";
    for (const QXRpcValue& element : *elements) appendXml(out, element);
    out += "</data></array>";
  } else {
    // The result is used unchecked, so each scalar type needs a row in kScalarTags.
    const std::string_view tag = std::ranges::find(kScalarTags, value.getType(), &ScalarTag::type)->tag;
    out.append("<value>").append(tag).append(scalarText(value)).append(closingTag(tag));
  }
  out += "</value>";
}

bool mayStandInXml(char32_t character) {
  if (character < ' ') return character == '\t' || character == '\n' || character == '\r';
  // The gap from 0xD800 to 0xDFFF is the surrogates, which are no characters of their own.
  return character < 0xD800 || (character > 0xDFFF && character != 0xFFFE && character != 0xFFFF);
}

// What mail holds need not be UTF-8, and one byte that XML forbids makes a server refuse it all.
std::string withValidCharacters(std::string_view text) {
  std::string valid;
  valid.reserve(text.size());
  for (size_t at = 0; at < text.size();) {
    const size_t start = at;
    // Moves `at` behind the character, so its distance from `start` is the length in bytes.
    const char32_t character = zendo_read_char(text, at);
    // An example is C0 BC, two bytes whose bits make 0x3C, a "<" that escapeXmlText() can't see
    // because it looks at single bytes.
    const bool isHiddenAscii = character < 0x80 && at > start + 1;  // it could be markup
    char form[4] = {'?'};
    const bool isValid = mayStandInXml(character) && !isHiddenAscii;
    // Only a valid character overwrites the "?"; otherwise that one byte is appended.
    valid.append(form, isValid ? zendo_unichar_to_utf8(character, form, sizeof form) : 1);
  }
  return valid;
}

// ---- Reading

QXRpcValue readDateTime(std::string_view content) {
  QXRpcDateTime time;
  // The copy is there because sscanf() needs a terminated string, which a view need not be. The
  // result is how many numbers were filled in.
  const int numbers = std::sscanf(std::string(content).c_str(), "%4d%2d%2dT%2d:%2d:%2d", &time.year,
                                  &time.month, &time.day, &time.hour, &time.minute, &time.second);
  return numbers == 6 ? QXRpcValue(time) : QXRpcValue();
}

// References such as "&#13;" have to be resolved before base64Decode() gets the text.
QXRpcValue bytesOf(std::string_view content) {
  // Whole rule files come this way: no copy that is not needed.
  const std::string bytes =
      content.find('&') == npos ? base64Decode(content) : base64Decode(decodeCharRefs(content));
  return QXRpcValue::Bytes(bytes.begin(), bytes.end());
}

class ValueReader {
 public:
  ValueReader(std::string_view text, size_t position) : text_(text), position_(position) {}

  size_t position() const { return position_; }

  // Without a kind after a failure; the position is then of no use.
  QXRpcValue read(int level = 1) {
    if (!next("<value>")) return {};
    QXRpcValue value = readContent(level);
    // Whatever stands before the next "</value>" is skipped unchecked, the closing tag of the
    // scalar or array included. If there is none the value still counts, but the search ran to the
    // end of the text, and that is a setback.
    if (value.getType() != QXRpcValue::Invalid && !skipToTag("</value>", text_, position_)) ++setbacks_;
    // Too many levels or a ninth setback turn even a good value into a failure, which then passes
    // up through all levels.
    return hopeless() ? QXRpcValue() : std::move(value);
  }

 private:
  // After a setback the same text is read again, and it may be all the rest. So few are forgiven.
  static constexpr int kMostSetbacks = 8;
  bool hopeless() const { return tooDeep_ || setbacks_ > kMostSetbacks; }

  bool next(std::string_view tag) { return nextTagEquals(tag, text_, position_); }

  QXRpcValue readContent(int level) {
    const size_t start = position_;
    const std::string_view tag = readNextTag(text_, position_);
    if (tag.empty() || tag == "</value>") {
      // Back to the white space in front, which is part of the string: "<value>  </value>" holds
      // two spaces.
      position_ = start;
      return readScalar(QXRpcValue::String);
    }
    if (tag == "<string/>") return "";
    if (const auto scalar = std::ranges::find(kScalarTags, tag, &ScalarTag::tag); scalar != kScalarTags.end())
      return readScalar(scalar->type);
    if (tag != "<array>" && tag != "<struct>") return {};
    // Remembered, because readArray() forgives an element that can't be read: without the flag,
    // arrays of 101 levels would come back cut short instead of failing.
    tooDeep_ = level > kMostRpcLevels;
    if (tooDeep_) return {};
    return tag == "<array>" ? readArray(level) : readStruct(level);
  }

  QXRpcValue readScalar(QXRpcValue::Type type) {
    // The text must go on to a "<". The position stops there, and read() skips the closing tag.
    const size_t end = text_.find('<', position_);
    if (end == npos) return {};
    const size_t start = std::exchange(position_, end);
    return readRpcScalar(type, text_.substr(start, end - start));
  }

  QXRpcValue readArray(int level) {
    if (!next("<data>")) return {};
    QXRpcValue array;
    QXRpcValue::Elements& elements = array.asArray();
    for (size_t start = position_;; start = position_) {
      QXRpcValue element = read(level + 1);
      if (element.getType() == QXRpcValue::Invalid) {
        // Goes back to before the failed element. At a plain "</data>" nothing was read, so the
        // position is unchanged and no setback is counted.
        if (std::exchange(position_, start) != start) ++setbacks_;
        break;
      }
      elements.push_back(std::move(element));
    }
    // It need not be there, as after a failed element; read() looks for "</value>" in either case.
    next("</data>");
    return hopeless() ? QXRpcValue() : std::move(array);
  }

  QXRpcValue readStruct(int level) {
    QXRpcValue record;
    QXRpcValue::Members& members = record.asStruct();
    while (next("<member>")) {
      // A copy of the position looks ahead, because readTagContent() searches all the rest: a
      // member without a name would get that of a later one, and many such members would take
      // quadratic time. A member without a name is kept under the empty one.
      size_t ahead = position_;
      const bool named = nextTagEquals("<name>", text_, ahead);
      const std::string_view name = named ? readTagContent("<name>", text_, position_) : "";
      QXRpcValue member = read(level + 1);
      if (member.getType() == QXRpcValue::Invalid) return {};
      // It is emplace() that lets the first of two equal names win; an assignment would let the
      // last.
      members.emplace(name, std::move(member));
      next("</member>");
    }
    return record;
  }

  const std::string_view text_;
  size_t position_;
  // Counted over the whole text and not for each level, so nesting can't multiply the work.
  int setbacks_ = 0;
  bool tooDeep_ = false;
};

}  // namespace

std::string escapeXmlText(std::string_view text) {
  std::string out;
  out.reserve(text.size());
  for (const char c : text) {
    const auto entity = std::ranges::find(kEntities, c, &Entity::character);
    out += entity == kEntities.end() ? std::string_view(&c, 1) : entity->name;
  }
  return out;
}

std::string unescapeXmlText(std::string_view text) {
  return replaceReferences(text, [](std::string_view rest, std::string& out) -> size_t {
    for (const auto& [character, name] : kEntities) {
      if (!rest.starts_with(name)) continue;
      out += character;
      return name.size();
    }
    return 0;
  });
}

std::string decodeCharRefs(std::string_view text) {
  return replaceReferences(text, [](std::string_view rest, std::string& out) -> size_t {
    // Six characters hold the longest reference, and the cut keeps a long run of digits from being
    // searched again and again. "&#1234;" becomes "&#1234", which has no ";" and so stays as it
    // is.
    rest = rest.substr(0, std::string_view("&#255;").size());
    const size_t end = rest.find_first_not_of("0123456789", 2);
    if (!rest.starts_with("&#") || end == 2 || end == npos || rest[end] != ';') return 0;
    // The cast keeps the low eight bits: "&#321;" gives 321 - 256 = 65, an "A".
    out += static_cast<char>(leadingInt(rest.substr(2)));
    return end + 1;
  });
}

bool nextTagEquals(std::string_view tag, std::string_view text, size_t& position) {
  const size_t start = behindSpace(text, position);
  // The first test also guards substr(), which throws for a start behind the end.
  if (start >= text.size() || !text.substr(start).starts_with(tag)) return false;
  position = start + tag.size();
  return true;
}

bool skipToTag(std::string_view tag, std::string_view text, size_t& position) {
  const size_t start = text.find(tag, position);
  if (start == npos) return false;
  position = start + tag.size();
  return true;
}

std::string_view readNextTag(std::string_view text, size_t& position) {
  const size_t start = behindSpace(text, position);
  if (start >= text.size() || text[start] != '<') return {};
  // Without a ">" the tag is all the rest: find() gives npos, the minimum is the last index, and
  // one more is the size.
  position = std::min(text.find('>', start), text.size() - 1) + 1;
  return text.substr(start, position - start);
}

std::string_view readTagContent(std::string_view tag, std::string_view text, size_t& position) {
  const std::string closing = closingTag(tag);
  // Searches with a copy, so the position stays when a tag is missing. An empty element gives an
  // empty result too, but moves the position.
  size_t start = position;
  const size_t end = skipToTag(tag, text, start) ? text.find(closing, start) : npos;
  if (end == npos) return {};
  position = end + closing.size();
  return text.substr(start, end - start);
}

std::string toXml(const QXRpcValue& value) {
  std::string text;
  appendXml(text, value);
  return text;
}

bool fromXml(QXRpcValue& value, std::string_view text, size_t& position) {
  ValueReader reader(text, position);
  value = reader.read();
  if (value.getType() == QXRpcValue::Invalid) return false;
  position = reader.position();
  return true;
}

// ValueReader and the streaming reader both end here, so they judge the content of a scalar alike.
QXRpcValue readRpcScalar(QXRpcValue::Type type, std::string_view content) {
  switch (type) {
    case QXRpcValue::Boolean:
    case QXRpcValue::Int: {
      const ParsedLong number = parseLong(content);
      if (number.end == 0) return {};
      if (type == QXRpcValue::Int) return number.value;
      // Neither "true" nor 2 is a Boolean; both give a value without a kind.
      return number.value == 0 || number.value == 1 ? QXRpcValue(number.value == 1) : QXRpcValue();
    }
    case QXRpcValue::Double: {
      size_t end = 0;
      const double number = parseDouble(content, &end);
      return end == 0 ? QXRpcValue() : QXRpcValue(number);
    }
    case QXRpcValue::String:
      return unescapeXmlText(content);
    case QXRpcValue::DateTime:
      return readDateTime(content);
    case QXRpcValue::Base64:
      return bytesOf(content);
    default:
      return {};
  }
}

std::string buildMethodCall(std::string_view method, const QXRpcValue& parameter) {
  std::string text = "<?xml version=\"1.0\"?>\r\n<methodCall><methodName>";
  text.append(method).append("</methodName>\r\n");
  // Without a kind there is no "<params>" at all, while an empty array still writes it, with
  // nothing inside.
  if (parameter.getType() != QXRpcValue::Invalid) {
    auto append = [&text](const QXRpcValue& value) { text += "<param>" + toXml(value) + "</param>"; };
    text += "<params>";
    // To send an array as one parameter, wrap it in another: [[1, 2]] makes one parameter, [1, 2]
    // makes two.
    if (const auto* elements = parameter.peek<QXRpcValue::Elements>()) {
      std::ranges::for_each(*elements, append);
    } else {
      append(parameter);
    }
    text += "</params>";
  }
  // Done once for the whole message, so the method, the names and the strings are all covered. The
  // markup is ASCII and comes through unchanged.
  return withValidCharacters(text += "</methodCall>\r\n");
}

bool parseMethodResponse(QXRpcValue& result, std::string& response) {
  size_t position = 0;
  // Skips what stands in front, such as the XML declaration. Up to here the response is only
  // looked at, so the caller can still use it after this failure.
  if (!skipToTag("<methodResponse>", response, position) || nextTagEquals("<fault>", response, position))
    return false;
  // The position stays right for the local string, which has the same content and is freed on
  // return.
  const std::string text = std::exchange(response, {});
  return nextTagEquals("<params>", text, position) && nextTagEquals("<param>", text, position) &&
         fromXml(result, text, position);
}

}  // namespace Quellex
