#include "gui/boxsweep/store/message_digest.h"

#include <algorithm>
#include <span>
#include <vector>

#include "engine/base/md5.h"
#include "engine/base/text.h"

namespace Quellex {
namespace {

using Fields = std::vector<std::string_view>;

// How the fields begin that mail programs write into the header of a message that they keep, and the proxy
// into that of one that it passes on. The older release left out fewer.
constexpr std::string_view kNotes[] = {
    "From ", "X-", "Status:", "Lines:", "Content-Length:", "Xref:", "Replied:", "Forwarded:", "Extra-info-"};
constexpr std::string_view kOlderNotes[] = {"From ",   "X-Account-Key:", "X-UIDL:",     "X-Mozilla-",
                                            "Status:", "X-Status:",      "X-Keywords:", "X-UID:"};

void addLines(MD5Context& digest, std::string_view text) {
  for (const std::string_view part : splitViews(text, "\r")) md5Update(digest, part);
}

// The fields of a header, each with its folded lines.
Fields fieldsOf(std::string_view header) {
  Fields fields;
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

std::string_view valueOf(std::string_view name, const Fields& fields) {
  const auto field = std::ranges::find_if(fields, [&](auto it) { return startsWithNoCase(it, name); });
  return field == fields.end() ? "" : trimmed(field->substr(name.size()));
}

Fields without(std::span<const std::string_view> notes, Fields fields) {
  std::erase_if(fields, [&](std::string_view field) {
    return std::ranges::any_of(notes, [&](auto note) { return startsWithNoCase(field, note); });
  });
  return fields;
}

// Takes the proxy's mark off the subject. A subject that was only the mark goes, since the proxy made it.
void unmarkSubjects(Fields& fields) {
  constexpr std::string_view kName = "Subject:";
  for (std::string_view& field : fields) {
    if (!startsWithNoCase(field, kName)) continue;
    field = trimmed(field.substr(kName.size()));
    for (const std::string_view mark : {"[quellex]", " phish"})
      if (field.starts_with(mark)) field.remove_prefix(mark.size());
  }
  std::erase_if(fields, isBlank);
}

std::string digestOf(const Fields& fields, std::string_view text) {
  MD5Context digest;
  for (const std::string_view field : fields) {
    addLines(digest, trimmed(field));
    md5Update(digest, "\n");
  }
  addLines(digest, trimmed(text));
  const MD5Digest bytes = md5Final(digest);
  return hexFromBytes({reinterpret_cast<const char*>(bytes.data()), bytes.size()});
}

}  // namespace

MessageDigests messageDigests(std::string_view message) {
  const size_t headerEnd = headerLength(message);
  const Fields fields = fieldsOf(message.substr(0, headerEnd));
  const std::string_view text = message.substr(headerEnd);
  const std::string_view id = valueOf("Message-ID:", fields), date = valueOf("Date:", fields);
  if (!id.empty() && !date.empty()) {
    const std::string digest = digestOf({id, date}, text);
    return {digest, digest};
  }

  Fields own = without(kNotes, fields);
  unmarkSubjects(own);
  return {digestOf(own, text), digestOf(without(kOlderNotes, fields), text)};
}

}  // namespace Quellex
