#include "engine/zendo/html/html_page.h"

#include <algorithm>

namespace Quellex {
namespace {

constexpr size_t kMostOpenTags = 500;

// Whether a start tag ends another that was left open.
bool ends(int tag, int open) {
  switch (open) {
    case HTML_P:
      return html_breaks_text(tag) && tag != HTML_BR;
    case HTML_TD:
    case HTML_TH:
      return tag == HTML_TD || tag == HTML_TH || tag == HTML_TR;
    case HTML_DD:
    case HTML_DT:
      return tag == HTML_DD || tag == HTML_DT;
    case HTML_A:
    case HTML_BUTTON:
    case HTML_H:
    case HTML_LI:
    case HTML_OPTION:
    case HTML_TR:
      return open == tag;
    default:
      return false;
  }
}

bool useUp(int& extra) { return extra > 0 && extra-- > 0; }

}  // namespace

void HtmlPage::start(bool asBrowsers) {
  asBrowsers_ = asBrowsers;
  open_.clear();
  mode_ = Mode::HEAD;
  section_ = Section::OUTSIDE;
  htmlSeen_ = headSeen_ = bodySeen_ = textSeen_ = false;
  extraHtmls_ = extraHeads_ = extraBodies_ = 0;
}

HtmlPage::Mode HtmlPage::modeIn(int tag) const {
  return (asBrowsers_ ? html_browsers_show_text(tag) : html_shows_text(tag)) ? Mode::TEXT : Mode::HIDDEN;
}

// Closes all above the tag; everything when it is not open.
void HtmlPage::popDownTo(int tag) {
  while (!open_.empty() && open_.back().tag != tag) open_.pop_back();
}

// ---- Start tags

void HtmlPage::open(const HtmlTag& tag) {
  endImplied(tag.id);
  if (html_ignored(tag.id) || !enter(tag) || open_.size() == kMostOpenTags) return;
  open_.push_back({static_cast<uint8_t>(tag.id), hidingIn(tag)});
}

// It matters only where it ends what hides text.
void HtmlPage::endImplied(int tag) {
  while (isHiding()) {
    const auto ended =
        std::ranges::find_if(open_, [tag](const OpenTag& open) { return ends(tag, open.tag); });
    if (ended == open_.end()) return;
    open_.erase(ended, open_.end());
    mode_ = open_.empty() ? Mode::TEXT : modeIn(innermost());
  }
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
      if (tag.isEmpty && !asBrowsers_) return false;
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

uint8_t HtmlPage::hidingIn(const HtmlTag& tag) const {
  uint8_t outside = hiding();
  switch (tag.id) {
    case HTML_TABLE:
    case HTML_TBODY:
    case HTML_TFOOT:
    case HTML_THEAD:
    case HTML_TR:
      // Text directly in these is shown in front of the table, and in a size of its own.
      return outside & ~HTML_TINY;
    case HTML_BUTTON:
    case HTML_FONT:
    case HTML_TEXTAREA:
      outside &= ~HTML_TINY;  // they bring a size
      break;
    default:
      break;
  }
  if (tag.style) return html_hiding_of(*tag.style, outside);
  return tag.isHidden ? outside | HTML_NOT_DISPLAYED : outside;
}

// ---- End tags

void HtmlPage::close(int tag) {
  if (html_ignored(tag) || isStray(tag)) return;
  if (asBrowsers_ && std::ranges::find(open_, tag, &OpenTag::tag) == open_.end()) return;
  popDownTo(tag);
  if (open_.empty())
    start(asBrowsers_);  // it was not open: start afresh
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
