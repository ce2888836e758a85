#include "gui/admin/model/list_editor.h"

#include <algorithm>

#include "gmock/gmock.h"
#include "gui/admin/model/test_support.h"

namespace Quellex::admin {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using Tells = ListRow::Tells;

class ListEditorTest : public ModelTest {
 protected:
  std::unique_ptr<ListEditor> open(std::string_view page) {
    auto editor = ListEditor::create(*listOf(page), *state_, *form_);
    editor->refresh();
    return editor;
  }

  static bool enter(ListEditor& editor, std::string text, const std::optional<std::string>& replaced = {}) {
    return editor.enter(text, replaced);
  }

  static size_t rowOf(const ListEditor& editor, std::string_view text) {
    return static_cast<size_t>(std::ranges::find(editor.rows(), text) - editor.rows().begin());
  }

  static std::vector<std::string> checkedRows(const ListEditor& editor) {
    std::vector<std::string> rows;
    for (size_t row = 0; row < editor.rows().size(); ++row) {
      if (editor.checked(row)) rows.push_back(editor.rows()[row]);
    }
    return rows;
  }
};

TEST_F(ListEditorTest, ASenderMovesBetweenTheListsAndNobodysChangeIsLost) {
  write("conf/approved_senders", "ann@a\nann@a my sister\nbob@b\n@c\n");
  start();
  const auto blocked = open("BlockedSenders");
  write("conf/blocked_senders", "scanner@c\n");

  EXPECT_TRUE(enter(*blocked, "  Ann@A "));
  EXPECT_EQ(read("conf/blocked_senders"), "ann@a\r\nscanner@c\r\n");
  EXPECT_EQ(read("conf/approved_senders"), "bob@b\r\n@c\r\n");
  EXPECT_THAT(blocked->rows(), ElementsAre("ann@a", "scanner@c"));
  EXPECT_TRUE(enter(*blocked, "c"));
  EXPECT_TRUE(enter(*blocked, "bob@b <eve@d>")) << "Eve calls herself Bob";
  EXPECT_EQ(read("conf/approved_senders"), "bob@b\r\n");
  EXPECT_EQ(blocked->takeNews(), Tells::mailProgram);
  EXPECT_FALSE(form_->ApplyEnabled());
}

TEST_F(ListEditorTest, RefusesWhatAListCannotTake) {
  struct Case {
    std::string page, text, message;
    std::optional<std::string> replaced = {};
  };
  const Case cases[] = {
      {"ApprovedSenders", "  ", "Please enter an email address or domain"},
      {"ApprovedSenders", " ; ", "Please enter an email address or domain"},
      {"BlockedSenders", "Me@Home",
       "We are unable to add this sender to your list of blocked senders because it exists in your ignore "
       "list."},
      {"IgnoredSenders", "me@home", "me@home is already on the list.", "me@home"},
      {"IgnoredSenders", "work.example", "work.example is already on the list."},
      {"BlockedIP", "", "Please enter an I.P. range."},
      {"BlockedIP", "%1", "%1 is already on the list.", "%1"},
      {"IgnoreDomains", "", "Please enter a domain."},
      {"RBLs", "SBL-XBL.spamhaus.org", "sbl-xbl.spamhaus.org is already on the list."},
  };
  write("conf/quellexignored.txt", "me@home\n@work.example\n");
  start("blocked_ip_list=%1");
  for (const Case& c : cases) {
    user_ = {};
    const auto editor = open(c.page);
    const std::vector<std::string> before = editor->rows();
    EXPECT_FALSE(enter(*editor, c.text, c.replaced));
    EXPECT_THAT(user_.texts, ElementsAre(c.message));
    EXPECT_EQ(editor->rows(), before);
    EXPECT_EQ(editor->takeNews(), Tells::nobody);
  }
  EXPECT_FALSE(form_->ApplyEnabled());
}

TEST_F(ListEditorTest, ARowRemovesItsOwnText) {
  write("conf/approved_senders", "# a@b\n# c@d\na@b\n");
  start();
  const auto editor = open("ApprovedSenders");
  editor->remove({0});
  EXPECT_EQ(editor->textToEdit("# c@d"), "c@d");
  EXPECT_TRUE(enter(*editor, "c@d", "# c@d"));
  EXPECT_EQ(read("conf/approved_senders"), "a@b\r\nc@d\r\n");
  EXPECT_TRUE(form_->ApplyEnabled());
  EXPECT_FALSE(form_->SettingsChanged());
}

TEST_F(ListEditorTest, AMarkSwitchesOffARowButNobodyWhoIsTyped) {
  struct Case {
    std::optional<std::string> row;
    std::string text, rows;
  };
  const Case cases[] = {
      {{}, "; bob@y.example", "bob@y.example\r\n"},
      {"eve@x.example", "// bob@y.example", "bob@y.example\r\n"},
      {"ann@x.example", "# ann@x.example", "# ann@x.example\r\n"},
      {"ann@x.example", "#ann@x.example", "#ann@x.example\r\n"},
      {"*@x.example", "#*@x.example", "#*@x.example\r\n"},
      {"*.x.example shops", "// *.x.example shops", "// *.x.example shops\r\n"},
      {"; an@x.example", "; ann@x.example", "; ann@x.example\r\n"},
      {"; ann@x.example", "ann@x.example", "ann@x.example\r\n"},
  };
  start();
  const auto editor = open("BlockedSenders");
  for (const auto& [row, text, rows] : cases) {
    write("conf/blocked_senders", row.value_or(""));
    editor->refresh();
    EXPECT_TRUE(enter(*editor, text, row)) << text;
    EXPECT_EQ(read("conf/blocked_senders"), rows) << text;
  }
  write("conf/blocked_senders", "//eve@x.example");
  EXPECT_FALSE(enter(*editor, "//eve@x.example", "//eve@x.example"));
  EXPECT_TRUE(enter(*editor, "//eve@x.example")) << "that row is switched off";
}

TEST_F(ListEditorTest, OfRowsForOneSenderTheChosenOneChanges) {
  write("conf/blocked_senders",
        "shop.example one\nshop.example two\nshop.example three\nDesk <ann@x.example>\n");
  start();
  const auto editor = open("BlockedSenders");
  editor->remove({rowOf(*editor, "shop.example two")});
  EXPECT_THAT(editor->rows(), ElementsAre("desk <ann@x.example>", "shop.example one", "shop.example three"));
  EXPECT_FALSE(enter(*editor, "shop.example", "shop.example three"));
  EXPECT_TRUE(enter(*editor, "bob@x.example", "shop.example three"));
  EXPECT_TRUE(enter(*editor, "ann@x.example", "desk <ann@x.example>"));
  EXPECT_EQ(read("conf/blocked_senders"), "ann@x.example\r\nbob@x.example\r\nshop.example one\r\n");
}

TEST_F(ListEditorTest, EachListTellsItsOwnListeners) {
  start();
  for (const auto& [page, ofEntry, ofDeletion] : {std::tuple("NotSentToMe", Tells::engines, Tells::engines),
                                                  {"IgnoredSenders", Tells::mailProgram, Tells::nobody},
                                                  {"BlockedDomains", Tells::nobody, Tells::nobody}}) {
    const auto editor = open(page);
    enter(*editor, "a");
    EXPECT_EQ(editor->takeNews(), ofEntry) << page;
    editor->remove({0});
    EXPECT_EQ(editor->takeNews(), ofDeletion) << page;
    EXPECT_THAT(editor->rows(), IsEmpty());
  }
}

TEST_F(ListEditorTest, ImportsExportsAndTellsEveryFailure) {
  write("conf/blocked_senders", "a\n");
  write("more.txt", " B \n\na");
  start();
  const auto editor = open("BlockedSenders");
  editor->importFile(pathOf("more.txt"));
  editor->exportFile(pathOf("more.txt"));
  EXPECT_EQ(read("more.txt"), "a\r\na\r\nb\r\n");

  editor->importFile(pathOf("missing.txt"));
  editor->exportFile(pathOf("nowhere/out.txt"));
  EXPECT_THAT(user_.texts,
              ElementsAre(HasSubstr("missing.txt: No such file"), HasSubstr("out.txt: No such file")));
  EXPECT_THAT(editor->rows(), ElementsAre("a", "a", "b"));
}

TEST_F(ListEditorTest, AnUnreadableListIsToldAndNeverWritten) {
  platform::createFolders(pathOf("conf/blocked_senders"));
  start();
  const auto editor = open("BlockedSenders");
  EXPECT_FALSE(enter(*editor, "a"));
  EXPECT_THAT(user_.texts, ElementsAre(HasSubstr("blocked_senders"), HasSubstr("blocked_senders")));
  EXPECT_TRUE(platform::fileStatus(pathOf("conf/blocked_senders"))->folder);
}

TEST_F(ListEditorTest, AListOfTheSettingsChangesOnlyItsRowsUntilItIsSaved) {
  start("blocked_ip_list=1.1.1.1,3.3.3.3");
  const auto editor = open("BlockedIP");
  editor->remove({1});
  EXPECT_TRUE(enter(*editor, "0.0.0.0"));
  EXPECT_TRUE(enter(*editor, "3.3.3.3", "1.1.1.1"));
  EXPECT_THAT(editor->rows(), ElementsAre("0.0.0.0", "3.3.3.3"));

  form_->dropEdits();
  ASSERT_TRUE(form_->SaveFormFields());
  EXPECT_EQ(stored("blocked_ip_list"), "1.1.1.1,3.3.3.3");
}

TEST_F(ListEditorTest, ANewZoneIsCheckedAndResetGoesBackToWhatIsSaved) {
  start("available_dnsbl_list=a,b\ndnsbl_list=b");
  const auto editor = open("SURBLs");
  enter(*editor, "c");
  editor->remove({1});
  EXPECT_THAT(checkedRows(*editor), ElementsAre("c"));
  editor->reset();
  EXPECT_THAT(editor->rows(), ElementsAre("a", "b"));
  EXPECT_THAT(checkedRows(*editor), ElementsAre("b"));
  EXPECT_TRUE(form_->ApplyEnabled());
}

TEST_F(ListEditorTest, ACatalogueStoresCodesAndKeepsWhatItCannotShow) {
  start("blocked_country_list=de,XX,ru:30\nblocked_charset_list=koi8-r:20,big5");
  const auto countries = open("CountryBlocking");
  EXPECT_EQ(countries->rows().front(), "Afghanistan");
  EXPECT_THAT(checkedRows(*countries), ElementsAre("Germany", "Russian Federation"));
  countries->setChecked({rowOf(*countries, "Germany")}, false);
  countries->setChecked({rowOf(*countries, "Korea,Democratic People's Republic")}, true);
  EXPECT_TRUE(std::ranges::is_sorted(open("PreferredLanguages")->rows()));
  const auto charsets = open("BlockedCharset");
  charsets->setChecked({rowOf(*charsets, "big5")}, false);

  ASSERT_TRUE(form_->SaveFormFields());
  EXPECT_EQ(stored("blocked_country_list"), "KP,ru:30,XX");
  EXPECT_EQ(stored("blocked_charset_list"), "koi8-r:20");
}

}  // namespace
}  // namespace Quellex::admin
