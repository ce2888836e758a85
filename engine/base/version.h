#pragma once

namespace Quellex {

// The engine's version: told to the rule server, to callers and to the programs of
// automatic option values.
inline constexpr const char* kEngineVersion = "6.5.2";

}  // namespace Quellex
