/*
 * Writes requests as flat tagged text and picks replies apart by plain text search. An
 * EngineRequest starts with its function element and grows in the order of the calls; text() puts
 * the end tag on a copy. On the way back receiveReply() gathers bytes from the socket, and
 * readScoreReply() takes its fields out of them through elementText().
 */
#include "apps/common/engine_protocol.h"

#include <algorithm>
#include <array>

#include "apps/common/text_edits.h"
#include "engine/base/text.h"

namespace Quellex {

EngineRequest::EngineRequest(std::string_view function) : text_("<qx_engine>") {
  add("qx_function", function);
}

EngineRequest& EngineRequest::add(std::string_view element, std::string_view value) {
  text_.append("<").append(element).append(">");
  text_.append(value);
  text_.append("</").append(element).append(">");
  return *this;
}

EngineRequest& EngineRequest::addMail(std::string_view mail) {
  std::string harmless(mail);
  std::erase(harmless, '\0');  // it would end the text, and mail programs don't show it
  // One prefix covers both "</qx_msg>" and "</qx_engine>".
  replace_all(harmless, "</qx_", "< /qx_");
  return add("qx_msg", harmless);
}

std::string EngineRequest::text() const { return text_ + std::string(kEngineEndTag); }

std::optional<std::string_view> elementText(std::string_view text, std::string_view name) {
  const std::string tagEnd = std::string(name) + ">";
  size_t begin = text.find("<" + tagEnd);
  if (begin == text.npos) return {};
  // For "<score>87</score>" this is 0 + 1 + 6 = 7, where "87" starts.
  begin += 1 + tagEnd.size();
  const size_t end = text.find("</" + tagEnd, begin);
  if (end == text.npos) return {};
  return text.substr(begin, end - begin);
}

std::optional<ScoreReply> readScoreReply(std::string_view reply) {
  const auto score = elementText(reply, "score");
  if (!score) return {};
  return ScoreReply{.score = leadingInt(*score),
                    .summary = std::string(elementText(reply, "qx_summary").value_or("")),
                    .phish = leadingInt(elementText(reply, "qx_phish").value_or("")) != 0};
}

ReplyEnd receiveReply(platform::Socket& socket, std::string& reply, platform::Timeout timeout) {
  const platform::Deadline deadline(timeout);
  std::array<char, kMaxEngineReply> buffer;
  size_t fill = 0;
  while (fill < buffer.size()) {
    // Only the time left, or a daemon that sends in small pieces would get the full timeout for
    // each.
    if (timeout != platform::kForever) socket.setTimeouts(deadline.remaining(), deadline.remaining());
    const ptrdiff_t count = socket.receive(buffer.data() + fill, buffer.size() - fill);
    if (count < 0) return ReplyEnd::failed;
    if (count == 0) return ReplyEnd::closedEarly;

    // The end tag may have begun in what came before.
    const size_t searched = fill - std::min(fill, kEngineEndTag.size() - 1);
    // Must come after `searched`: with 20 bytes held, the 12 characters of the tag may start at 20
    // - 11 = 9.
    fill += static_cast<size_t>(count);
    const std::string_view received(buffer.data(), fill);
    if (received.find(kEngineEndTag, searched) == received.npos) continue;
    // Only a complete reply touches the caller's text.
    reply = received;
    return ReplyEnd::complete;
  }
  // The buffer is full without an end tag.
  return ReplyEnd::closedEarly;
}

}  // namespace Quellex
