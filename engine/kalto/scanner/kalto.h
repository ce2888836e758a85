// The kalto scanner: finds the hits of its built-in rules in a raw message.
//
//   kalto_scanner* scanner = kalto_start_process_message(context, message);
//   kalto_scan_message(*scanner);
//   for (const kalto_hit* hit : kalto_hits(*scanner)) ...
//   kalto_end_process_message(*scanner);
//
// Any number of threads may use one context; a scanner belongs to one of them from its start to its end.
#pragma once

#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "engine/kalto/scanner/message_walk.h"
#include "engine/kit/slot_table.h"

namespace Quellex {

// One rule with one text, of 2 to 1,023 bytes.
struct kalto_hit {
  uint16_t rule_id = 0;
  int32_t count = 0;
  std::string text;
};

struct kalto_context;

struct kalto_scanner {
  kalto_context& owner;
  SlotTable<kalto_hit> hits;  // when it is full, those that came least often make room
  std::string_view message{};
};

struct kalto_context {
  std::vector<kalto_scanner> scanners;
  std::mutex mutex;
  std::condition_variable given_back;
  std::deque<kalto_scanner*> idle;  // under the mutex

  // Kept for callers that send mail; no scanner reads them.
  std::string sender = "support@quellex.invalid";
  std::string sendmail = "/usr/sbin/sendmail";
};

// For so many messages at a time, each with so many times 1,024 hits (1 to 32, else 4). All messages must
// have ended before the context does.
std::unique_ptr<kalto_context> kalto_init(int scanners, int hit_units = 0);
// Before other threads use the context. Without a sender that one is emptied and the program stays.
void kalto_set_sendmail(kalto_context& context, const char* sender, const char* program);

// Lends a scanner, and waits while all are in use; null when the context has none. The message must stay
// until the scanner is given back.
kalto_scanner* kalto_start_process_message(kalto_context& context, std::string_view message);
void kalto_scan_message(kalto_scanner& scanner);
// The rarest first. They last until the message is ended.
std::vector<const kalto_hit*> kalto_hits(kalto_scanner& scanner);
void kalto_end_process_message(kalto_scanner& scanner);
// Start, scan and end in one, after which the hits are gone. 0, or 1 when the context has no scanner.
int kalto_process_message(kalto_context& context, std::string_view message);

// Ends the message however its scope is left.
struct kalto_give_back {
  void operator()(kalto_scanner* scanner) const { kalto_end_process_message(*scanner); }
};
using kalto_lent_scanner = std::unique_ptr<kalto_scanner, kalto_give_back>;

}  // namespace Quellex
