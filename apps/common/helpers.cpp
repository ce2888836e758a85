/*
 * Gathers text helpers, the lookup of the installation folder, the reading of proxy options and a
 * search for XML elements. The XML part builds no tree: findElement() looks for literal tags,
 * xml_select() repeats it to collect offsets into the caller's text, and xml_value() copies one
 * content, if wanted from inside such a range.
 */
#include "apps/common/helpers.h"

#include <optional>

#include "engine/base/text.h"
#include "platform/settings_store.h"

namespace Quellex {
namespace {

// The content of the first element from `start` on, whose tags are built from the path.
std::optional<XmlRange> findElement(std::string_view text, std::string_view path, size_t start) {
  // The longer prefix goes first: with one slash left, "//D:href" would make the search look for
  // the end tag "</D:href>".
  if (path.starts_with("//")) {
    path.remove_prefix(2);
  } else if (path.starts_with('.') || path.starts_with('/')) {
    path.remove_prefix(1);
  }
  // The ">" keeps "D:h" from matching "<D:href>".
  const std::string name = std::string(path) + ">";
  size_t begin = text.find("<" + name, start);
  if (begin == text.npos) return {};
  begin += 1 + name.size();
  const size_t end = text.find("</" + name, begin);
  if (end == text.npos) return {};
  return XmlRange(begin, end - begin);
}

}  // namespace

std::string install_folder() {
  std::string folder = platform::SettingsKey(kProductKey).readText("ApplicationPath").value_or("");
  // An unknown folder stays empty; a slash alone would mean the root.
  if (!folder.empty() && !folder.ends_with('/')) folder += '/';
  return folder;
}

void trim_quotes(std::string& text) {
  // With nothing but quotes npos + 1 wraps to 0, and the whole text goes.
  text.erase(text.find_last_not_of('"') + 1);
  text.erase(0, text.find_first_not_of('"'));
}

std::string hex_string(int32_t value) { return formatString("%02x", static_cast<unsigned>(value)); }

void replace_all(std::string& text, std::string_view from, std::string_view to) {
  // An empty text is found at any position, so the loop would insert without end.
  if (from.empty()) return;
  for (size_t at = 0; (at = text.find(from, at)) != text.npos; at += to.size()) {
    text.replace(at, from.size(), to);
  }
}

std::string unscramble_password(std::string_view scrambled, const SiteSettings::Key11& key) {
  std::string password;
  // The key is used from its second byte on and wraps to the first after the last. Whatever
  // scrambles has to keep this order.
  size_t keyIndex = 1;
  for (size_t i = 0; i < scrambled.size(); i += 2) {
    const int32_t byte = parseLong(scrambled.substr(i, 2), 16).value;
    password += static_cast<char>(byte ^ key[keyIndex]);
    keyIndex = (keyIndex + 1) % key.size();
  }
  return password;
}

void HttpProxy::setHost(std::string_view proxyHost) {
  const size_t colon = proxyHost.find(':');
  if (colon == proxyHost.npos) return;
  server = proxyHost.substr(0, colon);
  port = proxyHost.substr(colon + 1);
}

void HttpProxy::setLogin(std::string_view proxyUserPwd, const SiteSettings::Key11& key) {
  const size_t colon = proxyUserPwd.find(':');
  if (colon == proxyUserPwd.npos) return;
  user = proxyUserPwd.substr(0, colon);
  const std::string plain = unscramble_password(proxyUserPwd.substr(colon + 1), key);
  if (!plain.empty()) password = plain;
}

bool xml_select(std::string_view text, std::string_view path, std::vector<XmlRange>& ranges) {
  size_t start = 0;
  while (const auto content = findElement(text, path, start)) {
    ranges.push_back(*content);
    // Goes on at the end tag, so an element of the same name inside this content gets no range of
    // its own.
    start = content->first + content->second;
  }
  return !ranges.empty();
}

std::string xml_value(std::string_view text, std::string_view path, XmlRange range) {
  if (path.empty()) return {};
  // An empty element can't pass for {0, 0}, since its content starts behind a tag. The range has
  // to come from this same text: substr() throws when the start lies beyond the end.
  if (range != XmlRange(0, 0)) text = text.substr(range.first, range.second);
  const auto content = findElement(text, path, 0);
  return content ? std::string(text.substr(content->first, content->second)) : std::string();
}

}  // namespace Quellex
