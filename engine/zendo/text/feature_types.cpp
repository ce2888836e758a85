/*
 * Turns feature types into names and back, through an array built from ZENDO_FEATURE_TYPES.
 */
#include "engine/zendo/text/feature_types.h"

#include <iterator>

namespace Quellex {
namespace {

// Slot 0 is null so that a type is its own index; the list must therefore stay in order and
// without gaps.
constexpr const char* kNames[] = {nullptr,
#define ZENDO_FEATURE_NAME(number, name) #name,
                                  ZENDO_FEATURE_TYPES(ZENDO_FEATURE_NAME)
#undef ZENDO_FEATURE_NAME
};
// Checks the count only, not the order.
static_assert(std::size(kNames) == ZENDO_FEATURE_TYPE_COUNT + 1);

}  // namespace

const char* zendo_feature_type_name(int code) {
  // 4096 has a zero low byte, so 4098 gives type 2.
  unsigned type = static_cast<unsigned>(code) & 0xff;
  return type < std::size(kNames) ? kNames[type] : nullptr;
}

int zendo_feature_type_by_name(std::string_view name) {
  for (int type = 1; type <= ZENDO_FEATURE_TYPE_COUNT; ++type)
    if (name == kNames[type]) return type;
  return 0;
}

}  // namespace Quellex
