// The clauses of a Received field.
#pragma once

#include <array>
#include <string>
#include <string_view>

namespace Quellex {

struct ReceivedField {
  enum Kind {
    NOTHING,
    OTHER,  // no valid host name: localhost, unknown, a word
    HOST,
    IPV4,
    IPV6,
  };
  struct Item {
    Kind kind = NOTHING;
    std::string text;  // addresses in their canonical form, host names in lower case
    bool isName() const { return kind == OTHER || kind == HOST; }
    bool isAddress() const { return kind == IPV4 || kind == IPV6; }
  };

  // The sending side: its names and its address as they come in the "from" clause.
  std::array<Item, 3> from;
  size_t from_count = 0;
  bool helo = false;  // the clause says which name is the HELO name
  Item named_helo;    // that name; never an address, for the sender may say what it likes

  const Item& heloName() const { return helo ? named_helo : from[0]; }

  Item by;
  std::string_view via, with, id, for_address;
  std::string_view date;  // from the day to the zone; empty when there is none

  // The item of the sending address, and its HELO name and reverse name; -1 when
  // there is none.
  struct Sender {
    int address = -1;
    int name1 = -1;
    int name2 = -1;
  };
  Sender sender() const;
};

// Reads an unfolded value; the views point into it.
void zendo_parse_received(std::string_view value, ReceivedField& field);

}  // namespace Quellex
