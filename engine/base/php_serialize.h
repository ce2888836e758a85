#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/rpc_value.h"

namespace Quellex {

// Values as text in the notation of PHP's serialize: the form in which the learning
// stores keep their records.
//
//   a:2:{s:1:"a";d:0.100000;s:1:"b";s:3:"x"y";}
//
// Arrays and structs look alike but for their keys. Dates and base64 values have no
// form here: they are written as the int 0 and the empty text.
class QXPhpSerialize {
 public:
  static std::string serialize(const QXRpcValue& value);

  // Reads one value at `position` and moves it behind the value. False when the text is
  // malformed or ends too soon; the value then holds what was read before.
  static bool unserializeValue(QXRpcValue& value, std::string_view text, std::size_t& position);

  // Where a reading stands whose text arrives in pieces. The root must stay where it is.
  struct Stream {
    explicit Stream(QXRpcValue& root) : open{{&root}} {}

    struct Container {
      QXRpcValue* value;
      std::size_t count = 0;  // elements or members that its text announced
    };

    std::size_t cursor = 0;       // what lies before it has been read
    std::vector<Container> open;  // from the root to the container being filled
    std::size_t elements = 0;     // array elements made so far
  };

  // Reads on as far as the text reaches: call it again with the same stream once more has
  // been appended to the text. False when the text is malformed. The value is whole once
  // its isComplete() says so.
  static bool unserializeStream(std::string_view text, Stream& stream);
};

}  // namespace Quellex
