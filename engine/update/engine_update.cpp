#include "engine/update/engine_update.h"

#include <algorithm>

#include "engine/base/base_encoding.h"
#include "engine/base/blowfish.h"
#include "engine/base/data_file.h"
#include "engine/base/log.h"
#include "engine/base/result.h"
#include "engine/base/site_settings.h"
#include "engine/base/text.h"
#include "engine/base/version.h"
#include "engine/update/xml_rpc.h"

namespace Quellex {
namespace {

bool storeEngine(const QXXmlRpc& client, const std::string& url, const std::string& path) {
  std::string bytes;
  if (!url.ends_with(".gz")) return client.httpGet(bytes, path, url) == QX_OK;
  if (client.download(bytes, url) != QX_OK) return false;
  const auto library = gunzip(bytes);
  return library && writeStringToFile(*library, path);
}

}  // namespace

std::string engineRequestId(std::string_view productId, const SiteSettings& site) {
  BlowfishCipher cipher;
  cipher.paddingMode = BlowfishCipher::Padding::zeros;
  std::string enciphered;
  cipher.encryptString(productId, std::string(site.requestIdKey.begin(), site.requestIdKey.end()),
                       enciphered);
  return base64Encode(enciphered);
}

std::vector<std::string> offeredEngines(std::string_view list, QXLog& log) {
  enum Field { platform, firstVersion, lastVersion, newVersion, url, count };
  auto isTooLong = [](const std::string& field) { return field.size() > 127; };
  std::vector<std::string> urls;
  for (const std::string_view line : splitViews(list, "\r\n")) {
    const std::vector<std::string> fields = splitString(line, "\t");
    if (fields.size() < count || fields[url].empty() || std::ranges::any_of(fields, isTooLong)) continue;
    if (!equalNoCase(fields[platform], "win32")) continue;
    if (fields[firstVersion] > kEngineVersion || fields[lastVersion] < kEngineVersion) continue;
    debugLog(log, 8, "version %s, platform %s, version_start %s, version_end %s, version_new %s, url %s\n",
             kEngineVersion, fields[platform].c_str(), fields[firstVersion].c_str(),
             fields[lastVersion].c_str(), fields[newVersion].c_str(), fields[url].c_str());
    urls.push_back(fields[url]);
  }
  return urls;
}

int retrieveEngineUpdate(const QXXmlRpc& client, const EngineSettings& settings, std::string_view productId,
                         const SiteSettings& site, QXLog& log) {
  debugLog(log, 5, "Reliability : Inside QXEngine::retrieveEngineUpdate\n");
  debugLog(log, 8, "Doing engine updates\n");
  const std::string listUrl =
      settings.updates.sdk_engine_repository + "/control.txt?id=" + engineRequestId(productId, site);
  std::string list;
  if (client.httpGet(list, "", listUrl) != QX_OK) return QX_ERR_NETWORK;

  const std::string path = std::filesystem::path(settings.folders.confdir) / kNewEngineLibrary;
  const std::vector<std::string> urls = offeredEngines(list, log);
  int result = urls.empty() ? QX_NO_UPDATE : QX_OK;
  for (const std::string& url : urls) {
    debugLog(log, 8, "Download remote %s, local %s\n", url.c_str(), path.c_str());
    if (storeEngine(client, url, path)) continue;
    debugLog(log, 5, "The engine of %s could not be stored\n", url.c_str());
    result = QX_ERR_NETWORK;
    if (client.stopToken().stop_requested()) break;
  }
  return result;
}

}  // namespace Quellex
