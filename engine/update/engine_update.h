#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "engine/options/settings.h"

// Fetching a newer engine. Whether it may run is decided by who loads it.
namespace Quellex {

class QXLog;
class QXXmlRpc;
struct SiteSettings;

// In the configuration folder: the library that takes the place of the built-in engine, and one
// that was fetched and waits to be checked.
inline constexpr const char* kEngineLibrary = "winquellex.dll";
inline constexpr const char* kNewEngineLibrary = "winquellex.dll.new";

// The name under which an installation asks for updates.
std::string engineRequestId(std::string_view productId, const SiteSettings& site);

// The addresses of those lines of an update list that are meant for this engine.
std::vector<std::string> offeredEngines(std::string_view list, QXLog& log);

// Stores each engine that `sdk_engine_repository` offers as kNewEngineLibrary; the last one stays.
// 0; 10019 when none is offered; 10016 when anything failed.
int retrieveEngineUpdate(const QXXmlRpc& client, const EngineSettings& settings, std::string_view productId,
                         const SiteSettings& site, QXLog& log);

}  // namespace Quellex
