#include "gui/qxfetch/update_run.h"

#include <unistd.h>

#include <ctime>

#include "apps/common/desktop_config.h"
#include "apps/common/http_proxy.h"
#include "engine/base/md5.h"
#include "engine/base/text.h"
#include "gui/qxfetch/os_name.h"
#include "platform/file.h"

namespace Quellex {
namespace {

std::string startLine() {
  const std::time_t now = std::time(nullptr);
  std::tm time{};
  localtime_r(&now, &time);
  return formatString("%d/%d/%d %d:%d:%d", time.tm_mon + 1, time.tm_mday, time.tm_year + 1900, time.tm_hour,
                      time.tm_min, time.tm_sec);
}

void readProxySettings(UpdateRun& run) {
  DesktopConfig config;
  read_config_file(run.folder + "conf/quellex.conf", config);
  HttpProxy proxy{.use = config.use_proxy_server};
  proxy.password = config.proxy_password;
  proxy.setHost(config.proxy_host);
  proxy.setLogin(config.proxy_userpwd, readSiteSettings(run.folder + "conf/site.conf").settings.passwordKey);
  run.proxy = proxy.choice().address;
  if (!proxy.user.empty()) run.credentials = proxy.user + ':' + proxy.password;
}

}  // namespace

UpdateUser::Answer UpdateRun::ask(UpdateUser::Question question) const {
  const UpdateUser::Answer answer = user.ask(question);
  RegistryKey application;
  if (answer.noReminder && application.openKeyAbs(kApplicationKey)) application.WriteDword(kReminder, 0);
  return answer;
}

std::string UpdateRun::FileMD5(const std::string& path, const std::function<void()>& meanwhile) {
  const platform::Descriptor file = platform::openFile(path, platform::Access::read);
  std::string block(256 << 10, '\0');
  MD5Context context;
  ssize_t size = 0;
  while ((size = ::read(file.get(), block.data(), block.size())) > 0) {
    md5Update(context, {block.data(), static_cast<size_t>(size)});
    if (meanwhile) meanwhile();
  }
  if (size < 0) return {};
  const MD5Digest digest = md5Final(context);
  return hexFromBytes(std::string(digest.begin(), digest.end()));
}

void runUpdater(const std::string& folder, UpdateUser& user, std::stop_token stop) {
  // Private: the list's addresses may hold a login.
  const platform::Descriptor logFile =
      platform::openFile(folder + "updates.log", platform::Access::overwrite, platform::kPrivateFile);
  const auto log = [&](std::string_view line) {
    platform::writeAll(logFile.get(), std::string(line) + '\n');
  };
  UpdateRun run{.folder = folder, .user = user, .log = log, .stop = std::move(stop)};
  readProxySettings(run);
  log(startLine());
  const OSName system = GetOSName();
  log("OS : " + system.name + " " + system.edition);
  recoverFromKilledRun(run);

  const auto list = GetUpdateList(run);
  if (!list) return;
  RegistryKey application;
  application.openKeyAbs(kApplicationKey);
  application.DeleteValue("");
  if (application.ReadDword(kReminder) == 0u) return;
  UpdateFiles(run, DownloadNewFiles(run, list->entries));
}

}  // namespace Quellex
