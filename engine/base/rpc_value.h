#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

namespace Quellex {

// A date as it is written: the full year, months from 1. Nothing checks the ranges.
struct QXRpcDateTime {
  std::int32_t year = 0;
  std::int32_t month = 0;
  std::int32_t day = 0;
  std::int32_t hour = 0;
  std::int32_t minute = 0;
  std::int32_t second = 0;

  bool operator==(const QXRpcDateTime&) const = default;
};

// A value whose kind is known only at run time: what the rule server's messages carry
// and what the learning stores keep. It owns all that it holds; copies are deep.
//
// A reader never has to ask first. A value that is asked for another kind than its own
// becomes one of that kind, with a content that no server sends (see the accessors); a
// value without a kind takes the one asked for, with empty content.
class QXRpcValue {
 public:
  // The numbers are part of the interface.
  enum Type { Invalid, Boolean, Int, Double, String, DateTime, Base64, Array, Struct };

  using Bytes = std::vector<std::uint8_t>;
  using Elements = std::vector<QXRpcValue>;
  using Members = std::map<std::string, QXRpcValue, std::less<>>;  // in byte order of the names

  // What a value of another kind yields for a number. Callers compare with them to tell a
  // wrong reply from a real value.
  static constexpr std::int32_t mistypedInt = -134217727;
  static constexpr double mistypedDouble = -0.123456789;

  QXRpcValue() = default;
  QXRpcValue(bool value) : content_(value) {}
  QXRpcValue(std::int32_t value) : content_(value) {}
  QXRpcValue(double value) : content_(value) {}
  QXRpcValue(const char* text) : content_(std::string(text)) {}
  QXRpcValue(std::string text) : content_(std::move(text)) {}
  QXRpcValue(const QXRpcDateTime& value) : content_(value) {}
  QXRpcValue(Bytes bytes) : content_(std::move(bytes)) {}

  QXRpcValue(const QXRpcValue&) = default;
  QXRpcValue(QXRpcValue&& other) noexcept { swap(other); }
  // By value, so that a value can be given a part of itself.
  QXRpcValue& operator=(QXRpcValue other) noexcept {
    swap(other);
    return *this;
  }

  Type getType() const { return static_cast<Type>(content_.index()); }
  // Bytes of a string or base64 value, elements, members; 0 for all else.
  std::size_t size() const;
  bool hasMember(std::string_view name) const;

  // The content when it is of that C++ type, else null. Changes nothing.
  template <typename Content>
  const Content* peek() const {
    return std::get_if<Content>(&content_);
  }

  void invalidate() { *this = QXRpcValue(); }
  // Gives a value without a kind one, with empty content. False when it has one already.
  bool setType(Type type);

  // For reading and writing. Of a value of another kind they make: false, mistypedInt,
  // mistypedDouble, and empty content for the rest.
  bool& asBool() { return as<bool>(false); }
  std::int32_t& asInt() { return as<std::int32_t>(mistypedInt); }
  double& asDouble() { return as<double>(mistypedDouble); }
  std::string& asString() { return as<std::string>({}); }
  QXRpcDateTime& asDateTime() { return as<QXRpcDateTime>({}); }
  Bytes& asBytes() { return as<Bytes>({}); }
  Elements& asArray() { return as<Elements>({}); }
  Members& asStruct() { return as<Members>({}); }

  // The member of that name, made without a kind when there is none.
  QXRpcValue& member(std::string_view name);
  // The element counted from 0; the array grows as far as needed. An index that comes from
  // outside must be checked before.
  QXRpcValue& element(std::size_t index);

  // Set by readers that get their text in pieces, once they have read the value whole.
  bool isComplete() const { return complete_; }
  void setComplete() { complete_ = true; }

 private:
  template <typename Content>
  Content& as(Content whenMistyped);

  void swap(QXRpcValue& other) noexcept {
    content_.swap(other.content_);
    std::swap(complete_, other.complete_);
  }

  // In the order of Type.
  std::variant<std::monostate, bool, std::int32_t, double, std::string, QXRpcDateTime, Bytes, Elements,
               Members>
      content_;
  bool complete_ = false;
};

template <typename Content>
Content& QXRpcValue::as(Content whenMistyped) {
  if (Content* content = std::get_if<Content>(&content_)) return *content;
  const bool mistyped = getType() != Invalid;
  complete_ = false;
  return content_.emplace<Content>(mistyped ? std::move(whenMistyped) : Content{});
}

}  // namespace Quellex
