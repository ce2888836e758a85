/*
 * Cleans what is typed or pasted into a QLineEdit by rewriting it inside a validator instead of
 * refusing it. Both validators end in Acceptable whatever came in, so a box may lose characters
 * but never turns input down. One loop serves both and gets its rule as a function pointer; the
 * sender's validator first cuts the text to one sender and then runs the same loop.
 */
#include "gui/widgets/stored_text.h"

#include <QValidator>
#include <algorithm>

#include "engine/base/sender_name.h"
#include "platform/code_page.h"

namespace Quellex {
namespace {

bool isNoControl(QChar character) { return character >= ' '; }

bool isStorable(QChar character) {
  if (!character.isPrint()) return false;
  // The conversion gives "?" for what the code page lacks, so a real question mark has to be let
  // through before that test.
  return character == '?' || platform::windows1252FromUtf8(QString(character).toStdString()) != "?";
}

class LineValidator : public QValidator {
 public:
  LineValidator(QLineEdit& box, bool (*takes)(QChar)) : QValidator(&box), takes_(takes) {}

  State validate(QString& text, int& cursor) const override {
    // Some programs copy "ü" as "u" and its dots, which alone can't be stored.
    const QString composed = text.normalized(QString::NormalizationForm_C);
    cursor = std::max<int>(0, cursor - (text.size() - composed.size()));
    text = composed;
    // Backwards, a removal doesn't shift what is still to be looked at, and each closing line end
    // is the last character in its turn: "b\r\n" loses "\n", then "\r".
    for (qsizetype i = text.size() - 1; i >= 0; --i) {
      // Pasted lines stay apart, but the last one's end is none of the text.
      if (text[i].isSpace() && (text[i].isPrint() || i + 1 < text.size())) text[i] = ' ';
      if (takes_(text[i])) continue;
      text.remove(i, 1);
      if (i < cursor) --cursor;
    }
    return Acceptable;
  }

 private:
  bool (*takes_)(QChar);
};

class SenderValidator : public LineValidator {
 public:
  explicit SenderValidator(QLineEdit& box) : LineValidator(box, isNoControl) {}

  State validate(QString& text, int& cursor) const override {
    const std::string lines = text.toStdString();
    if (const std::string_view first = firstSenderOf(lines); first.size() < lines.size()) {
      text = QString::fromUtf8(first.data(), first.size());
      cursor = std::min<int>(cursor, text.size());
    }
    return LineValidator::validate(text, cursor);
  }
};

}  // namespace

void acceptOnlyStoredText(QLineEdit& box) { box.setValidator(new LineValidator(box, isStorable)); }
void acceptSender(QLineEdit& box) { box.setValidator(new SenderValidator(box)); }

}  // namespace Quellex
