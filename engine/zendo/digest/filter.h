// Which tokens of a message go into its digests. An expression says it:
//
//   ((filter_subject;filter_body)|md5)
//
// "~" is NOT, "&&" and "|" are AND, "||" and ";" are OR, and they bind in this order. "|md5" may
// end it; "md5" alone lets every token through.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

#include "engine/zendo/digest/token_stat.h"

namespace Quellex {

// Follows the structural codes of one message. As it is made, every token passes.
class fl_filter {
 public:
  bool test(int code) { return nodes_.empty() || test(nodes_.back(), code); }
  void reset();

 private:
  friend class FilterParser;

  struct Node {
    enum Type { subject, body, invert, both, either } type;
    size_t first = 0, second = 0;  // its operands, among the nodes before it
    bool inside = false;           // the subject or a body
    bool inPreamble = false;
  };

  bool test(Node& node, int code);

  std::vector<Node> nodes_;  // the last is the root
};

// False, with a line that says why, when the expression is none.
bool fl_construct_filter_from_in_string(std::string_view expression, fl_filter& filter, std::string& error);

// The part of the message that the scanner is in behind this code.
fl_part fl_next_part(fl_part part, int code);

}  // namespace Quellex
