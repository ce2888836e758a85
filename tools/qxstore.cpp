#include <cerrno>
#include <charconv>
#include <cstdio>
#include <cstring>
#include <string>
#include <string_view>
#include <vector>

#include "platform/output.h"
#include "platform/settings_store.h"

// Reads and writes the settings that the programs share:
//   qxstore set [--number] KEY NAME VALUE
//   qxstore get KEY NAME
namespace {

using namespace Quellex::platform;

constexpr int kMissing = 1;
constexpr int kWrongUse = 2;
constexpr int kFailed = 3;

int showUsage() {
  std::fputs(
      "qxstore set [--number] KEY NAME VALUE   stores a text, or a number up to 4294967295\n"
      "qxstore get KEY NAME                    prints a value; exit code 1 when there is none\n"
      "A KEY begins with HKLM\\ or HKCU\\, with one backslash between its parts.\n",
      stderr);
  return kWrongUse;
}

int set(SettingsKey& key, const std::string& name, const std::string& value, bool asNumber) {
  uint32_t number = 0;
  const char* end = value.data() + value.size();
  const auto parsed = std::from_chars(value.data(), end, number);
  if (asNumber && (parsed.ec != std::errc() || parsed.ptr != end)) {
    std::fprintf(stderr, "qxstore: \"%s\" is no number from 0 to 4294967295\n", value.c_str());
    return kWrongUse;
  }
  if (asNumber ? key.writeNumber(name, number) : key.writeText(name, value)) return 0;
  std::fprintf(stderr, "qxstore: can't store %s: %s\n", name.c_str(), std::strerror(errno));
  return kFailed;
}

int get(const SettingsKey& key, const std::string& name) {
  const auto value = key.read(name);
  if (!value) return kMissing;
  if (const auto* text = std::get_if<std::string>(&*value)) {
    std::fwrite(text->data(), 1, text->size(), stdout);
  } else if (const auto* number = std::get_if<uint32_t>(&*value)) {
    std::printf("%u", *number);
  } else if (const auto* expandable = std::get_if<ExpandableText>(&*value)) {
    std::fputs(expandable->text.c_str(), stdout);
  } else if (const auto* texts = std::get_if<SettingTexts>(&*value)) {
    for (const std::string& line : *texts) std::printf(&line == texts->data() ? "%s" : "\n%s", line.c_str());
  } else {
    for (const uint8_t byte : std::get<SettingBytes>(*value)) std::printf("%02x", byte);
  }
  std::putchar('\n');
  return finishOutput() ? 0 : kFailed;
}

}  // namespace

int main(int count, char** arguments) {
  std::vector<std::string> words(arguments + 1, arguments + count);
  const bool asNumber = words.size() > 1 && words[0] == "set" && words[1] == "--number";
  if (asNumber) words.erase(words.begin() + 1);

  const bool sets = words.size() == 4 && words[0] == "set";
  const bool gets = words.size() == 3 && words[0] == "get";
  if (!sets && !gets) return showUsage();

  SettingsKey key(words[1]);
  if (!key.valid()) {
    std::fprintf(stderr, "qxstore: \"%s\" is no key\n", words[1].c_str());
    return showUsage();
  }
  return sets ? set(key, words[2], words[3], asNumber) : get(key, words[2]);
}
