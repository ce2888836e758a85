// How a record of the statistics grows, ages and is ranked.
#pragma once

#include <cstdint>

#include "engine/zendo/statistics/stat_types.h"

namespace Quellex {

// Counts don't turn over: a full one stays full.
uint32_t zendo_add_counts(uint32_t a, uint32_t b);

bool zendo_is_ip_type(int type);
// How many values the attributes of a type have.
size_t zendo_value_count(int type);

// Merges posted attributes into a record of type IP, IP6 or RULE.
void zendo_update_ext_value(zendo_stat_record& record, const zendo_attributes& posted);
// The attributes of a record that is new, from those posted with it.
zendo_attributes zendo_first_attributes(int type, const zendo_attributes& posted);

// Lets the indexes follow the counts.
void zendo_recalc_index(zendo_stat_record& record, bool short_term_only);
// Whether anything was counted since the last save.
bool zendo_is_active(const zendo_stat_record& record, bool short_term_only);
// Starts the counts again at 0. Returns what they were, as a record that
// zendo_give_back adds again.
zendo_stat_record zendo_reset_counts(zendo_stat_record& record, bool short_term_only);
void zendo_give_back(zendo_stat_record& record, const zendo_stat_record& taken);

// A record's rank: it rises with its type's worth and with how clearly the feature
// speaks for spam or for ham.
unsigned zendo_default_range(const zendo_stat_record& record, unsigned highest);

}  // namespace Quellex
