#pragma once

#include <stop_token>
#include <string>
#include <string_view>

#include "gui/admin/model/admin_state.h"
#include "gui/admin/model/curl_request.h"

namespace Quellex::admin {

inline constexpr std::string_view kDownloadPage = "/quellex/download.html";

// The release that the maker's web host names, such as "6.0.1"; empty when that can't be learnt. It
// blocks.
std::string GetLatestVersion(std::string_view webBase, const WebProxy& proxy, std::stop_token stop = {});

// Compares up to three numbers. False when a part that would decide is missing or no number.
bool IsNewerVersion(std::string_view release, std::string_view than);

enum class ReleaseStep { nothing, startUpdater, showNotice };

// What follows the check that the program makes by itself.
ReleaseStep stepAfterCheck(const QXProxyConf& conf, std::string_view release, std::string_view own);

// No notice is shown for this release again, nor for an older one. The user is told of a failure.
void silenceRelease(AdminState& state, const std::string& release);

std::string downloadAddress(const AdminState& state);

}  // namespace Quellex::admin
