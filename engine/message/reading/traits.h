#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "engine/message/record/message_record.h"

namespace Quellex {

// Whom a message claims to come from, and what in it bears that out: traits such as "signer_own",
// "links_foreign" or "spf_fail", each once. They are learnt, and rules ask for them by name;
// docs/rules.md lists them. Nothing is verified here, and nobody is asked.
std::vector<std::string> traitsOf(const MessageRecord& record);

// The addresses that a reader can follow with a click, as views of the record.
std::vector<std::string_view> linksOf(const MessageRecord& record);

}  // namespace Quellex
