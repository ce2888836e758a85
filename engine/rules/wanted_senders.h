#pragma once

#include <cstddef>
#include <set>
#include <string>
#include <string_view>

#include "engine/base/php_serialize.h"
#include "engine/rules/learnt_message.h"

namespace Quellex {

// The first senders of the wanted mail that a person has sorted, conversations aside. They tell how much
// the history has seen of the world: a thousand letters of one writer are not much.
class WantedSenders {
 public:
  static constexpr size_t kEnough = 20;  // no more are kept

  void add(MailSort sort, std::string_view address);
  void addAll(const WantedSenders& other);

  // For plain mail the senders of HTML count, too. A conversation always has enough.
  size_t count(MailSort sort) const;

  void write(QXPhpWriter& php) const;
  bool read(QXPhpReader& php);

 private:
  std::set<std::string> all_;
  std::set<std::string> ofHtml_;
};

}  // namespace Quellex
