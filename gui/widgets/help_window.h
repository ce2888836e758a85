#pragma once

#include <QDir>
#include <QLineEdit>
#include <QListWidget>
#include <QTextBrowser>
#include <vector>

namespace Quellex {

// The pages of one help folder: a list of contents, which a search narrows, beside the page.
class HelpWindow : public QWidget {
 public:
  struct Page {
    QString file;
    QString title;
    QString html;
    QString text;  // without the markup
  };

  explicit HelpWindow(const QString& folder);

  QString folder() const { return folder_.path(); }
  const std::vector<Page>& pages() const { return pages_; }

  // A page's file, and after "#" an anchor. A page that isn't there gives the first.
  void showTopic(const QString& topic);
  void focusContents() { contents_->setFocus(); }
  void focusSearch() { search_->setFocus(); }

 protected:
  void keyPressEvent(QKeyEvent* event) override;

 private:
  void readPages();
  int rowOf(const QString& file) const;
  void follow(const QUrl& link);
  void search(const QString& words);

  const QDir folder_;
  std::vector<Page> pages_;
  QLineEdit* const search_ = new QLineEdit;
  QListWidget* const contents_ = new QListWidget;
  QTextBrowser* const browser_ = new QTextBrowser;
};

}  // namespace Quellex
