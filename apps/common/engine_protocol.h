#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "platform/clock.h"
#include "platform/socket.h"

// The texts that qxserve and its clients exchange. A connection carries one request and one
// reply, both ended by "</qx_engine>". Values are not escaped; the mail in a request is changed
// so that it can't end its own element.
namespace Quellex {

inline constexpr std::string_view kEngineEndTag = "</qx_engine>";

// An element of `qx_score3`, with any value. It says that the reply is for somebody else than the user: then
// the reply doesn't tell what his mail has taught.
inline constexpr std::string_view kForOthers = "qx_forothers";

// All that clients read of a reply.
inline constexpr size_t kMaxEngineReply = 29'999;

// Writes one request:
//
//   EngineRequest("qx_score3").addMail(mail).text()
//   EngineRequest("qx_getruleversion").add("qx_rulefileindex", "17").text()
class EngineRequest {
 public:
  explicit EngineRequest(std::string_view function);

  EngineRequest& add(std::string_view element, std::string_view value);
  // Adds the raw message as `qx_msg`. Every "</qx_" in it becomes "< /qx_", and zero bytes are left
  // out: a mail that could end its element early would go unscored.
  EngineRequest& addMail(std::string_view mail);

  std::string text() const;

 private:
  std::string text_;
};

// The text between the first "<name>" and the first "</name>" behind it; nothing when either is
// missing.
std::optional<std::string_view> elementText(std::string_view text, std::string_view name);

struct ScoreReply {
  int32_t score = 0;
  std::string summary;  // with its "\r\nExtra-info-" lines as sent
  bool phish = false;
};
// Reads the answer to `qx_score3`; nothing when it holds no score.
std::optional<ScoreReply> readScoreReply(std::string_view reply);

enum class ReplyEnd { complete, closedEarly, failed };

// Receives a reply up to its end tag. `closedEarly`: the daemon finished before, or sent more
// than it may. `failed`: lastSocketError() tells why, kSocketTimedOut when the time was over.
ReplyEnd receiveReply(platform::Socket& socket, std::string& reply,
                      platform::Timeout timeout = platform::kForever);

}  // namespace Quellex
