#pragma once

#include <algorithm>
#include <cstddef>
#include <map>
#include <set>
#include <string>
#include <string_view>

#include "engine/base/php_serialize.h"
#include "engine/rules/learnt_message.h"

namespace Quellex {

// How far a history knows wanted mail of some sort. What it says for spam is believed only that far: else all
// mail that is unlike the wanted mail it knows would be marked.
struct Familiarity {
  size_t senders;
  size_t enough;
  double ofAll = 0;  // the share() for mail of any sort

  // How far the mail is known, from 0 to 1. One sender is as good as none.
  double share() const {
    return senders == 0 ? 0
                        : std::min(static_cast<double>(senders - 1) / static_cast<double>(enough - 1), 1.0);
  }
};

// The first senders of the wanted mail that a person has sorted. They tell how much the history has seen of
// the world: a thousand letters of one writer are not much, and no more is the mail of one list, however
// many write to it.
class WantedSenders {
 public:
  void add(const LearntMessage& wanted);
  // Of wanted mail that the engine learnt alone, only the writers of a known list count.
  void addWriter(const LearntMessage& wanted) {
    if (lists_.contains(wanted.list)) keepList(wanted.list, wanted.from);
  }
  void addAll(const WantedSenders& other);

  // How far wanted mail like this message is known. A list is known by those who write to it, and other lists
  // say nothing of it.
  Familiarity familiarity(const LearntMessage& message) const;

  void write(QXPhpWriter& php) const;
  bool read(QXPhpReader& php);

  // Older files don't tell who wrote conversations. WordTable finds these senders among its words.
  bool knowsConversations() const { return !conversations_.empty(); }
  void addFound(std::string_view sender);
  // Nor do older files tell who wrote drafts: they have these senders among the others.
  bool knowsDrafts() const { return knowsDrafts_; }

 private:
  Familiarity familiarityOfSort(MailSort sort) const;
  void count();
  void keepList(std::string_view list, std::string_view writer);

  // The senders of each sort of mail. For mail that came through a list the list stands here, not who wrote
  // it.
  std::set<std::string> plain_, html_, conversations_, drafts_;
  size_t ofHtmlAlone_ = 0, all_ = 0;                    // counted ahead, for every message asks
  std::map<std::string, std::set<std::string>> lists_;  // with those who write to each
  bool knowsDrafts_ = false;                            // the file that was read tells who wrote drafts
};

}  // namespace Quellex
