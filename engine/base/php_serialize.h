#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/rpc_value.h"

// Values as text in the notation of PHP's serialize: the form in which the learning
// stores keep their records.
//
//   a:2:{s:1:"a";d:0.100000;s:1:"b";s:3:"x"y";}
//
// A container holds keys and values in turn: indexes from 0 make it an array, names a
// struct. QXPhpSerialize works on whole values; a store with many records spares the
// tree and uses QXPhpWriter and QXPhpReader.
namespace Quellex {

// Appends to a text, which may be taken away and emptied in between.
class QXPhpWriter {
 public:
  explicit QXPhpWriter(std::string& text) : text_(text) {}

  // `count` is the number of entries that follow; close() ends them.
  void open(std::size_t count);
  void close() { text_ += '}'; }

  // Values, and for ints and strings also keys.
  void writeBool(bool value);
  void writeInt(std::int32_t value);
  void writeDouble(double value);  // six decimals
  void writeString(std::string_view value);
  void write(const QXRpcValue& value);

 private:
  std::string& text_;
};

// Reads piece by piece. A call that can't read what it is asked for returns false and
// stays where it is, so that another kind may be tried.
class QXPhpReader {
 public:
  explicit QXPhpReader(std::string_view text, std::size_t position = 0)
      : text_(text), position_(std::min(position, text.size())) {}

  // A container's head. `count` is what the text claims: don't take memory by it.
  bool open(std::size_t& count);
  // Its end.
  bool close();

  bool readBool(bool& value);
  bool readInt(std::int32_t& value);
  bool readDouble(double& value);
  // A part of the text.
  bool readString(std::string_view& value);

  // White space may stand before a value, but not before a key or the end of a container.
  void skipSpace();

  std::size_t position() const { return position_; }
  // Whether a call failed because the text ended: with more of it, it might not.
  bool endedEarly() const { return endedEarly_; }

 private:
  template <typename Read>
  bool attempt(Read read);
  bool expect(std::string_view characters);
  bool readNumber(std::int32_t& number);

  std::string_view text_;
  std::size_t position_;
  bool endedEarly_ = false;
};

class QXPhpSerialize {
 public:
  // Dates and base64 values have no form here: they become the int 0 and the empty text.
  // So does a value without a kind inside a container; alone it gives an empty text.
  static std::string serialize(const QXRpcValue& value);

  // Reads one value at `position` and moves it behind the value. False when the text is
  // malformed or ends too soon; the value then holds what was read before.
  static bool unserializeValue(QXRpcValue& value, std::string_view text, std::size_t& position);

  // Where a reading stands whose text arrives in pieces. The root must stay where it is.
  struct Stream {
    explicit Stream(QXRpcValue& value) : root(&value) {}

    struct Container {
      QXRpcValue* value;
      std::size_t count;        // entries that its text announced
      std::size_t entries = 0;  // entries read
    };

    QXRpcValue* root;
    std::size_t cursor = 0;       // what lies before it has been read
    std::vector<Container> open;  // from the outermost to the one being filled
    std::size_t gaps = 0;         // array elements that were made without being read
    bool exactCounts = false;     // whether containers must hold what their text announced
  };

  // Reads on as far as the text reaches: call it again with the same stream once more has
  // been appended to the text. False when the text is malformed. The value is whole once
  // its isComplete() says so.
  static bool unserializeStream(std::string_view text, Stream& stream);
};

}  // namespace Quellex
