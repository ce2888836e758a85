/*
 * Checks the hand-written tables against each other and against the icons and help pages in the
 * source tree, since the compiler can't see a misspelt page name or a dead link. The files are
 * read from QUELLEX_SOURCE, so the tests need the sources at run time.
 */
#include "gui/admin/model/page_table.h"

#include <set>

#include "gmock/gmock.h"
#include "gui/admin/model/list_table.h"
#include "gui/admin/model/setting_table.h"
#include "platform/file.h"

namespace Quellex::admin {
namespace {

const std::string kHelp = QUELLEX_SOURCE "/gui/admin/help/";

// Splits "help_pp_3a.html#spf" into a file that must be readable and an anchor, spf, that it must
// contain. Without a hash, npos makes substr take the whole topic as the file.
void expectTopic(std::string_view topic) {
  const size_t hash = topic.find('#');
  std::string html;
  EXPECT_TRUE(platform::readFile(kHelp + std::string(topic.substr(0, hash)), html)) << topic;
  if (hash == topic.npos) return;
  EXPECT_NE(html.find("<a name=\"" + std::string(topic.substr(hash + 1)) + "\""), html.npos) << topic;
}

TEST(PageTable, TheTablesFitTogether) {
  std::set<int> numbers;
  int switches = 0;
  for (const Page& page : pageTable()) {
    numbers.insert(page.number);
    switches += switchOf(page.node) != nullptr;
    EXPECT_TRUE(
        platform::fileStatus(QUELLEX_SOURCE "/gui/admin/icons/" + std::string(page.picture) + ".svg") ||
        page.node == kRootNode)
        << page.picture;
  }
  EXPECT_EQ(numbers.size(), pageTable().size());
  // A fixed count: adding or removing a page with a switch means changing it here.
  EXPECT_EQ(switches, 12);
  for (const Setting& row : settingTable()) EXPECT_NO_THROW(pageOf(row.page));
  for (const ListRow& row : listTable())
    EXPECT_TRUE(row.file || settingOf(row.name).page == row.page) << row.name;
}

TEST(PageTable, EveryHelpTopicAndEveryLinkLeadsSomewhere) {
  for (const Page& page : pageTable()) {
    if (!page.helpTopic.empty()) expectTopic(page.helpTopic);
  }
  for (const ListRow& row : listTable()) {
    for (const ListButton& button : row.buttons) {
      if (button.action == ListButton::help) expectTopic(button.opens);
    }
  }
  const auto files = platform::listFolder(kHelp).value();
  for (const std::string& file : files) {
    constexpr std::string_view kLink = "href=\"";
    std::string html;
    platform::readFile(kHelp + file, html);
    for (size_t at = 0; (at = html.find(kLink, at)) != html.npos;) {
      // Stepping past the match gives the start of the link and also keeps the next search from
      // finding the same one again.
      at += kLink.size();
      expectTopic(html.substr(at, html.find('"', at) - at));
    }
  }
}

}  // namespace
}  // namespace Quellex::admin
