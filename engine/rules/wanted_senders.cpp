#include "engine/rules/wanted_senders.h"

#include <algorithm>

namespace Quellex {
namespace {

// Wanted mail of a sort is known well enough once a person has sorted some from so many senders. No more of
// them are kept.
constexpr size_t kEnough = 10;  // for conversations, and for those who write to one list
// Plain mail needs more, for what people write is unlike what machines do.
constexpr size_t kEnoughPlain = 13;
constexpr size_t kEnoughHtml = 20;
constexpr size_t kEnoughDrafts = 20;
constexpr size_t kEnoughOfAll = 30;  // for mail of any sort
constexpr size_t kMostLists = 1000;
// So many senders of HTML alone count as senders of plain mail, too, for few people get plain mail that is no
// answer.
constexpr size_t kHtmlForPlain = 7;

constexpr char kWriter = '\n';  // stands in the file between a list and one who writes to it

void keep(std::set<std::string>& senders, std::string_view sender, size_t enough = kEnough) {
  if (!sender.empty() && senders.size() < enough) senders.emplace(sender);
}

void keepAll(std::set<std::string>& senders, const std::set<std::string>& others, size_t enough = kEnough) {
  for (const std::string& sender : others) keep(senders, sender, enough);
}

void writeList(QXPhpWriter& php, std::string_view name, const std::set<std::string>& senders) {
  php.writeString(name);
  php.open(senders.size());
  for (int32_t i = 0; const std::string& sender : senders) {
    php.writeInt(i++);
    php.writeString(sender);
  }
  php.close();
}

bool readList(QXPhpReader& php, std::string_view name, std::set<std::string>& senders) {
  std::string_view text;
  size_t count;
  if (!php.readString(text) || text != name || !php.open(count)) return false;
  while (!php.close()) {
    int32_t index;
    if (!php.readInt(index) || !php.readString(text)) return false;
    senders.emplace(text);
  }
  return true;
}

}  // namespace

void WantedSenders::addFound(std::string_view sender) {
  keep(conversations_, sender);
  count();
}

void WantedSenders::keepList(std::string_view list, std::string_view writer) {
  std::string name(list);
  if (list.empty() || writer.empty() || (lists_.size() >= kMostLists && !lists_.contains(name))) return;
  keep(lists_[std::move(name)], writer);
}

void WantedSenders::add(const LearntMessage& wanted) {
  if (wanted.sort == MailSort::draft) return keep(drafts_, wanted.from, kEnoughDrafts);
  keepList(wanted.list, wanted.from);
  const std::string& sender = wanted.list.empty() ? wanted.from : wanted.list;
  if (wanted.sort == MailSort::conversation)
    keep(conversations_, sender);
  else if (wanted.sort == MailSort::html)
    keep(html_, sender, kEnoughHtml);
  else
    keep(plain_, sender, kEnoughPlain);
  count();
}

void WantedSenders::addAll(const WantedSenders& other) {
  keepAll(plain_, other.plain_, kEnoughPlain);
  keepAll(html_, other.html_, kEnoughHtml);
  keepAll(conversations_, other.conversations_);
  keepAll(drafts_, other.drafts_, kEnoughDrafts);
  for (const auto& [list, writers] : other.lists_) {
    for (const std::string& writer : writers) keepList(list, writer);
  }
  count();
}

Familiarity WantedSenders::familiarity(const LearntMessage& message) const {
  if (message.sort == MailSort::draft) return {drafts_.size(), kEnoughDrafts};
  const auto list = lists_.find(message.list);
  const Familiarity ofList{list == lists_.end() ? 0 : list->second.size(), kEnough};
  Familiarity known = message.isOfPeopleOnList() ? ofList : familiarityOfSort(message.sort);
  if (ofList.share() > known.share()) known = ofList;
  known.ofAll = Familiarity{all_, kEnoughOfAll}.share();
  // A part of what the message says was added by its list, of which no wanted mail is known yet.
  if (!message.list.empty() && ofList.senders == 0) known.ofAll /= 2;
  return known;
}

Familiarity WantedSenders::familiarityOfSort(MailSort sort) const {
  if (sort == MailSort::html) return {html_.size(), kEnoughHtml};
  if (sort == MailSort::conversation) return {conversations_.size(), kEnough};
  return {std::min(plain_.size() + std::min(ofHtmlAlone_, kHtmlForPlain), kEnoughPlain), kEnoughPlain};
}

// Counts the senders of all sorts. One who writes mail of several sorts is one sender.
void WantedSenders::count() {
  std::set<std::string> all = plain_;
  all.insert(html_.begin(), html_.end());
  ofHtmlAlone_ = all.size() - plain_.size();
  all.insert(conversations_.begin(), conversations_.end());
  all_ = all.size();
}

void WantedSenders::write(QXPhpWriter& php) const {
  php.open(5);
  writeList(php, "plain", plain_);
  writeList(php, "html", html_);
  writeList(php, "conversations", conversations_);
  std::set<std::string> lists;
  for (const auto& [list, writers] : lists_) {
    for (const std::string& writer : writers) lists.insert(list + kWriter + writer);
  }
  writeList(php, "lists", lists);
  writeList(php, "drafts", drafts_);
  php.close();
}

bool WantedSenders::read(QXPhpReader& php) {
  size_t sorts;
  if (!php.open(sorts)) return false;
  const bool isOld = sorts == 2;  // in older files the first list has the senders of HTML, too
  if (!readList(php, isOld ? "all" : "plain", plain_) || !readList(php, "html", html_)) return false;
  if (isOld) {
    std::erase_if(plain_, [this](const std::string& sender) { return html_.contains(sender); });
    count();
    return php.close();
  }
  std::set<std::string> lists;
  if (!readList(php, "conversations", conversations_) || !readList(php, "lists", lists)) return false;
  for (const std::string_view list : lists) {
    const size_t end = std::min(list.find(kWriter), list.size());
    keepList(list.substr(0, end), list.substr(std::min(end + 1, list.size())));
  }
  count();
  knowsDrafts_ = sorts > 4;
  return (!knowsDrafts_ || readList(php, "drafts", drafts_)) && php.close();
}

}  // namespace Quellex
