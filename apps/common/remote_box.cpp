#include "apps/common/remote_box.h"

#include <algorithm>

#include "apps/common/installation.h"

namespace Quellex {
namespace {

constexpr std::string_view kRequest = "show box\n";

}  // namespace

void RemoteBox::show() const {
  std::string request(kRequest);
  request.append(title).append("\n").append(text);
  request.resize(std::min(request.size(), platform::ProgramMessage::kLongestName));
  platform::postMessage(kLauncherClass, {.name = std::move(request)});
}

std::optional<RemoteBox> RemoteBox::in(const platform::ProgramMessage& message) {
  if (!message.name.starts_with(kRequest)) return std::nullopt;
  const std::string box = message.name.substr(kRequest.size());
  const size_t titleEnd = std::min(box.find('\n'), box.size());
  return RemoteBox{.title = box.substr(0, titleEnd), .text = box.substr(std::min(titleEnd + 1, box.size()))};
}

}  // namespace Quellex
