#include "apps/qxserve/request_reader.h"

#include <algorithm>

#include "apps/common/engine_protocol.h"
#include "engine/base/text.h"

namespace Quellex {
namespace {

constexpr std::string_view kMailTag = "<qx_msg>";
constexpr std::string_view kMailEndTag = "</qx_msg>";

constexpr size_t kUsedMail = 102'400;    // bytes of a mail that the engine reads
constexpr size_t kNewestBytes = 65'536;  // room for the elements behind a mail

// "POST /path HTTP/1.1", with whatever method. If it is enciphered, it begins with a control character.
bool isHttp(std::string_view text) {
  if (text.empty()) return false;
  const bool enciphered = static_cast<unsigned char>(text.front()) < ' ' && !isSpace(text.front());
  const std::string_view behindMethod = text.substr(std::min(text.find_first_of(" <"), text.size()));
  return enciphered || behindMethod.starts_with(" /") || behindMethod.starts_with(" *");
}

}  // namespace

bool RequestReader::add(std::string_view bytes) {
  // The end tag may have begun in what came before.
  const size_t overlap = std::min(text_.size() - joint_, kEngineEndTag.size() - 1);
  const size_t searched = text_.size() - overlap;
  text_ += bytes;
  if (text_.find(kEngineEndTag, searched) != text_.npos) return true;

  if (text_.size() <= kUsedMail + 2 * kNewestBytes) return false;
  const size_t mail = std::string_view(text_).substr(0, kUsedMail).find(kMailTag);
  const size_t head = kUsedMail + (mail == text_.npos ? 0 : mail + kMailTag.size());
  if (text_.size() <= head + 2 * kNewestBytes) return false;
  text_.erase(head, text_.size() - head - kNewestBytes);
  joint_ = head;
  return false;
}

RequestView::RequestView(std::string_view text) {
  if (isHttp(text)) return;
  before_ = text;
  const size_t start = text.find(kMailTag);
  if (start == text.npos) return;
  before_ = text.substr(0, start);
  mail_ = text.substr(start + kMailTag.size());
  const size_t lastEnd = mail_.rfind(kMailEndTag);
  if (lastEnd != mail_.npos) behind_ = mail_.substr(lastEnd + kMailEndTag.size());
  const size_t firstEnd = mail_.find(kMailEndTag);
  mail_ = firstEnd == mail_.npos ? std::string_view() : mail_.substr(0, firstEnd);
}

std::string_view RequestView::value(std::string_view element) const {
  const auto found = elementText(before_, element);
  return found ? *found : elementText(behind_, element).value_or("");
}

}  // namespace Quellex
