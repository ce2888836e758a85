/*
 * Builds the widget for one page of options from its Page description. createOptionPage stacks the
 * parts from top to bottom and leaves out those that the page doesn't have, and the helpers above
 * it each build one part. Parts that show changing state fill themselves once when they are built
 * and then follow a signal of the session. Their slots keep references to the session, so it must
 * outlive the widgets.
 */
#include "gui/admin/option_page.h"

#include <QGroupBox>
#include <QProgressBar>
#include <QScrollArea>

#include "engine/base/text.h"
#include "gui/admin/field_box.h"
#include "gui/admin/list_page.h"
#include "gui/admin/model/statistics.h"
#include "gui/admin/model/texts.h"
#include "gui/admin/setting_controls.h"
#include "gui/widgets/elements.h"
#include "gui/widgets/icons.h"

namespace Quellex::admin {
namespace {

QLayout* createTitle(const Page& page) {
  auto* line = new QHBoxLayout;
  QLabel* title = heading(page.title, 1.5);
  // Measured on the title, so the gap follows its enlarged font.
  line->setSpacing(lines(*title, 0.5));
  line->addWidget(picture(page.picture, 3));
  line->addWidget(title, 1);
  return line;
}

// The switch itself is in the tree, where a newcomer may not look for it.
QWidget* createSwitchNote(Session& session, const Setting& row) {
  auto* note = new QGroupBox;
  auto* lamp = new QLabel;
  QLabel* state = heading("");
  QLabel* hint = muted(paragraph(""));
  auto* layout = new QHBoxLayout(note);
  layout->addWidget(lamp);
  layout->addWidget(state);
  layout->addSpacing(lines(*note, 0.5));
  layout->addWidget(hint, 1);
  // The label pointers are copied because they are locals of this function, while the session and
  // the row are held by reference and must outlive the note.
  const auto show = [=, &session, &row] {
    const bool on = session.form.value(row).on;
    showPicture(*lamp, on ? "on" : "off", 1);
    state->setText(on ? "On" : "Off");
    hint->setText(on ? "Clear its box in the list to switch it off."
                     : "Check its box in the list to switch it on.");
  };
  show();
  // The note is the context object, so the connection ends when the note is destroyed and `show`
  // can't touch deleted labels.
  QObject::connect(&session, &Session::formChanged, note, show);
  return note;
}

QLayout* createNote(std::string_view text) {
  auto* line = new QHBoxLayout;
  // Aligned to the top so that the picture stays beside the first line when the text wraps.
  line->addWidget(picture("note", 1), 0, Qt::AlignTop);
  line->addWidget(muted(paragraph(text)), 1);
  return line;
}

QWidget* createTopics(const std::vector<Topic>& topics) {
  auto* frame = new QGroupBox;
  QFormLayout* form = formIn(frame);
  form->setVerticalSpacing(lines(*frame, 1));
  form->setFieldGrowthPolicy(QFormLayout::AllNonFixedFieldsGrow);
  for (const Topic& topic : topics) {
    auto* words = new QVBoxLayout;
    words->setSpacing(lines(*frame, 0.15));
    words->addWidget(heading(topic.heading));
    words->addWidget(paragraph(topic.text));
    form->addRow(picture(topic.picture, 2), words);
    // The row just added is the last one, hence the count less 1. Hiding the row takes its picture
    // and its words out of the layout together.
    if (topic.hidden) form->setRowVisible(form->rowCount() - 1, false);
  }
  return frame;
}

void addWelcome(Session& session, QBoxLayout& layout) {
  layout.addStretch(1);
  layout.addWidget(named("picTolvaneLogo", picture("logo", 9)), 0, Qt::AlignHCenter);
  layout.addWidget(named("lblVersion", muted(label(kVersionLine))), 0, Qt::AlignHCenter);
  layout.addStretch(1);

  constexpr std::pair<std::string_view, std::string_view> kHiddenLabels[] = {
      {"lblTitle", kTitle},
      {"lblCopyright1", kCopyrightLine},
      {"lblCopyright2", " "},
      {"lblPlatform", "Platform: Windows 2000/XP"}};
  // These labels are created and named like the visible ones but never shown. The explicit hide
  // matters: without it they would appear along with the page.
  for (const auto& [name, text] : kHiddenLabels) {
    QLabel* hidden = named(name, label(text));
    layout.addWidget(hidden);
    hidden->hide();
  }

  struct Guide {
    std::string_view name, caption, topic, text;
  };
  constexpr Guide kGuides[] = {{"cmdUserManual", "User Manual", "help_using_main.html",
                                "The user manual contains descriptions of all of Tolvane's features and how "
                                "to configure it to work with many popular mail clients."},
                               {"cmdFAQ", "FAQ", "help_pp_4a.html",
                                "The Frequently Asked Questions database contains the answers to the most "
                                "common Tolvane Anti-Spam questions."}};
  auto* frame = new QGroupBox;
  auto* grid = new QGridLayout(frame);
  const int margin = lines(*frame, 1);
  grid->setContentsMargins(margin, margin, margin, margin);
  grid->setSpacing(margin);
  grid->setColumnStretch(1, 1);
  for (int row = 0; const Guide& guide : kGuides) {
    QPushButton* open = button(guide.name, guide.caption);
    // The topic is copied into the closure, because `guide` refers to an array that is gone once
    // this function returns.
    QObject::connect(open, &QPushButton::clicked, open,
                     [&session, topic = std::string(guide.topic)] { session.help.showTopic(topic); });
    grid->addWidget(open, row, 0);
    // The row number rises only here, after the button has been placed, so that both share a row.
    grid->addWidget(paragraph(guide.text), row++, 1);
  }
  layout.addWidget(frame);
}

QPushButton* createScanNow(Session& session) {
  QPushButton* scan = button("cmdOEScanNow", "Scan Now");
  FieldBox::leaveChecksTo(*scan);
  // Sets the state for now; the connection below repeats the same test whenever the proxy changes.
  scan->setDisabled(session.proxyBusy());
  QObject::connect(scan, &QPushButton::clicked, &session, &Session::scanNow);
  QObject::connect(&session, &Session::proxyChanged, scan,
                   [scan, &session] { scan->setDisabled(session.proxyBusy()); });
  return scan;
}

// `count` points to a member of TrainingCounts, so one routine serves both bars:
// &TrainingCounts::ham picks the approve count and &TrainingCounts::spam the block count.
void addProgress(Session& session, QFormLayout& form, std::string_view caption, std::string_view name,
                 int32_t TrainingCounts::*count) {
  auto* bar = new QProgressBar;
  bar->setTextVisible(false);
  bar->setAccessibleName(qt(caption));
  QLabel* figure = named(name, label(""));
  figure->setAlignment(Qt::AlignRight | Qt::AlignVCenter);
  // Room for the widest text is kept from the start, so the bar doesn't shrink when the figure
  // grows from "9%" to "100%".
  figure->setMinimumWidth(figure->fontMetrics().horizontalAdvance("100%"));
  auto* line = new QHBoxLayout;
  line->addWidget(bar);
  line->addWidget(figure);
  form.addRow(qt(caption), line);

  const auto ShowTrainingProgress = [=, &session] {
    // The counts are fetched anew each time. The result fits the bar's default range of 0 to 100,
    // so the bar needs no range of its own, and the figure can take its number back from the bar.
    bar->setValue(trainingPercent(GetTrainingCounts().*count, session.state.ProxyConf));
    figure->setText(qt(percentText(bar->value())));
  };
  ShowTrainingProgress();
  QObject::connect(&session, &Session::lookAgain, bar, ShowTrainingProgress);
}

QWidget* createTraining(Session& session) {
  auto* frame = new QGroupBox;
  QFormLayout* form = formIn(frame);
  addProgress(session, *form, kApproveTraining, "lblPercentApproveComplete", &TrainingCounts::ham);
  addProgress(session, *form, kBlockTraining, "lblPercentBlockTrainingComplete", &TrainingCounts::spam);
  return frame;
}

void addExtra(Session& session, const Page& page, QBoxLayout& layout) {
  // There is no default case, so a compiler that checks enum switches can point out a new kind of
  // extra that isn't handled here.
  switch (page.extra) {
    case Page::Extra::none:
      return;
    case Page::Extra::welcome:
      return addWelcome(session, layout);
    case Page::Extra::scanNow:
      return layout.addWidget(createScanNow(session), 0, Qt::AlignLeft);
    case Page::Extra::training:
      return layout.addWidget(createTraining(session));
  }
}

}  // namespace

// The order of the calls is the order on the screen. The caller gets a single widget that holds
// the whole page.
QWidget* createOptionPage(Session& session, const Page& page) {
  auto* content = new QWidget;
  auto* layout = new QVBoxLayout(content);
  layout->setContentsMargins({});
  layout->setSpacing(lines(*content, 0.8));
  layout->addLayout(createTitle(page));
  layout->addWidget(rule());
  // A null result means that the node has no switch, and then there is no note about one.
  if (const Setting* row = switchOf(page.node)) layout->addWidget(createSwitchNote(session, *row));
  if (!page.text.empty()) layout->addWidget(paragraph(page.text));
  if (!page.topics.empty()) layout->addWidget(createTopics(page.topics));
  addSettingControls(session, page.node, *layout);
  addExtra(session, page, *layout);
  // The factor of 1 gives the list the spare height. The stretch at the end has factor 0, so it
  // takes that space only when nothing else on the page claims it, and keeps the parts at the top.
  if (const ListRow* list = listOf(page.node)) layout->addWidget(new ListPage(session, *list), 1);
  if (!page.note.empty()) layout->addLayout(createNote(page.note));
  layout->addStretch();

  // It scrolls only on a screen that is too small for it.
  auto* area = named("picOptions(" + intToString(page.number) + ")", new QScrollArea);
  area->setAccessibleName(qt(page.title));
  area->setFrameShape(QFrame::NoFrame);
  // The area itself stays out of the tab order, so the keyboard goes straight to the controls
  // inside.
  area->setFocusPolicy(Qt::NoFocus);
  // Lets the content follow the width of the area, so that its paragraphs wrap to fit the window.
  area->setWidgetResizable(true);
  // The area takes ownership of the content here, and deleting it deletes the whole page.
  area->setWidget(content);
  return area;
}

}  // namespace Quellex::admin
