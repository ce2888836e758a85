#pragma once

#include <array>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <set>
#include <string>
#include <string_view>

namespace Quellex {

// The ids that an older release has given. It numbered each folder of each store from 1, so the scanner's
// notes of what it has learnt don't tell of which folder they speak.
class OlderIds {
 public:
  static constexpr std::string_view kListEnding = ".ids";
  // Whether a store's list of a folder's ids comes from that release: it begins with the highest one.
  static bool areIn(std::string_view list);

  // Call it before the store's lists are written anew.
  explicit OlderIds(const std::filesystem::path& store);

  uint32_t highestLearnt() const;
  // Visits the messages of the store that were learnt, as long as its lists come from that release.
  void eachLearnt(
      const std::function<void(const std::string& folder, uint32_t id, std::string_view text)>& use) const;

 private:
  struct Pass {
    std::string folder, firstFolder;  // as it is set now, and before anybody changed it
    std::set<uint32_t> learnt;
    uint32_t highestOfFirst = 0;
  };

  std::set<uint32_t> learntOf(const std::string& folder) const;

  const std::filesystem::path store_;
  std::array<Pass, 4> passes_;
};

}  // namespace Quellex
