#include "tools/qxfolders/message_ids.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <span>

#include "apps/common/installation.h"
#include "engine/base/checksummed_text.h"
#include "engine/base/data_file.h"
#include "engine/base/text.h"
#include "platform/user_folder.h"
#include "tools/qxfolders/store_writer.h"

// The file's first line has the highest id ever given, and the highest that may come from an older release.
// Each further one has an id, the digest of a text, and the folder in which that lay.
namespace Quellex {
namespace {

constexpr size_t kDigestSize = 32;

std::string idFile() { return program_folder() + "conf/message-ids.gz"; }
std::string olderIdFile() { return platform::userFolder() + "/message-ids.gz"; }

// The digest by which the oldest releases knew a message. It changes when a mail program adds a note as the
// last line of the header, or removes it there, so messageDigests() took its place.
std::string olderDigestOf(std::string_view message) {
  constexpr std::string_view kNotes[] = {
      "From ", "X-Account-Key:", "X-UIDL:", "X-Mozilla-", "Status:", "X-Status:"};
  const size_t headerEnd = headerLength(message);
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

platform::FileLock waitForTurn() {
  const std::string folder = platform::runtimeFolder();
  auto lock = folder.empty() ? platform::FileLock() : platform::FileLock::acquire(folder + "/qxfolders.lock");
  if (!lock) throw fileFailure(platform::userFolder());
  return lock;
}

MessageIds::MessageIds(const std::vector<std::string>& folders, const std::filesystem::path& store)
    : store_(store) {
  for (const std::string& folder : folders) folders_.insert(platform::fileNameFor(folder));
  const OlderIds older(store);
  highest_ = highestOlder_ = older.highestLearnt();
  readIds();
  takeOver(older);
}

void MessageIds::readIds() {
  std::string bytes;
  if (!platform::readFile(idFile(), bytes)) {
    if (errno != ENOENT) throw fileFailure(idFile());
    changed_ = true;
    if (!platform::readFile(olderIdFile(), bytes)) return readLists();
  }
  const std::optional<std::string> text = gunzip(bytes);
  if (!text) {
    std::fprintf(stderr, "qxfolders: %s is damaged, so senders may be listed again\n", idFile().c_str());
    changed_ = true;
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
  }
}

// Older releases kept the ids beside the store, too, which may have come here without them.
void MessageIds::readLists() {
  for (const std::string& name : platform::listFolder(store_).value_or(std::vector<std::string>())) {
    std::string text;
    if (!name.ends_with(OlderIds::kListEnding) || !platform::readFile(store_ / name, text)) continue;
    if (OlderIds::areIn(text)) continue;
    const std::string folder =
        platform::fileNameFor(name.substr(0, name.size() - OlderIds::kListEnding.size()));
    for (const std::string_view line : splitViews(text, "\n", false, true)) {
      const uint32_t id = leadingInt(line);
      places_[std::string(line.substr(line.find(' ') + 1))].push_back({folder, id});
      highest_ = std::max(highest_, id);
    }
  }
}

void MessageIds::takeOver(const OlderIds& older) {
  older.eachLearnt([this](const std::string& name, uint32_t id, std::string_view text) {
    const std::string folder = platform::fileNameFor(name);
    std::vector<Place>& places = places_[messageDigests(text).current];
    const auto isKnown = [&](const Place& place) { return place.folder == folder && place.id == id; };
    if (id > highestOlder_ || std::ranges::any_of(places, isKnown)) return;
    places.push_back({folder, id});
    changed_ = true;
  });
}

void MessageIds::enter(const std::string& folder) {
  folder_ = platform::fileNameFor(folder);
  olderList_ = store_ / (folder + std::string(OlderIds::kListEnding));
  used_.clear();
}

std::optional<uint32_t> MessageIds::idOf(std::string_view message, const MessageDigests& digests) {
  std::vector<Place>& places = places_[digests.current];
  const auto takeOver = [&](const std::string& olderDigest) {
    const auto older = places_.find(olderDigest);
    if (older == places_.end() || &older->second == &places) return;
    places.insert(places.end(), older->second.begin(), older->second.end());
    older->second.clear();
  };
  takeOver(digests.older);
  if (places.empty()) takeOver(olderDigestOf(message));
  const auto isHere = [this](const Place& place) { return place.seen && place.folder == folder_; };
  if (std::ranges::any_of(places, isHere)) return std::nullopt;

  Place* place = find(places);
  if (place == nullptr) {
    if (highest_ == StoreWriter::kHighestId) throw FolderFailure("all ids of messages are used up");
    place = &places.emplace_back(Place{"", ++highest_});
  }
  changed_ |= place->folder != folder_;
  place->folder = folder_;
  place->seen = true;
  used_.insert(place->id);
  return place->id;
}

// The place where the message was in an earlier run: this folder, else one that is gone, for that may only
// have got another name.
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
  std::error_code ignored;
  std::filesystem::remove(olderList_, ignored);  // it told of the file that is about to be replaced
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
