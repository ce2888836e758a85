#include "engine/zendo/html/html_page.h"

#include "engine/base/limit.h"

namespace Quellex {
namespace {

constexpr size_t kMostOpenTags = usualOrSmall(500, 5);

bool useUp(int& extra) { return extra > 0 && extra-- > 0; }

}  // namespace

void HtmlPage::start() {
  open_.clear();
  mode_ = Mode::HEAD;
  section_ = Section::OUTSIDE;
  htmlSeen_ = headSeen_ = bodySeen_ = textSeen_ = false;
  extraHtmls_ = extraHeads_ = extraBodies_ = 0;
}

// Closes all above the tag; everything when it is not open.
void HtmlPage::popDownTo(int tag) {
  while (!open_.empty() && open_.back() != tag) open_.pop_back();
}

// ---- Start tags

void HtmlPage::open(const HtmlTag& tag) {
  if (html_ignored(tag.id) || !enter(tag) || open_.size() == kMostOpenTags) return;
  open_.push_back(static_cast<uint8_t>(tag.id));
}

// False for a tag that opens nothing.
bool HtmlPage::enter(const HtmlTag& tag) {
  switch (tag.id) {
    case HTML_BODY:
    case HTML_FRAMESET:
      // Frames that come behind text are not shown, the text around them is.
      if (bodySeen_ || (tag.id == HTML_FRAMESET && textSeen_)) {
        ++extraBodies_;
        return false;
      }
      startBody();
      bodySeen_ = true;
      mode_ = tag.id == HTML_BODY ? Mode::TEXT : Mode::HIDDEN;
      return true;
    case HTML_HEAD:
      if ((headSeen_ && section_ == Section::HEAD) || bodySeen_) {
        ++extraHeads_;
        return false;
      }
      if (!headSeen_) popDownTo(HTML_HTML);
      headSeen_ = true;
      section_ = Section::HEAD;
      mode_ = Mode::HEAD;
      return true;
    case HTML_HTML:
      if (section_ != Section::OUTSIDE || htmlSeen_) {
        ++extraHtmls_;
        return false;
      }
      htmlSeen_ = true;
      mode_ = Mode::HEAD;
      return true;
    default:
      if (tag.isEmpty) return false;
      mode_ = modeIn(tag.id);
      return true;
  }
}

void HtmlPage::startBody() {
  if (section_ == Section::HEAD && headSeen_) {
    popDownTo(HTML_HEAD);
    if (!open_.empty()) open_.pop_back();
    ++extraHeads_;
  }
  mode_ = Mode::TEXT;
  section_ = Section::BODY;
}

// ---- End tags

void HtmlPage::close(int tag) {
  if (html_ignored(tag) || isStray(tag)) return;
  popDownTo(tag);
  if (open_.empty())
    start();  // it was not open: start afresh
  else
    open_.pop_back();
  if (open_.empty())
    mode_ = Mode::TEXT;
  else
    returnTo(innermost());
}

// An end tag that belongs to a start tag which was only counted, or that stands in the wrong place.
bool HtmlPage::isStray(int tag) {
  switch (tag) {
    case HTML_HTML:
      return useUp(extraHtmls_) || section_ != Section::OUTSIDE;
    case HTML_HEAD:
      return useUp(extraHeads_) || section_ != Section::HEAD;
    case HTML_BODY:
      return useUp(extraBodies_) || section_ != Section::BODY;
    default:
      return false;
  }
}

void HtmlPage::returnTo(int tag) {
  mode_ = tag == HTML_HEAD ? Mode::HEAD : tag == HTML_HTML ? Mode::TEXT : modeIn(tag);
  if (tag == HTML_BODY || tag == HTML_FRAMESET) section_ = Section::BODY;
  if (tag == HTML_HEAD) section_ = Section::HEAD;
  if (tag == HTML_HTML) section_ = Section::OUTSIDE;
}

}  // namespace Quellex
