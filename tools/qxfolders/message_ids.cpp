#include "tools/qxfolders/message_ids.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <span>

#include "engine/base/checksummed_text.h"
#include "engine/base/data_file.h"
#include "platform/user_folder.h"
#include "tools/qxfolders/store_writer.h"

// The file's first line has the highest id ever given, and the highest that may come from an older release.
// Each further one has an id, the digest of a text, and the folder in which that lay.
namespace Quellex {
namespace {

constexpr size_t kDigestSize = 32;

std::string idFile() { return platform::userFolder() + "/message-ids.gz"; }

platform::FileLock lockIds() {
  const std::string folder = platform::runtimeFolder();
  auto lock = folder.empty() ? platform::FileLock() : platform::FileLock::acquire(folder + "/qxfolders.lock");
  if (!lock) throw fileFailure(platform::userFolder());
  return lock;
}

// Without what a mail program adds: its own notes, as that a message was read, and its kind of line end.
std::string digestOf(std::string_view message) {
  constexpr std::string_view kNotes[] = {
      "From ", "X-Account-Key:", "X-UIDL:", "X-Mozilla-", "Status:", "X-Status:"};
  const size_t headerEnd = std::min({message.find("\n\n"), message.find("\n\r\n"), message.size()});
  std::string text;
  for (const std::string_view line : splitViews(message.substr(0, headerEnd), "\n", true)) {
    if (std::ranges::none_of(kNotes, [&](std::string_view note) { return line.starts_with(note); }))
      text += line;
  }
  text += message.substr(headerEnd);
  std::erase(text, '\r');
  return md5Hex(trimmed(text));
}

}  // namespace

MessageIds::MessageIds(const std::vector<std::string>& folders, const std::filesystem::path& store)
    : lock_(lockIds()), store_(store) {
  for (const std::string& folder : folders) folders_.insert(platform::fileNameFor(folder));
  const OlderIds older(store);
  highest_ = highestOlder_ = older.highestLearnt();
  readIds();
  takeOver(older);
}

void MessageIds::readIds() {
  std::string bytes;
  if (!platform::readFile(idFile(), bytes) && errno == ENOENT) return;
  const std::optional<std::string> text = gunzip(bytes);
  if (!text) {
    std::fprintf(stderr, "qxfolders: %s is damaged; the store tells its ids\n", idFile().c_str());
    return;
  }
  const std::vector<std::string_view> lines = splitViews(*text, "\n");
  const ParsedLong highest = parseLong(lines.front());
  highest_ = std::max<uint32_t>(highest_, highest.value);
  highestOlder_ = leadingInt(lines.front().substr(highest.end));
  for (const std::string_view line : std::span(lines).subspan(1)) {
    const size_t digest = line.find(' ') + 1, folder = digest + kDigestSize + 1;
    if (line.size() < folder) continue;
    const uint32_t id = leadingInt(line);
    places_[std::string(line.substr(digest, kDigestSize))].push_back({std::string(line.substr(folder)), id});
    given_.insert(id);
  }
}

void MessageIds::takeOver(const OlderIds& older) {
  older.eachLearnt([this](const std::string& name, uint32_t id, std::string_view text) {
    const std::string folder = platform::fileNameFor(name);
    std::vector<Place>& places = places_[digestOf(text)];
    const auto isKnown = [&](const Place& place) { return place.folder == folder && place.id == id; };
    if (id > highestOlder_ || std::ranges::any_of(places, isKnown)) return;
    places.push_back({folder, id});
    changed_ = true;
  });
}

void MessageIds::enter(const std::string& folder) {
  folder_ = platform::fileNameFor(folder);
  listPath_ = store_ / (folder + ".ids");
  newList_.clear();
  list_.clear();
  used_.clear();

  std::string text;
  if (!platform::readFile(listPath_, text) || OlderIds::areIn(text)) return;
  for (const std::string_view line : splitViews(text, "\n")) {
    const size_t blank = line.find(' ');
    const uint32_t id = leadingInt(line);
    if (blank != line.npos && !given_.contains(id)) list_.emplace(line.substr(blank + 1), id);
  }
}

uint32_t MessageIds::idOf(std::string_view message) {
  const std::string digest = digestOf(message);
  std::vector<Place>& places = places_[digest];
  Place* place = find(places);
  if (place == nullptr) {
    const auto listed = list_.extract(digest);
    const bool isFree = listed && !used_.contains(listed.mapped());
    place = &places.emplace_back(Place{"", isFree ? listed.mapped() : highest_ + 1});
    highest_ = std::max(highest_, place->id);
    if (highest_ > StoreWriter::kHighestId) throw std::runtime_error("all ids of messages are used up");
  }
  changed_ |= place->folder != folder_;
  place->folder = folder_;
  place->seen = true;
  used_.insert(place->id);
  given_.insert(place->id);
  newList_.append(std::to_string(place->id)).append(" " + digest + "\n");
  return place->id;
}

// A folder that this mail lacks may have got another name.
MessageIds::Place* MessageIds::find(std::vector<Place>& places) const {
  const auto findIn = [&](auto isRight) {
    const auto found = std::ranges::find_if(places, [&](const Place& place) {
      return !place.seen && !used_.contains(place.id) && isRight(place.folder);
    });
    return found == places.end() ? nullptr : &*found;
  };
  Place* here = findIn([&](const std::string& folder) { return folder == folder_; });
  return here ? here : findIn([&](const std::string& folder) { return !folders_.contains(folder); });
}

void MessageIds::save() {
  if (std::exchange(changed_, false)) saveIds();
  if (!platform::writeFile(listPath_, newList_, platform::kPrivateFile)) throw fileFailure(listPath_);
}

void MessageIds::saveIds() const {
  std::string text = std::to_string(highest_) + " " + std::to_string(highestOlder_) + "\n";
  for (const auto& [digest, places] : places_) {
    for (const Place& place : places) {
      text.append(std::to_string(place.id)).append(" " + digest + " " + place.folder + "\n");
    }
  }
  gzbf file;
  if (!file.openWrite(idFile(), {.ownerOnly = true, .quick = true}) || !file.write(text) || !file.close()) {
    throw fileFailure(idFile());
  }
}

void MessageIds::forgetMoved() {
  for (auto& [digest, places] : places_) {
    if (std::ranges::none_of(places, &Place::seen)) continue;
    const auto hasLeft = [&](const Place& place) { return !place.seen && folders_.contains(place.folder); };
    changed_ |= std::erase_if(places, hasLeft) > 0;
  }
  if (changed_) saveIds();
}

}  // namespace Quellex
