#include "gui/qxfetch/update_list.h"

#include <algorithm>

#include "engine/base/text.h"

namespace Quellex {
namespace {

constexpr size_t npos = std::string_view::npos;
constexpr size_t kLongestEntry = 4096;

std::optional<std::string> dateIn(std::string_view rootTag, const LogLine& log) {
  const size_t open = rootTag.find('"', rootTag.find("date", std::string_view("<DesktopUpdates").size()));
  const size_t close = open == npos ? npos : rootTag.find('"', open + 1);
  if (close != npos) return std::string(rootTag.substr(open + 1, close - open - 1));
  log(open == npos ? "Error: Unable to find date attribute" : "Error:  Unable to find date attribute");
  return std::nullopt;
}

// Finds elements by their name in one step, so that no list takes longer than its length.
class Elements {
 public:
  explicit Elements(std::string_view text) : text_(text) {
    size_t open = npos;
    for (size_t at = 0; at < text.size(); ++at) {
      if (text[at] == '>' && open != npos)
        tags_.try_emplace(std::string(text.substr(open + 1, at - open - 1)), open);
      if (text[at] == '<' || text[at] == '>') open = text[at] == '<' ? at : npos;
    }
  }

  // The content of the first element with this name, wherever it stands.
  std::optional<std::string_view> content(const std::string& name) const {
    const auto start = tags_.find(name);
    const auto end = tags_.find("/" + name);
    if (start == tags_.end() || end == tags_.end() || end->second < start->second) return std::nullopt;
    return text_.substr(0, end->second).substr(start->second + name.size() + 2);
  }

 private:
  std::string_view text_;
  TextMap<size_t> tags_;  // the text between "<" and ">", and where it stands first
};

std::optional<UpdateEntry> ParseUpdateEntry(const Elements& elements, const std::string& name,
                                            const LogLine& log) {
  const auto content = elements.content(name);
  if (!content || !checkFileName(name, log)) return std::nullopt;

  std::vector<std::string_view> fields;
  if (content->size() <= kLongestEntry) fields = splitViews(*content, "|");
  std::erase(fields, "");
  if (fields.size() < 4) {
    log("Error parsing update list.");
    return std::nullopt;
  }
  UpdateEntry entry{name, std::string(fields[0]), std::string(fields[1]), std::string(fields[2]),
                    std::string(fields[3])};
  toLower(entry.digest);
  return entry;
}

// The blanks around a comment go with it, as they would belong to a field. Nothing when a comment has no end:
// what stands behind it may belong to the same release as what stands before it.
std::optional<std::string> withoutComments(std::string_view text) {
  constexpr std::string_view kOpen = "<!--", kClose = "-->";
  std::string rest;
  for (size_t open; (open = text.find(kOpen)) != npos;) {
    const size_t close = text.find(kClose, open + kOpen.size());
    if (close == npos) return std::nullopt;
    rest += trimmed(text.substr(0, open));
    text.remove_prefix(close + kClose.size());
  }
  return rest += trimmed(text);
}

}  // namespace

std::optional<UpdateList> ParseUpdateList(std::string_view text, const LogLine& log) {
  const auto uncommented = withoutComments(text);
  if (!uncommented) {
    log("Error: A comment in the update list has no end.");
    return std::nullopt;
  }
  text = *uncommented;
  const size_t root = text.find("<DesktopUpdates");
  if (root == npos) {
    log("Error: Unable to find DesktopUpdates element.");
    return std::nullopt;
  }
  size_t at = text.find('>', root);
  auto date = dateIn(text.substr(0, at).substr(root), log);
  if (!date) return std::nullopt;

  const Elements elements(text);
  UpdateList list{.date = std::move(*date), .entries = {}};
  for (size_t open = 0; (open = text.find('<', at)) != npos && (at = text.find('>', open)) != npos;) {
    const std::string tag(text.substr(open + 1, at - open - 1));
    if (tag == "/DesktopUpdates") break;
    if (tag == "DesktopUpdates" || tag.starts_with('/')) continue;
    if (auto entry = ParseUpdateEntry(elements, tag, log)) list.entries.push_back(std::move(*entry));
  }
  return list;
}

bool checkFileName(std::string_view name, const LogLine& log) {
  const auto allowed = [](char c) { return isLetter(c) || isDigit(c) || c == '.' || c == '_' || c == '-'; };
  if (!name.empty() && name.front() != '.' && std::ranges::all_of(name, allowed)) return true;
  log("Error: Not a plain file name: " + std::string(name.substr(0, 100)));
  return false;
}

Version ParseVersion(std::string_view text) {
  Version version{};
  const std::vector<std::string_view> parts = splitViews(text, ".");
  for (size_t i = 0; i < std::min(parts.size(), version.size()); ++i) version[i] = leadingInt(parts[i]);
  return version;
}

}  // namespace Quellex
