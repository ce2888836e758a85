#pragma once

#include <optional>

#include "engine/message/checks/engine_services.h"
#include "engine/message/record/evidence.h"
#include "engine/message/record/message_record.h"

namespace Quellex {

// The verdict on a message that the user's lists or an earlier pass of this system have
// decided. Nothing when it has to be judged.
std::optional<Verdict> fixedScore(const MessageRecord& record, const LearntMessage& learnt,
                                  const SenderPolicy& policy, const EngineServices& engine);

}  // namespace Quellex
