/*
 * Builds the wizard's pages out of labels, a check box and a framed form. The welcome and account
 * pages are filled when they are made. The last one stays empty until QWizard calls its
 * initializePage, which does the rewriting through `configure` and then shows the outcome. An
 * account page keeps a reference to the account it was given and writes the user's choice into it,
 * so the account must outlive the page.
 */
#include "gui/wizard/pages.h"

#include <QCheckBox>
#include <QGroupBox>
#include <QVBoxLayout>

#include "gui/widgets/elements.h"

namespace Quellex {
namespace {

QLabel* warning(std::string_view text) {
  QLabel* result = heading(text);
  result->setWordWrap(true);
  return result;
}

QVBoxLayout* columnOn(QWidget& page) {
  auto* column = new QVBoxLayout(&page);
  column->setSpacing(page.fontMetrics().lineSpacing());
  return column;
}

void addValue(QFormLayout& form, const char* name, const std::string& value) {
  form.addRow(label(name), label(value));
}

void addGap(QFormLayout& form) {
  // Takes the line height from the form's parent, so the form must already be set on a widget.
  form.addItem(new QSpacerItem(0, form.parentWidget()->fontMetrics().lineSpacing()));
}

void addChanges(QFormLayout& form, const OEPOPAccount& account, const std::string& listenPort) {
  form.addRow(paragraph("The following fields will be changed to:"));
  addValue(form, "POP3 Server:", OEIdentity::kProxyHost);
  addValue(form, "POP3 Username:", account.ProxyLogin());
  // Compared as text, and shown only if it changes: an account already at 8110 gets no row for a
  // listening port of 8110.
  if (account.POP3_Port != listenPort) addValue(form, "POP3 Server Port:", listenPort);
}

void addProblem(QFormLayout& form, const ListedAccount& listed, const ShowHelp& showHelp) {
  form.addRow(warning(listed.problem.message));
  // Not every problem has a help page; without one the message stands alone.
  if (listed.helpPage().empty()) return;
  auto* lblMoreInfo = new QLabel("<a href='more'>For more information click here</a>");
  lblMoreInfo->setTextInteractionFlags(Qt::LinksAccessibleByMouse | Qt::LinksAccessibleByKeyboard);
  // The lambda holds copies of the function and the page name, since the link is clicked long
  // after this call has returned.
  QObject::connect(lblMoreInfo, &QLabel::linkActivated,
                   [showHelp, page = listed.helpPage()] { showHelp(page); });
  form.addRow(lblMoreInfo);
}

class FinishPage : public QWizardPage {
 public:
  explicit FinishPage(std::function<FinishTexts()> configure) : configure_(std::move(configure)) {}

  // Runs when the user arrives, so the choices on the pages before are settled by then. It must
  // run only once: another call would configure again and add a second set of labels. CWizard
  // keeps to this by not letting anybody step back from the last page.
  void initializePage() override {
    const FinishTexts texts = configure_();
    QVBoxLayout* column = columnOn(*this);
    column->addWidget(paragraph(texts.outcome));
    if (!texts.restart.empty()) column->addWidget(paragraph(texts.restart));
    for (const std::string& failure : texts.failures) column->addWidget(warning(failure));
    column->addWidget(paragraph("Click 'Finish' to end."));
  }

 private:
  const std::function<FinishTexts()> configure_;
};

}  // namespace

QWizardPage* welcomePage() {
  auto* page = new QWizardPage;
  QVBoxLayout* column = columnOn(*page);
  column->addWidget(paragraph(
      "Welcome to the Outlook Express Configuration Wizard.  Tolvane Anti-Spam will try to detect and "
      "automatically configure your Outlook Express email accounts to work with Tolvane Anti-Spam."));
  column->addWidget(
      paragraph("Note:  Tolvane Anti-Spam only supports standard POP and does not support POP "
                "accounts that require SSL or Secure Password Authentication.  "));
  column->addWidget(paragraph("Click 'Next' to continue."));
  return page;
}

QWizardPage* accountPage(ListedAccount& listed, const std::string& listenPort, const ShowHelp& showHelp) {
  const bool configurable = listed.problem.code == AccountProblem::none;
  auto* Check1 = new QCheckBox("Reconfigure this account to work with Tolvane Anti-Spam");
  // A disabled box can't be ticked, so `chosen` stays false and ConfigureAccounts passes over an
  // account with a problem.
  Check1->setEnabled(configurable);
  QObject::connect(Check1, &QCheckBox::toggled, [&listed](bool on) { listed.chosen = on; });

  // QGroupBox reads a single "&" as the mark of a shortcut key, so the title "A&B" has to be given
  // as "A&&B" to show unchanged.
  auto* Frame1 = new QGroupBox(qt(listed.title()).replace("&", "&&"));
  auto* form = new QFormLayout(Frame1);
  addValue(*form, "Email address:", listed.account.SMTP_Email_Address);
  addValue(*form, "POP3 Server:", listed.account.POP_Server);
  addValue(*form, "POP3 Username:", listed.account.User_name);
  addGap(*form);
  if (configurable) {
    addChanges(*form, listed.account, listenPort);
  } else {
    addProblem(*form, listed, showHelp);
  }

  auto* page = new QWizardPage;
  QVBoxLayout* column = columnOn(*page);
  column->addWidget(paragraph("Tolvane Anti-Spam has detected the following Outlook Express email account."));
  column->addWidget(Check1);
  // The stretch of 1 gives the frame the spare height, which keeps the text and the check box
  // together at the top.
  column->addWidget(Frame1, 1);
  return page;
}

QWizardPage* finishPage(std::function<FinishTexts()> configure) {
  return new FinishPage(std::move(configure));
}

}  // namespace Quellex
