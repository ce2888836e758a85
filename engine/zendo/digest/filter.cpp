/*
 * Turns a filter expression into a tree of nodes and runs a message's codes through it. The text
 * is read into signs, outer brackets and a closing md5 are taken off, and a recursive descent
 * appends each node behind its operands. Subject and body nodes remember what is open, so codes
 * must come in message order, with a reset between messages that clears the flags and keeps the
 * tree. fl_next_part follows such codes on its own, as a state machine without memory beyond the
 * part.
 */
#include "engine/zendo/digest/filter.h"

#include <algorithm>
#include <span>
#include <utility>

#include "engine/base/text.h"
#include "engine/zendo/text/token.h"

namespace Quellex {

void fl_filter::reset() {
  for (Node& node : nodes_) node.inside = node.inPreamble = false;
}

// A code that opens or closes something does not pass itself.
bool fl_filter::test(Node& node, int code) {
  // True for either code, with the flag set to whether it was the opening one; any other code
  // leaves the flag alone.
  const auto switches = [code](bool& flag, int on, int off) {
    if (code == on || code == off) flag = code == on;
    return code == on || code == off;
  };
  switch (node.type) {
    case Node::subject:
      return !switches(node.inside, ZENDO_SUBJECT_START, ZENDO_SUBJECT_END) && node.inside;
    case Node::body:
      // A body that opens within the preamble sets inside as well, so inPreamble has to hold its
      // text back until ZENDO_MULTIPART_END.
      return !switches(node.inside, ZENDO_BODY_START, ZENDO_PART_END) &&
             !switches(node.inPreamble, ZENDO_MULTIPART_START, ZENDO_MULTIPART_END) && node.inside &&
             !node.inPreamble;
    case Node::invert:
      return !test(nodes_[node.first], code);
    case Node::both:
      // The second operand is asked only when the first does not settle the answer, and may so
      // miss a code that switches it. In filter_subject && filter_subject the start code makes the
      // first say no, the second stays shut, and no subject word passes.
      return test(nodes_[node.first], code) && test(nodes_[node.second], code);
    case Node::either:
      return test(nodes_[node.first], code) || test(nodes_[node.second], code);
  }
  return false;
}

class FilterParser {
 public:
  struct Error {
    const char* step;
    const char* what;
  };

  fl_filter parse(std::string_view expression) {
    // rest_ looks into this vector, which therefore has to last until the parsing is done.
    const std::vector<Sign> signs = read(expression);
    rest_ = withoutMd5(signs);
    if (rest_.empty()) return {};
    parseEither();
    if (!rest_.empty() && rest_[0] == invert) throw Error{"fl_fold_all_not", "error syntax (no operand)"};
    if (!rest_.empty()) throw Error{"fl_fold_list", "logical error"};
    return std::move(filter_);
  }

 private:
  enum Sign { open, close, both, either, invert, pipe, md5, subject, body };
  using Signs = std::span<const Sign>;
  using Node = fl_filter::Node;

  static std::vector<Sign> read(std::string_view text) {
    // The first match wins, so "||" has to stand before "|".
    static constexpr std::pair<std::string_view, Sign> kSigns[] = {
        {"(", open},          {")", close},  {"&&", both},
        {"||", either},       {"~", invert}, {";", either},
        {"|", pipe},          {"md5", md5},  {"filter_subject", subject},
        {"filter_body", body}};
    constexpr size_t kMostSigns = 1000;  // they bound the depth of parsing and of testing
    if (text.empty()) throw Error{"fl_construct_filter_from_in_string", "empty string"};
    std::vector<Sign> signs;
    for (text = trimmed(text); !text.empty(); text = trimmed(text)) {
      const auto* sign =
          std::ranges::find_if(kSigns, [text](const auto& row) { return text.starts_with(row.first); });
      if (sign == std::end(kSigns) || signs.size() == kMostSigns)
        throw Error{"fl_parse_metric_tokens", "lexical error"};
      signs.push_back(sign->second);
      text.remove_prefix(sign->first.size());
    }
    return signs;
  }

  // Whether the first sign is a bracket that the last one closes.
  static bool isEnclosed(Signs signs) {
    int depth = 0;
    for (size_t i = 0; i < signs.size(); ++i) {
      depth += (signs[i] == open) - (signs[i] == close);
      // In (a);(b) the depth is back at 0 on the third sign, which is not the last, so the outer
      // brackets are no pair.
      if (depth <= 0) return i > 0 && i + 1 == signs.size();
    }
    return false;
  }

  // From ((filter_subject;filter_body)|md5) the outer pair goes first, then the pipe and md5,
  // which leaves (filter_subject;filter_body). A lone md5 leaves nothing, and parse returns a
  // filter without nodes.
  static Signs withoutMd5(Signs signs) {
    constexpr Error kSyntax = {"fl_remove_md5_tail", "error syntax"};
    if (signs.empty()) throw kSyntax;
    while (signs.size() > 2 && isEnclosed(signs)) signs = signs.subspan(1, signs.size() - 2);
    if (signs.back() != md5) return signs;
    if (signs.size() == 1) return {};
    if (signs.size() == 2 || signs[signs.size() - 2] != pipe) throw kSyntax;
    return signs.first(signs.size() - 2);
  }

  bool take(Sign sign) {
    if (rest_.empty() || rest_[0] != sign) return false;
    rest_ = rest_.subspan(1);
    return true;
  }

  // These return the number of the node that they made.
  size_t add(Node::Type type, size_t first = 0, size_t second = 0) {
    // Operands are kept as indices because the vector may move its nodes when it grows.
    filter_.nodes_.push_back({type, first, second});
    return filter_.nodes_.size() - 1;
  }

  size_t parseEither() {
    // Each round makes the node so far the left operand, so a;b;c becomes (a;b);c. The right side
    // is parsed before add runs, which puts operands ahead of their node.
    size_t node = parseBoth();
    while (take(either)) node = add(Node::either, node, parseBoth());
    return node;
  }

  size_t parseBoth() {
    size_t node = parseOperand();
    while (take(both) || take(pipe)) node = add(Node::both, node, parseOperand());
    return node;
  }

  size_t parseOperand() {
    if (take(subject)) return add(Node::subject);
    if (take(body)) return add(Node::body);
    if (take(md5)) throw Error{"fl_create_filter", "error syntax (md5)"};
    if (take(invert)) {
      if (rest_.empty()) throw Error{"fl_fold_all_not", "error syntax (no operand)"};
      return add(Node::invert, parseOperand());
    }
    if (!take(open)) throw Error{"fl_fold_all_bi_log_func", "error syntax"};
    if (take(close)) throw Error{"fl_fold_list", "error syntax (empty fold)"};
    const size_t node = parseEither();
    if (!take(close)) throw Error{"fl_fold_list", "error syntax"};
    return node;
  }

  Signs rest_;
  fl_filter filter_;
};

bool fl_construct_filter_from_in_string(std::string_view expression, fl_filter& filter, std::string& error) {
  try {
    // Assigned only after a full parse, so a bad expression leaves the filter as it was.
    filter = FilterParser().parse(expression);
    return true;
  } catch (const FilterParser::Error& failure) {
    error = formatString("Error in %s: %s\n", failure.step, failure.what);
    return false;
  }
}

fl_part fl_next_part(fl_part part, int code) {
  // Codes that do not fit the present part change nothing. A body start in the preamble leaves
  // FL_PREAMBLE standing until ZENDO_MULTIPART_END gives FL_NO_PART, from where the next body
  // start leads to FL_BODY.
  const bool beforeText = part == FL_HEADER || part == FL_NO_PART;
  switch (code) {
    case ZENDO_ATTACHED_MESSAGE_START:
      return part == FL_NO_PART ? FL_HEADER : part;
    case ZENDO_SUBJECT_START:
      return part == FL_HEADER ? FL_SUBJECT : part;
    case ZENDO_SUBJECT_END:
      return part == FL_SUBJECT ? FL_HEADER : part;
    case ZENDO_MULTIPART_START:
      return beforeText ? FL_PREAMBLE : part;
    case ZENDO_MULTIPART_END:
      return part == FL_PREAMBLE ? FL_NO_PART : part;
    case ZENDO_BODY_START:
      return beforeText ? FL_BODY : part;
    case ZENDO_PART_END:
      return part == FL_BODY ? FL_NO_PART : part;
  }
  return part;
}

}  // namespace Quellex
