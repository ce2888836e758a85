/*
 * Lends scanners from a fixed pool and counts what the message walk finds. Each pair of rule and
 * text goes into the scanner's own table, whose ranges order the hits by how often they came. The
 * mutex guards only the idle list; a lent scanner is used without a lock, by one thread.
 */
#include "engine/kalto/scanner/kalto.h"

#include "engine/base/limit.h"
#include "engine/base/text.h"

namespace Quellex {
namespace {

constexpr size_t kLongestText = usualOrSmall(1023, 40);

void kalto_msg_incr(SlotTable<kalto_hit>& hits, uint16_t id, std::string_view text) {
  if (text.size() < 2 || text[0] == '\0') return;
  // Cut before hashing, so texts that differ only behind the limit count as one hit.
  text = text.substr(0, kLongestText);
  const auto hash = static_cast<uint32_t>(TextHash()(text) + id);
  // Three hits of a rule ask for range 6, three undecodable subjects for 3, so the latter make
  // room sooner.
  const unsigned step = id == KALTO_UNDECODABLE_SUBJECT ? 1 : 2;
  if (kalto_hit* known =
          hits.find(hash, [&](const kalto_hit& hit) { return hit.rule_id == id && hit.text == text; })) {
    ++known->count;
    hits.setRange(*known, hits.rangeOf(*known) + step);
  } else {
    hits.insert(hash, step) = {id, 1, std::string(text)};
  }
}

}  // namespace

std::unique_ptr<kalto_context> kalto_init(int scanners, int hit_units) {
  const uint32_t capacity = 1024 * (hit_units >= 1 && hit_units <= 32 ? hit_units : 4);
  auto context = std::make_unique<kalto_context>();
  for (int i = 0; i < scanners; ++i) context->scanners.push_back({*context, SlotTable<kalto_hit>(capacity)});
  // A loop of its own, since push_back may move the scanners. For the same reason the vector must
  // not grow later.
  for (kalto_scanner& scanner : context->scanners) context->idle.push_front(&scanner);
  return context;
}

void kalto_set_sendmail(kalto_context& context, const char* sender, const char* program) {
  context.sender = std::string_view(sender ? sender : "").substr(0, kLongestText);
  if (sender && program) context.sendmail = std::string_view(program).substr(0, kLongestText);
}

kalto_scanner* kalto_start_process_message(kalto_context& context, std::string_view message) {
  // Without scanners the wait below would never end.
  if (context.scanners.empty()) return nullptr;
  std::unique_lock lock(context.mutex);
  context.given_back.wait(lock, [&] { return !context.idle.empty(); });
  kalto_scanner* scanner = context.idle.front();
  context.idle.pop_front();
  scanner->message = message;
  return scanner;
}

void kalto_scan_message(kalto_scanner& scanner) {
  kalto_walk_message(scanner.message,
                     [&](uint16_t id, std::string_view text) { kalto_msg_incr(scanner.hits, id, text); });
}

std::vector<const kalto_hit*> kalto_hits(kalto_scanner& scanner) {
  std::vector<const kalto_hit*> hits;
  for (unsigned range = 0; range <= scanner.hits.highestRange(); ++range) {
    scanner.hits.visitRange(range, [&](const kalto_hit& hit) { hits.push_back(&hit); });
  }
  return hits;
}

void kalto_end_process_message(kalto_scanner& scanner) {
  // Must come before the scanner is idle, when another thread may already take it.
  scanner.hits.clear();
  kalto_context& context = scanner.owner;
  const std::lock_guard lock(context.mutex);
  context.idle.push_back(&scanner);
  context.given_back.notify_one();
}

int kalto_process_message(kalto_context& context, std::string_view message) {
  // Gives the scanner back on return; a null one is left alone.
  const kalto_lent_scanner scanner(kalto_start_process_message(context, message));
  if (scanner) kalto_scan_message(*scanner);
  return scanner ? 0 : 1;
}

}  // namespace Quellex
