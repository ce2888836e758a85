#include "gui/qxfetch/update_list.h"

#include "gtest/gtest.h"

namespace Quellex {
namespace {

// The log's lines and then the entries, or "failed".
std::string outcomeOf(const std::string& text) {
  std::string outcome;
  const auto list = ParseUpdateList(text, [&](std::string_view line) { outcome.append(line).append(";"); });
  if (!list) return outcome + "failed";
  for (const UpdateEntry& e : list->entries) {
    outcome += e.name + ' ' + e.version + ' ' + e.digest + ' ' + e.url + ' ' + e.destination + ';';
  }
  return outcome + list->date;
}

TEST(UpdateList, NeedsItsRootAndItsDate) {
  const std::pair<std::string, std::string> cases[] = {
      {"<?xml?>\n<DesktopUpdates v='1' date = \"May 1\"></DesktopUpdates>", "May 1"},
      {"<html>", "Error: Unable to find DesktopUpdates element.;failed"},
      {"<DesktopUpdates a=\"b\">date=\"x\"", "Error: Unable to find date attribute;failed"},
      {"<DesktopUpdates date=\"x>\"", "Error:  Unable to find date attribute;failed"},
      {"<DesktopUpdates date=\"x\"", "x"},
      {"<!-- <DesktopUpdates date=\"x\"> --><DesktopUpdates date=\"y\">", "y"},
      {"<DesktopUpdates date=\"x\"><a>1|d|u|x</a><!--><b>1|d|u|x</b>",
       "Error: A comment in the update list has no end.;failed"},
  };
  for (const auto& [text, outcome] : cases) EXPECT_EQ(outcomeOf(text), outcome) << text;
}

TEST(UpdateList, TakesOnlySoundEntries) {
  const std::pair<std::string, std::string> cases[] = {
      {"<a.dat>1.2||5D1F|https://h.example/a|conf|x</a.dat>", "a.dat 1.2 5d1f https://h.example/a conf;"},
      {"<a>|1|d|u|x</a> <a>2|d|u|y</a>", "a 1 d u x;a 1 d u x;"},
      {"<a>1||u|x</a><b>1|d|u|x</b>", "Error parsing update list.;b 1 d u x;"},
      {"<a>1|d|u|" + std::string(5000, 'x') + "</a>", "Error parsing update list.;"},
      {"<a size=\"1\">1|d|u|x</a><b>1|d|u|x</b>", "b 1 d u x;"},
      {"<!-- new --><a>1|d|u|x</a>", "a 1 d u x;"},
      {"<!-- <a>2|d|u|x</a> --><a>1|d|<!-- moved -->u|conf <!-- -- -->\n</a><!-- -->", "a 1 d u conf;"},
      {"<b/><a>1|d|u|x</a>", "a 1 d u x;"},
      {"</DesktopUpdates><a>1|d|u|x</a>", ""},
      {"</a>1|d|u|x<a><a>", ""},
      {"<../x>1|d|u|x</../x>", "Error: Not a plain file name: ../x;"},
      {"<.x>1|d|u|x</.x>", "Error: Not a plain file name: .x;"},
      {"<>1|d|u|x</>", "Error: Not a plain file name: ;"},
  };
  for (const auto& [entries, outcome] : cases) {
    EXPECT_EQ(outcomeOf("<DesktopUpdates date=\"\">" + entries + "</DesktopUpdates>"), outcome) << entries;
  }
}

TEST(UpdateList, VersionsAreFourNumbers) {
  const std::pair<const char*, const char*> newer[] = {
      {"5.3.0.2", "5.3.0.10x"}, {"abc", "0.0.0.1"}, {"5.9.9.9", "5.10"}, {"-1", " 0"}};
  for (const auto& [older, later] : newer) {
    EXPECT_TRUE(IsNewerVersion(older, later)) << later;
    EXPECT_FALSE(IsNewerVersion(later, older)) << later;
  }
  EXPECT_EQ(ParseVersion("5.3"), ParseVersion("5.3.0.0.7"));
}

}  // namespace
}  // namespace Quellex
