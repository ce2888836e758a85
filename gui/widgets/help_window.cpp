/*
 * Shows a folder of HTML pages, read once into pages_ when the window is made. A row of the
 * contents list and an index into pages_ are the same number, so the list must not be sorted, and
 * a search hides rows instead of removing them. Choosing a row loads its page in the browser; when
 * the browser changes page by a link or a topic, the row follows without loading again.
 */
#include "gui/widgets/help_window.h"

#include <QHBoxLayout>
#include <QKeyEvent>
#include <QScreen>
#include <QSignalBlocker>
#include <algorithm>

#include "gui/common/procedures.h"

namespace Quellex {
namespace {

// A file that can't be opened gives the same empty text as an empty one. Text mode turns line ends
// into "\n", at which readPages splits.
QString textOfFile(const QString& path) {
  QFile file(path);
  return file.open(QFile::ReadOnly | QFile::Text) ? QString::fromUtf8(file.readAll()) : QString();
}

}  // namespace

HelpWindow::HelpWindow(const QString& folder) : folder_(folder) {
  setWindowTitle("Tolvane Anti-Spam Help");
  readPages();
  const int line = fontMetrics().height();

  search_->setPlaceholderText("Search");
  search_->setAccessibleName("Search");
  search_->setClearButtonEnabled(true);
  contents_->setAccessibleName("Contents");
  contents_->setSpacing(line / 8);
  for (const Page& page : pages_) contents_->addItem(page.title);
  // Measured after the items are in, since the hint depends on them. With a line of 16 pixels and
  // a hint of 100, 132 is raised to the minimum of 160; the most is 352.
  const int listWidth = std::clamp(contents_->sizeHintForColumn(0) + 2 * line, 10 * line, 22 * line);
  contents_->setFixedWidth(listWidth);
  search_->setFixedWidth(listWidth);
  browser_->setAccessibleName("Help");
  // The browser would otherwise load links by itself; now each click goes through follow().
  browser_->setOpenLinks(false);
  browser_->document()->setDocumentMargin(line);

  auto* side = new QVBoxLayout;
  side->addWidget(search_);
  side->addWidget(contents_);
  auto* layout = new QHBoxLayout(this);
  layout->addLayout(side);
  layout->addWidget(browser_, 1);
  resize(QSize(listWidth + 42 * line, 40 * line).boundedTo(screen()->availableSize()));

  connect(search_, &QLineEdit::textChanged, this, &HelpWindow::search);
  // Return leaves the text as it is, so textChanged stays silent; this repeats the search and so
  // moves to the next match.
  connect(search_, &QLineEdit::returnPressed, this, [this] { search(search_->text()); });
  connect(browser_, &QTextBrowser::anchorClicked, this, &HelpWindow::follow);
  connect(contents_, &QListWidget::currentRowChanged, this, [this](int row) {
    if (row < 0) return;
    browser_->setSource(QUrl::fromLocalFile(folder_.filePath(pages_[static_cast<size_t>(row)].file)));
    browser_->find(search_->text());
  });
  connect(browser_, &QTextBrowser::sourceChanged, this, [this](const QUrl& source) {
    // Without this, the new row would make the handler above load the bare file, and the anchor in
    // the source would be lost.
    const QSignalBlocker quiet(contents_);
    contents_->setCurrentRow(rowOf(source.fileName()));
  });
}

void HelpWindow::readPages() {
  QStringList files = textOfFile(folder_.filePath("contents.txt")).split('\n', Qt::SkipEmptyParts);
  files += folder_.entryList({"*.html"}, QDir::Files, QDir::Name);
  // Keeps the first of equal names, so the order of contents.txt wins: "b.html" there, with a, b
  // and c in the folder, gives b, a, c.
  files.removeDuplicates();
  for (const QString& file : files) {
    const QString html = textOfFile(folder_.filePath(file));
    // Also drops names in contents.txt that have no file.
    if (html.isEmpty()) continue;
    QTextDocument document;
    document.setHtml(html);
    const QString title = document.metaInformation(QTextDocument::DocumentTitle);
    pages_.push_back({file, title.isEmpty() ? file : title, html, document.toPlainText()});
  }
}

int HelpWindow::rowOf(const QString& file) const {
  const auto page = std::ranges::find(pages_, file, &Page::file);
  return page == pages_.end() ? -1 : static_cast<int>(page - pages_.begin());
}

void HelpWindow::showTopic(const QString& topic) {
  if (pages_.empty()) return;
  // If there was text, this runs search() with an empty string, which each page contains, so all
  // rows show again.
  search_->clear();
  // An unknown file gives -1, which becomes row 0. "a.html#start" looks up "a.html" and passes
  // "start" on as the fragment.
  const Page& page = pages_[static_cast<size_t>(std::max(0, rowOf(topic.section('#', 0, 0))))];
  QUrl source = QUrl::fromLocalFile(folder_.filePath(page.file));
  if (topic.contains('#')) source.setFragment(topic.section('#', 1));
  browser_->setSource(source);
  browser_->setFocus();
}

void HelpWindow::follow(const QUrl& link) {
  if (link.scheme() == "http" || link.scheme() == "https") {
    ShellOpen(link.toString(QUrl::FullyEncoded).toStdString());
  } else if (link.isRelative() || link.isLocalFile()) {
    // Resolved against the current page, so "#start" stays on it and "b.html" is found beside it.
    // Links with other schemes do nothing.
    browser_->setSource(browser_->source().resolved(link));
  }
}

// Narrows the contents, and goes on to the next place where the words stand.
void HelpWindow::search(const QString& words) {
  int firstRow = -1;
  // Runs from the bottom up, so that firstRow ends as the topmost match.
  for (int row = contents_->count() - 1; row >= 0; --row) {
    const bool found = pages_[static_cast<size_t>(row)].text.contains(words, Qt::CaseInsensitive);
    contents_->setRowHidden(row, !found);
    if (found) firstRow = row;
  }
  if (firstRow < 0 || words.isEmpty()) return;
  if (contents_->currentRow() < 0 || contents_->currentItem()->isHidden()) {
    // Loading the page and finding the words in it is left to the currentRowChanged handler.
    contents_->setCurrentRow(firstRow);
  } else if (!browser_->find(words)) {
    // No match is left below the cursor, so the search starts again from the top of the same page.
    browser_->moveCursor(QTextCursor::Start);
    browser_->find(words);
  }
}

void HelpWindow::keyPressEvent(QKeyEvent* event) {
  if (event->matches(QKeySequence::Cancel)) {
    close();
  } else if (event->matches(QKeySequence::Find)) {
    focusSearch();
  } else {
    QWidget::keyPressEvent(event);
  }
}

}  // namespace Quellex
