#include "engine/base/php_serialize.h"

#include "engine/base/text.h"

namespace Quellex {
namespace {

// No store nests deeper than a few levels, and whoever walks a tree may do it by recursion.
constexpr std::size_t maxDepth = 100;

// Arrays may leave out indexes. All gaps of a text together are bounded, or a few bytes
// could ask for all memory.
constexpr std::size_t maxGaps = 65536;

using Container = QXPhpSerialize::Stream::Container;

// Reads a key of the innermost container and finds the value that it names. The first
// key tells whether the container is an array or a struct. Null when there is no key.
QXRpcValue* readKey(QXPhpReader& in, QXPhpSerialize::Stream& stream) {
  const Container& container = stream.open.back();
  const QXRpcValue::Type type = container.value->getType();
  std::int32_t index;
  if (type != QXRpcValue::Struct && in.readInt(index)) {
    if (index < 0 || static_cast<std::size_t>(index) >= container.count) return nullptr;
    const std::size_t size = container.value->size();
    if (static_cast<std::size_t>(index) > size) stream.gaps += static_cast<std::size_t>(index) - size;
    return stream.gaps <= maxGaps ? &container.value->element(static_cast<std::size_t>(index)) : nullptr;
  }
  std::string_view name;
  if (type != QXRpcValue::Array && in.readString(name)) return &container.value->member(name);
  return nullptr;
}

bool readScalar(QXPhpReader& in, QXRpcValue& value) {
  bool truth;
  std::int32_t number;
  double fraction;
  std::string_view text;
  if (in.readInt(number)) {
    value = number;
  } else if (in.readString(text)) {
    value = std::string(text);
  } else if (in.readDouble(fraction)) {
    value = fraction;
  } else if (in.readBool(truth)) {
    value = truth;
  } else {
    return false;
  }
  value.setComplete();
  return true;
}

// Reads the next entry of the innermost container, the head of a container, or an end.
bool readNext(QXPhpReader& in, QXPhpSerialize::Stream& stream) {
  QXRpcValue* value = stream.root;
  if (!stream.open.empty()) {
    Container& container = stream.open.back();
    if (in.close()) {
      if (stream.exactCounts && container.entries != container.count) return false;
      container.value->setType(QXRpcValue::Array);  // had no key to tell what it is
      container.value->setComplete();
      stream.open.pop_back();
      return true;
    }
    value = readKey(in, stream);
    if (!value) return false;
  }

  in.skipSpace();
  std::size_t count;
  const bool isContainer = in.open(count);
  if (isContainer ? stream.open.size() == maxDepth : !readScalar(in, *value)) return false;
  if (!stream.open.empty()) stream.open.back().entries++;
  if (isContainer) {
    value->invalidate();
    stream.open.push_back({value, count});
  }
  return true;
}

}  // namespace

void QXPhpWriter::open(std::size_t count) {
  text_ += "a:";
  text_ += std::to_string(count);
  text_ += ":{";
}

void QXPhpWriter::writeBool(bool value) { text_ += value ? "b:1;" : "b:0;"; }

void QXPhpWriter::writeInt(std::int32_t value) {
  text_ += "i:";
  text_ += std::to_string(value);
  text_ += ';';
}

void QXPhpWriter::writeDouble(double value) {
  text_ += "d:";
  text_ += formatDouble("%f", value);
  text_ += ';';
}

void QXPhpWriter::writeString(std::string_view value) {
  text_ += "s:";
  text_ += std::to_string(value.size());
  text_ += ":\"";
  text_ += value;
  text_ += "\";";
}

void QXPhpWriter::write(const QXRpcValue& value) {
  switch (value.getType()) {
    case QXRpcValue::Boolean:
      return writeBool(*value.peek<bool>());
    case QXRpcValue::Int:
      return writeInt(*value.peek<std::int32_t>());
    case QXRpcValue::Double:
      return writeDouble(*value.peek<double>());
    case QXRpcValue::String:
      return writeString(*value.peek<std::string>());
    case QXRpcValue::Base64:
      return writeString({});
    case QXRpcValue::Invalid:  // something must stand there, or the next key would be its value
    case QXRpcValue::DateTime:
      return writeInt(0);
    case QXRpcValue::Array: {
      open(value.size());
      std::int32_t index = 0;
      for (const QXRpcValue& element : *value.peek<QXRpcValue::Elements>()) {
        writeInt(index++);
        write(element);
      }
      return close();
    }
    case QXRpcValue::Struct:
      open(value.size());
      for (const auto& [name, member] : *value.peek<QXRpcValue::Members>()) {
        writeString(name);
        write(member);
      }
      return close();
  }
}

// Goes back to where it was when the text doesn't hold what is read.
template <typename Read>
bool QXPhpReader::attempt(Read read) {
  const std::size_t start = position_;
  if (read()) return true;
  position_ = start;
  return false;
}

bool QXPhpReader::expect(std::string_view characters) {
  std::size_t at = position_;
  for (const char character : characters) {
    if (at == text_.size()) endedEarly_ = true;
    if (at == text_.size() || text_[at++] != character) return false;
  }
  position_ = at;
  return true;
}

bool QXPhpReader::readNumber(std::int32_t& number) {
  // A store holds millions of numbers, and nearly all are a few plain digits.
  constexpr std::size_t safeDigits = 9;
  std::size_t end = position_;
  std::int32_t plain = 0;
  while (end < text_.size() && end - position_ < safeDigits && isDigit(text_[end]))
    plain = plain * 10 + (text_[end++] - '0');
  if (end > position_ && end < text_.size() && !isDigit(text_[end])) {
    number = plain;
    position_ = end;
    return true;
  }

  const std::string_view rest = text_.substr(position_);
  const ParsedLong parsed = parseLong(rest);
  const bool cut = parsed.end > 0 ? parsed.end == rest.size()
                                  : rest.find_first_not_of(" \t\n\v\f\r+-") == std::string::npos;
  if (cut) endedEarly_ = true;
  if (cut || parsed.end == 0 || parsed.overflow) return false;
  number = parsed.value;
  position_ += parsed.end;
  return true;
}

bool QXPhpReader::open(std::size_t& count) {
  return attempt([&] {
    std::int32_t number;
    // "r" is another letter for a container.
    if (!expect("a:") && !expect("r:")) return false;
    if (!readNumber(number) || number < 0 || !expect(":{")) return false;
    count = static_cast<std::size_t>(number);
    return true;
  });
}

bool QXPhpReader::close() { return expect("}"); }

bool QXPhpReader::readBool(bool& value) {
  return attempt([&] {
    if (!expect("b:")) return false;
    value = expect("1;");
    return value || expect("0;");
  });
}

bool QXPhpReader::readInt(std::int32_t& value) {
  return attempt([&] { return expect("i:") && readNumber(value) && expect(";"); });
}

bool QXPhpReader::readDouble(double& value) {
  return attempt([&] {
    if (!expect("d:")) return false;
    const std::size_t end = text_.find(';', position_);
    if (end == std::string_view::npos) {
      endedEarly_ = true;
      return false;
    }
    const std::string_view number = text_.substr(position_, end - position_);
    std::size_t used = 0;
    value = parseDouble(number, &used);
    position_ = end + 1;
    return used > 0 && used == number.size();
  });
}

bool QXPhpReader::readString(std::string_view& value) {
  return attempt([&] {
    constexpr std::size_t ending = 2;  // a quote and a semicolon; the length alone decides
    std::int32_t length;
    if (!expect("s:") || !readNumber(length) || length < 0 || !expect(":\"")) return false;
    const std::size_t size = static_cast<std::size_t>(length);
    if (text_.size() - position_ < size + ending) {
      endedEarly_ = true;
      return false;
    }
    value = text_.substr(position_, size);
    position_ += size + ending;
    return true;
  });
}

void QXPhpReader::skipSpace() {
  while (position_ < text_.size() && isSpace(text_[position_])) position_++;
}

std::string QXPhpSerialize::serialize(const QXRpcValue& value) {
  std::string text;
  if (value.getType() != QXRpcValue::Invalid) QXPhpWriter(text).write(value);
  return text;
}

bool QXPhpSerialize::unserializeValue(QXRpcValue& value, std::string_view text, std::size_t& position) {
  value.invalidate();
  Stream stream(value);
  stream.cursor = position;
  stream.exactCounts = true;
  if (!unserializeStream(text, stream) || !value.isComplete()) return false;
  position = stream.cursor;
  return true;
}

bool QXPhpSerialize::unserializeStream(std::string_view text, Stream& stream) {
  while (!stream.root->isComplete()) {
    QXPhpReader in(text, stream.cursor);
    if (!readNext(in, stream)) return in.endedEarly();
    stream.cursor = in.position();
  }
  return true;
}

}  // namespace Quellex
