#include "gui/widgets/stored_text.h"

#include <QValidator>

#include "platform/code_page.h"

namespace Quellex {
namespace {

bool isStorable(QChar character) {
  if (character.category() == QChar::Other_Control || character.isSurrogate()) return false;
  return character == '?' || platform::windows1252FromUtf8(QString(character).toStdString()) != "?";
}

class StoredTextValidator : public QValidator {
 public:
  using QValidator::QValidator;

  State validate(QString& text, int& cursor) const override {
    for (qsizetype i = text.size() - 1; i >= 0; --i) {
      if (isStorable(text[i])) continue;
      text.remove(i, 1);
      if (i < cursor) --cursor;
    }
    return Acceptable;
  }
};

}  // namespace

void acceptOnlyStoredText(QLineEdit& box) { box.setValidator(new StoredTextValidator(&box)); }

}  // namespace Quellex
