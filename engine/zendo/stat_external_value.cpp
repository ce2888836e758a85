#include <cstdio>
#include <string>

#include "engine/kit/kit_log.h"
#include "engine/kit/no_throw.h"
#include "engine/zendo/context.h"
#include "engine/zendo/statistics.h"
#include "engine/zendo/statistics/stat_table.h"
#include "engine/zendo/text/address.h"

namespace Quellex {
namespace {

constexpr size_t kRuleIdLength = 4;

// A value on its way into the statistics.
struct Value {
  int code;
  std::string_view text;
};

// Gives an address the code of its family. False when it is no public one.
bool takeAddress(Value& value) {
  const bool isDomain = value.code == ZENDO_IPDOMAIN || value.code == ZENDO_IP6DOMAIN;
  zendo_ipv4 address;
  if (zendo_ipv4_parse(value.text, address) == value.text.size()) {
    if (value.code == ZENDO_IP6) value.code = ZENDO_IP;
    return !zendo_ipv4_is_special(address);
  }
  zendo_ipv6 address6;
  if (zendo_ipv6_parse(value.text, address6) != value.text.size()) return false;
  if (value.code != ZENDO_IPTEXT) value.code = isDomain ? ZENDO_IP6DOMAIN : ZENDO_IP6;
  return true;
}

// False for a value that can't be what its code says.
bool takeValue(const zendo_context& context, Value& value) {
  switch (value.code) {
    case ZENDO_SENDER_IP:
    case ZENDO_SENDER_IP6:
      value.code = ZENDO_IP;
      return takeAddress(value);
    case ZENDO_IP:
    case ZENDO_IP6:
    case ZENDO_IPDOMAIN:
    case ZENDO_IP6DOMAIN:
    case ZENDO_IPTEXT:
      return takeAddress(value);
    case ZENDO_DOMAIN: {
      size_t offset = 0;
      if (zendo_registered_domain(context.tokens, value.text, offset) != 0) return false;
      if (context.tokens.registered_domain_only) value.text.remove_prefix(offset);
      return true;
    }
  }
  return true;
}

int askCallbacks(const zendo_context& context, const Value& value, zendo_action& action) {
  const char* asked = "token_callback";
  int result = ZENDO_OK;
  if (context.tokens.token_callback)
    result = context.tokens.token_callback(nullptr, nullptr, value.code, value.text, action);
  if (result == ZENDO_OK && context.tokens.token_callback_ext) {
    asked = "token_callback_ext";
    result =
        context.tokens.token_callback_ext(nullptr, nullptr, {value.code, value.text, value.text}, action);
  }
  // Not posted: the value may be a log line itself.
  if (result != ZENDO_OK)
    zendo_log_error_nostat(false, __FILE__, __func__, __LINE__, 0, result, "Error, zendo->%s() returned %d",
                           asked, result);
  return result;
}

int countValue(const zendo_context& context, Value value, zendo_counters increments,
               const zendo_attributes& attributes, StatWriter::Wait mode) {
  if (value.text.empty() || value.text.size() > ZENDO_LONGEST_TOKEN) return ZENDO_BAD_PARAMETER;
  if (value.code == ZENDO_RULE && value.text.size() != kRuleIdLength) return ZENDO_BAD_PARAMETER;
  if (!takeValue(context, value)) return ZENDO_OK;
  const int type = value.code - ZENDO_FEATURE_BASE;
  if (type < 1 || type > ZENDO_FEATURE_TYPE_COUNT) return ZENDO_BAD_PARAMETER;

  zendo_action action = ZENDO_CONTINUE;
  if (const int result = askCallbacks(context, value, action)) return result;
  if (action == ZENDO_ABORT || action == ZENDO_SKIP || action == ZENDO_STOP) return ZENDO_OK;
  if (action == ZENDO_MARK_HAM) increments[ZENDO_COUNT_HAM] = increments[ZENDO_COUNT_ALL];
  if (action == ZENDO_MARK_SPAM) increments[ZENDO_COUNT_SPAM] = increments[ZENDO_COUNT_ALL];

  StatTable* table = zendo_table_of(context.statistics, type);
  if (!table) return ZENDO_OK;
  const uint64_t hash = zendo_key_hash(type, value.text);
  StatWriter writer(context.statistics, *table, table->partitionOf(hash), mode);
  if (!writer) return ZENDO_ALTERNATIVE;
  return writer.add(hash, type, value.text, increments, attributes);
}

}  // namespace

int zendo_process_ext_value(zendo_context* context, int code, std::string_view value,
                            const zendo_counters& increments, const zendo_attributes& attributes) {
  return noThrow([&] {
    return countValue(*context, {code, value}, increments, attributes, StatWriter::wait);
  });
}

int zendo_process_grey_value(zendo_context* context, zendo_grey_outcome outcome, std::string_view address) {
  if (!context->scanners) return ZENDO_WRONG_SEQUENCE;
  return noThrow([&] {
    zendo_attributes attributes;
    std::vector<uint32_t>& values = attributes.values;
    values.resize(ZENDO_IP_VALUES);
    values[ZENDO_IP_PERIOD_MESSAGES] = 1;
    values[ZENDO_IP_LAST_OUTCOME] = outcome;
    switch (outcome) {
      case ZENDO_GREY_INVOKED:
        values[ZENDO_IP_GREY_INVOKED] = values[ZENDO_IP_PERIOD_GREY_INVOKED] = 1;
        break;
      case ZENDO_GREY_PASSED:
        values[ZENDO_IP_GREY_PASSED] = 1;
        break;
      case ZENDO_GREY_ACCEPTED:
        break;
      case ZENDO_GREY_WHITE_EXPIRED:
        values[ZENDO_IP_GREY_WHITE_EXPIRED] = 1;
        break;
      case ZENDO_GREY_DELAYED:
        values[ZENDO_IP_GREY_DELAYED] = 1;
        break;
      case ZENDO_GREY_WHITE_PASSED:
        values[ZENDO_IP_GREY_WHITE_PASSED] = 1;
        break;
    }
    return countValue(*context, {ZENDO_IP, address}, {1}, attributes, StatWriter::wait);
  });
}

// Whoever logs may hold a partition's lock: the line is dropped rather than waited for.
void zendo_log_post_to_stat(zendo_context* context, const char* format, va_list arguments) {
  char text[ZENDO_LONGEST_TOKEN + 1];
  std::vsnprintf(text, sizeof text, format, arguments);
  noThrow([&] { return countValue(*context, {ZENDO_ERROR, text}, {1}, {}, StatWriter::dontWait); });
}

bool zendo_log_open(const char* source, zendo_context* context) {
  if (!context) return zendo_log_open(source);
  const auto post = [](void* data, const char* format, va_list arguments) {
    zendo_log_post_to_stat(static_cast<zendo_context*>(data), format, arguments);
  };
  return zendo_log_open(source, {post, context});
}

}  // namespace Quellex
