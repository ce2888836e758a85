#include "gui/boxsweep/store/message_digest.h"

#include <algorithm>

#include "engine/base/md5.h"
#include "engine/base/text.h"

namespace Quellex {
namespace {

constexpr std::string_view kNotes[] = {"From ",   "X-Account-Key:", "X-UIDL:",     "X-Mozilla-",
                                       "Status:", "X-Status:",      "X-Keywords:", "X-UID:"};

void addLines(MD5Context& digest, std::string_view text) {
  for (const std::string_view part : splitViews(text, "\r")) md5Update(digest, part);
}

// With its folded lines.
std::vector<std::string_view> fieldsOf(std::string_view header) {
  std::vector<std::string_view> fields;
  for (const std::string_view line : splitViews(header, "\n")) {
    const bool isFolded = !fields.empty() && (line.starts_with(' ') || line.starts_with('\t'));
    if (isFolded) {
      fields.back() = {fields.back().begin(), line.end()};
    } else {
      fields.push_back(line);
    }
  }
  return fields;
}

std::string_view valueOf(std::string_view name, const std::vector<std::string_view>& fields) {
  const auto field = std::ranges::find_if(fields, [&](auto it) { return startsWithNoCase(it, name); });
  return field == fields.end() ? "" : trimmed(field->substr(name.size()));
}

}  // namespace

std::string messageDigest(std::string_view message) {
  const size_t headerEnd = std::min({message.find("\n\n"), message.find("\n\r\n"), message.size()});
  std::vector<std::string_view> fields = fieldsOf(message.substr(0, headerEnd));
  const std::string_view id = valueOf("Message-ID:", fields), date = valueOf("Date:", fields);
  if (!id.empty() && !date.empty()) fields = {id, date};

  MD5Context digest;
  for (const std::string_view field : fields) {
    if (std::ranges::any_of(kNotes, [&](auto note) { return startsWithNoCase(field, note); })) continue;
    addLines(digest, trimmed(field));
    md5Update(digest, "\n");
  }
  addLines(digest, trimmed(message.substr(headerEnd)));
  const MD5Digest bytes = md5Final(digest);
  return hexFromBytes({reinterpret_cast<const char*>(bytes.data()), bytes.size()});
}

}  // namespace Quellex
