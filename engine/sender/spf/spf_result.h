#pragma once

namespace Quellex {

// What an SPF record says about a client.
enum class SpfResult : int {
  pass = 0,
  none = 1,  // there is no record
  softfail = 2,
  fail = 3,
  permerror = 4,  // a broken record, or one that asks too much
  neutral = 5,
  otherDefault = 6,  // a "default" term with a value of no meaning
  unknownTerm = 7,
  temperror = 8,  // a question got no answer, or an included domain has no record
};

}  // namespace Quellex
