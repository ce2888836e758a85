/*
 * Finds elements by searching for their tags as plain text, without parsing the XML. xml_select()
 * walks from match to match, while xml_value() takes the first.
 */
#include "apps/common/xml_elements.h"

#include <optional>

namespace Quellex {
namespace {

// The content of the first element from `start` on, whose tags are built from the path.
std::optional<XmlRange> findElement(std::string_view text, std::string_view path, size_t start) {
  // The longer prefix is tested first; otherwise "//D:href" would keep one slash.
  if (path.starts_with("//")) {
    path.remove_prefix(2);
  } else if (path.starts_with('.') || path.starts_with('/')) {
    path.remove_prefix(1);
  }
  // With ">" in the name, "<D:href>" matches but "<D:href a='1'>" does not.
  const std::string name = std::string(path) + ">";
  size_t begin = text.find("<" + name, start);
  if (begin == text.npos) return {};
  begin += 1 + name.size();
  const size_t end = text.find("</" + name, begin);
  if (end == text.npos) return {};
  return XmlRange(begin, end - begin);
}

}  // namespace

bool xml_select(std::string_view text, std::string_view path, std::vector<XmlRange>& ranges) {
  size_t start = 0;
  while (const auto content = findElement(text, path, start)) {
    ranges.push_back(*content);
    // Goes on at the end tag, which no start tag can match.
    start = content->first + content->second;
  }
  return !ranges.empty();
}

std::string xml_value(std::string_view text, std::string_view path, XmlRange range) {
  if (path.empty()) return {};
  // substr() throws if the range starts beyond the text.
  if (range != XmlRange(0, 0)) text = text.substr(range.first, range.second);
  const auto content = findElement(text, path, 0);
  return content ? std::string(text.substr(content->first, content->second)) : std::string();
}

}  // namespace Quellex
