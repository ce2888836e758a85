#include "platform/text_transfer.h"

#include <memory>

#include "platform/curl_library.h"
#include "platform/http.h"

namespace Quellex::platform {
namespace {

constexpr std::chrono::seconds kPatience(60);

size_t appendTo(char* bytes, size_t, size_t size, void* text) {
  static_cast<std::string*>(text)->append(bytes, size);
  return size;
}

// Hands out the text from the front and shortens the view to what remains. With 10 bytes and room
// for 4, the calls return 4, 4, 2 and then 0, which tells curl that the upload is complete.
size_t takeFrom(char* buffer, size_t, size_t size, void* text) {
  auto& rest = *static_cast<std::string_view*>(text);
  const size_t count = rest.copy(buffer, size);
  rest.remove_prefix(count);
  return count;
}

template <class SetUp>
bool transferByFtp(const std::string& url, SetUp setUp) {
  if (!CurlLibrary::load()) return false;
  const std::unique_ptr<CURL, CurlRelease<&CurlLibrary::easy_cleanup>> easy(curl().easy_init());
  if (!easy) return false;
  curl().easy_setopt(easy.get(), CURLOPT_URL, url.c_str());
  curl().easy_setopt(easy.get(), CURLOPT_NOSIGNAL, 1L);
  // Limits the wait for a server's reply, not the whole transfer. The option is read as a long
  // from variable arguments, so the type must be exact.
  curl().easy_setopt(easy.get(), CURLOPT_SERVER_RESPONSE_TIMEOUT, long{kPatience.count()});
  setUp(easy.get());
  return curl().easy_perform(easy.get()) == CURLE_OK;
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
  const bool whole = transferByFtp(url, [&](CURL* easy) {
    curl().easy_setopt(easy, CURLOPT_WRITEFUNCTION, appendTo);
    curl().easy_setopt(easy, CURLOPT_WRITEDATA, &text);
  });
  // A failed transfer may have delivered some bytes already; they are dropped, so a cut text can't
  // pass for a whole one.
  return whole ? text : std::string();
}

bool FtpPutText(const std::string& server, const std::string& user, const std::string& password,
                const std::string& remoteName, std::string_view text) {
  return transferByFtp("ftp://" + server + remoteName, [&](CURL* easy) {
    curl().easy_setopt(easy, CURLOPT_USERNAME, user.c_str());
    curl().easy_setopt(easy, CURLOPT_PASSWORD, password.c_str());
    curl().easy_setopt(easy, CURLOPT_UPLOAD, 1L);
    curl().easy_setopt(easy, CURLOPT_TRANSFERTEXT, 1L);
    curl().easy_setopt(easy, CURLOPT_READFUNCTION, takeFrom);
    curl().easy_setopt(easy, CURLOPT_READDATA, &text);
  });
}

}  // namespace Quellex::platform
