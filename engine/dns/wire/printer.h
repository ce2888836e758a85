#pragma once

#include <string>
#include <string_view>

namespace Quellex {

// Appends a message as text. Verbosity 0 gives only the data of the records, 1 their owners and types
// too, 2 everything. A malformed record is marked and passed over; DNS_E_PROTOCOL when the message
// itself breaks off.
int dns_print_message(std::string& out, int verbosity, std::string_view message);

}  // namespace Quellex
