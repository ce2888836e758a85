#include "platform/text_transfer.h"

#include <curl/curl.h>

#include <memory>

#include "platform/http.h"

namespace Quellex::platform {
namespace {

constexpr std::chrono::seconds kPatience(60);

size_t appendTo(char* bytes, size_t, size_t size, void* text) {
  static_cast<std::string*>(text)->append(bytes, size);
  return size;
}

size_t takeFrom(char* buffer, size_t, size_t size, void* text) {
  auto& rest = *static_cast<std::string_view*>(text);
  const size_t count = rest.copy(buffer, size);
  rest.remove_prefix(count);
  return count;
}

template <class SetUp>
bool transferByFtp(const std::string& url, SetUp setUp) {
  const std::unique_ptr<CURL, decltype(&curl_easy_cleanup)> curl(curl_easy_init(), curl_easy_cleanup);
  if (!curl) return false;
  curl_easy_setopt(curl.get(), CURLOPT_URL, url.c_str());
  curl_easy_setopt(curl.get(), CURLOPT_NOSIGNAL, 1L);
  curl_easy_setopt(curl.get(), CURLOPT_SERVER_RESPONSE_TIMEOUT, long{kPatience.count()});
  setUp(curl.get());
  return curl_easy_perform(curl.get()) == CURLE_OK;
}

}  // namespace

std::string GetUrlText(const std::string& url) {
  if (!url.starts_with("ftp://")) {
    const HttpResponse response = HttpSession().perform({.url = url,
                                                         .proxy = {HttpProxyChoice::environment},
                                                         .limits = {.leastSpeed = 1, .slowFor = kPatience},
                                                         .followRedirects = true});
    return response.succeeded() ? response.body : std::string();
  }
  std::string text;
  const bool whole = transferByFtp(url, [&](CURL* curl) {
    curl_easy_setopt(curl, CURLOPT_WRITEFUNCTION, appendTo);
    curl_easy_setopt(curl, CURLOPT_WRITEDATA, &text);
  });
  return whole ? text : std::string();
}

bool FtpPutText(const std::string& server, const std::string& user, const std::string& password,
                const std::string& remoteName, std::string_view text) {
  return transferByFtp("ftp://" + server + remoteName, [&](CURL* curl) {
    curl_easy_setopt(curl, CURLOPT_USERNAME, user.c_str());
    curl_easy_setopt(curl, CURLOPT_PASSWORD, password.c_str());
    curl_easy_setopt(curl, CURLOPT_UPLOAD, 1L);
    curl_easy_setopt(curl, CURLOPT_TRANSFERTEXT, 1L);
    curl_easy_setopt(curl, CURLOPT_READFUNCTION, takeFrom);
    curl_easy_setopt(curl, CURLOPT_READDATA, &text);
  });
}

}  // namespace Quellex::platform
