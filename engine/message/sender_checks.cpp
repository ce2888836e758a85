#include "engine/message/sender_checks.h"

#include "engine/options/settings.h"
#include "engine/sender/lists/address_lists.h"

namespace Quellex {

void checkRecipients(Hearing& hearing) {
  const auto& sender = hearing.settings.sender;
  const auto& lists = hearing.engine.addressLists();
  if (!sender.restrict_to_me || !lists.hasMyAddresses() || lists.isMyAddress(hearing.learnt.recipients))
    return;
  hearing.add("recipient", {}, sender.restrict_to_me_factor, "not sent to one of your addresses");
}

}  // namespace Quellex
