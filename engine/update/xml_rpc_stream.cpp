/*
 * Builds a QXRpcValue from XML-RPC markup that arrives in pieces, without recursion. Each call of
 * parseRpcValueStream() makes a StreamReader, which takes one item at a time: next() cuts off a
 * tag or text, and readValue() joins a scalar and its tags into one item. What must last between
 * calls is in two stacks of the caller: the open tags, and pointers to the values being filled,
 * the innermost last. The position moves only behind a whole item, so one that is cut off is read
 * again from its start.
 */
#include "engine/update/xml_rpc_stream.h"

#include <algorithm>
#include <optional>

#include "engine/base/text.h"
#include "engine/update/xml_rpc_text.h"

namespace Quellex {
namespace {

// A tag, or the text between two.
struct Item {
  RpcTag kind = RpcTag::other;
  bool opening = false;  // "<data/>" is both
  bool closing = false;
  std::string_view text{};

  bool isText() const { return !opening && !closing; }
  bool closes(RpcTag tag) const { return closing && !opening && kind == tag; }
};

// Relies on the order of RpcTag: boolean to base64 must stay in one run.
bool isScalar(RpcTag kind) { return kind >= RpcTag::boolean && kind <= RpcTag::base64; }
bool isContainer(RpcTag kind) { return kind == RpcTag::array || kind == RpcTag::record; }

RpcTag kindOf(std::string_view text) {
  using enum RpcTag;
  static constexpr std::pair<std::string_view, RpcTag> kNames[] = {{"value", value},
                                                                   {"member", member},
                                                                   {"name", RpcTag::name},
                                                                   {"string", string},
                                                                   {"struct", record},
                                                                   {"int", integer},
                                                                   {"i4", integer},
                                                                   {"array", array},
                                                                   {"data", data},
                                                                   {"boolean", boolean},
                                                                   {"double", real},
                                                                   {"base64", base64},
                                                                   {"dateTime.iso8601", dateTime}};
  // Only the start is compared, because the text still has its tail: for "<data/>" it is "data/".
  for (const auto& [start, kind] : kNames) {
    if (text.starts_with(start)) return kind;
  }
  return other;
}

bool mayHold(RpcTag parent, RpcTag child) {
  using enum RpcTag;
  switch (parent) {
    // Under no tag or an unknown one any tag may open, so an envelope such as "<params><param>"
    // passes and its tags are just stacked.
    case other:
      return true;
    case array:
      return child == data;
    case data:
      return child == value;
    case record:
      return child == member;
    case member:
      return child == name || child == value;
    case value:
      return child <= array || child == record;
    default:
      return false;
  }
}

class StreamReader {
 public:
  enum class Step { done, needsMore, failed };

  StreamReader(std::string_view text, size_t position, std::vector<RpcTag>& tags,
               std::vector<QXRpcValue*>& values)
      : rest_(text.substr(position)), tags_(tags), values_(values) {}

  size_t left() const { return rest_.size(); }

  // One tag or text; a scalar counts as one, with all its tags. Changes no stack before it is whole.
  Step readStreamItem() {
    const auto item = next();
    if (!item) return Step::needsMore;
    if (item->kind != RpcTag::value || !item->opening) return take(*item) ? Step::done : Step::failed;
    // The text of a name has already stacked its member, and a value here would fill that before
    // the name is closed.
    if (parent() == RpcTag::name) return Step::failed;
    return item->closing ? store("") : readValue();
  }

 private:
  std::string_view withoutSpace() const {
    return {std::find_if_not(rest_.begin(), rest_.end(), isSpace), rest_.end()};
  }

  std::optional<Item> next() {
    // White space that runs up to a tag is dropped, so text of spaces alone never comes out as an
    // item.
    const bool isTag = withoutSpace().starts_with('<');
    if (isTag) rest_ = withoutSpace();
    // A tag ends with its ">", text only where the next "<" begins: "cu" at the end of one piece
    // may go on in the next.
    const size_t end = rest_.find(isTag ? '>' : '<');
    if (rest_.size() < 3 || end == std::string_view::npos) return {};
    const std::string_view text = rest_.substr(0, end);
    rest_.remove_prefix(isTag ? end + 1 : end);
    if (!isTag) return Item{.text = text};

    const bool opening = !text.starts_with("</");
    const Item tag{kindOf(text.substr(opening ? 1 : 2)), opening, !opening || text.ends_with('/')};
    // Moves the position behind the space as well, so the caller needn't hold it.
    if (tag.closing) rest_ = withoutSpace();
    return tag;
  }

  // Behind "<value>".
  Step readValue() {
    auto item = next();
    if (!item) return Step::needsMore;
    if (item->opening && isContainer(item->kind)) {
      // The "<value>" is stacked only now that the container's tag is whole too. Scalars never
      // stack theirs.
      tags_.push_back(RpcTag::value);
      return take(*item) ? Step::done : Step::failed;
    }
    if (item->kind == RpcTag::other) return finishScalar(RpcTag::string, item->text);
    const RpcTag kind = item->kind;
    if (!item->opening || !isScalar(kind)) return Step::failed;
    if (item->closing) return finishScalar(kind, {});

    item = next();
    // In "<i4></i4>" this item is already the closing tag, and its text is empty.
    const std::string_view content = item ? item->text : "";
    if (item && item->isText()) item = next();
    if (!item) return Step::needsMore;
    return item->closes(kind) ? finishScalar(kind, content) : Step::failed;
  }

  Step finishScalar(RpcTag kind, std::string_view content) {
    const auto end = next();
    if (!end) return Step::needsMore;
    if (!end->closes(RpcTag::value)) return Step::failed;
    // Content that doesn't fit the type is stored as a value without a kind, and the reading goes
    // on.
    return store(readRpcScalar(static_cast<QXRpcValue::Type>(kind), content));
  }

  Step store(QXRpcValue scalar) {
    QXRpcValue& current = *values_.back();
    // An array stays on the stack and gets the scalar as a new element. Anything else is a place
    // for just one value, so it is filled and popped; for a lone scalar at the root that empties
    // the stack and ends the reading.
    if (current.getType() == QXRpcValue::Array) {
      current.asArray().push_back(std::move(scalar));
    } else {
      current = std::move(scalar);
      values_.pop_back();
    }
    return Step::done;
  }

  RpcTag parent() const { return tags_.empty() ? RpcTag::other : tags_.back(); }

  // The level check comes last, on the stack as the item leaves it. The 100th array inside the
  // others makes 100 values and passes, the 101st fails. A name in the 100th struct makes 101, and
  // a container opened there fails.
  bool take(const Item& item) {
    if (item.isText() && parent() == RpcTag::name) values_.push_back(&values_.back()->member(item.text));
    if (item.opening && !open(item.kind)) return false;
    if (item.closing && !close(item.kind)) return false;
    // A scalar member lies one deeper than the container that holds it.
    return values_.size() <= size_t{kMostRpcLevels} + (isContainer(item.kind) ? 0 : 1);
  }

  bool open(RpcTag kind) {
    if (!mayHold(parent(), kind)) return false;
    tags_.push_back(kind);
    if (!isContainer(kind)) return true;
    // Inside an array the container needs an element of its own. The pointer to it stays good, as
    // the array gets no other element until this one is popped. A member or the root is on the
    // stack already.
    if (values_.back()->getType() == QXRpcValue::Array) {
      values_.push_back(&values_.back()->asArray().emplace_back());
    }
    values_.back()->setType(kind == RpcTag::array ? QXRpcValue::Array : QXRpcValue::Struct);
    return true;
  }

  bool close(RpcTag kind) {
    if (tags_.empty() || tags_.back() != kind) return false;
    tags_.pop_back();
    // Only a value that holds a container is closed here; finishScalar() reads the end of the
    // others.
    if (kind == RpcTag::value) values_.pop_back();
    return true;
  }

  std::string_view rest_;
  std::vector<RpcTag>& tags_;
  std::vector<QXRpcValue*>& values_;
};

}  // namespace

bool parseRpcValueStream(std::string_view text, size_t& position, std::vector<RpcTag>& tags,
                         std::vector<QXRpcValue*>& values) {
  // The minimum is needed because substr() throws for a start behind the end.
  StreamReader reader(text, std::min(position, text.size()), tags, values);
  while (!values.empty()) {
    const auto step = reader.readStreamItem();
    // Waiting for more is no failure: the caller tells it from the end by the values still left.
    if (step != StreamReader::Step::done) return step == StreamReader::Step::needsMore;
    position = text.size() - reader.left();
  }
  return true;
}

}  // namespace Quellex
