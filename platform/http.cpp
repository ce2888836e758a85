#include "platform/http.h"

#include <strings.h>

#include <algorithm>
#include <cstdlib>
#include <exception>

#include "platform/curl_library.h"
#include "platform/host_name.h"

namespace Quellex::platform {
namespace {

using namespace std::literals;

static_assert(kBasicLogin == CURLAUTH_BASIC && kDigestLogin == CURLAUTH_DIGEST &&
              kNegotiateLogin == CURLAUTH_NEGOTIATE && kNtlmLogin == CURLAUTH_NTLM);

constexpr int kMostRedirects = 10;
constexpr size_t kMostHeaderBytes = 256 << 10;
constexpr uint64_t kMostBytesOnTrust = 64 << 20;  // memory taken because a server announces them
// libcurl takes it anew for each request: a larger one would be mapped and unmapped every time.
constexpr long kBufferSize = 64 << 10;

bool beginsWith(std::string_view text, std::string_view start) {
  return text.size() >= start.size() && ::strncasecmp(text.data(), start.data(), start.size()) == 0;
}

bool breaksLine(std::string_view text) { return text.find_first_of("\r\n\0"sv) != text.npos; }

bool isRedirect(int status) { return status >= 300 && status < 400; }

// libcurl takes 0 for no limit.
long millisecondsOf(Timeout limit) {
  if (limit == kForever) return 0;
  return std::max<long>(std::chrono::ceil<std::chrono::milliseconds>(limit).count(), 1);
}

// Whether it is plain without libcurl that nobody is there, as at the hosts of a fresh installation.
bool leadsNowhere(std::string_view url) {
  if (!url.starts_with("http://") && !url.starts_with("https://")) return false;
  url.remove_prefix(url.find("//") + 2);
  const std::string_view host = url.substr(0, url.find_first_of("/?#"));
  return host.find('@') == host.npos && isInvalidHost(host);
}

// An address as libcurl will read it; both parts are empty when it can't.
struct Address {
  explicit Address(const std::string& url) {
    const std::unique_ptr<CURLU, CurlRelease<&CurlLibrary::url_cleanup>> parsed(curl().url());
    if (breaksLine(url) || curl().url_set(parsed.get(), CURLUPART_URL, url.c_str(), CURLU_NON_SUPPORT_SCHEME))
      return;
    auto part = [&](CURLUPart which) {
      char* text = nullptr;
      curl().url_get(parsed.get(), which, &text, 0);
      const std::unique_ptr<char, CurlRelease<&CurlLibrary::free>> owner(text);
      return std::string(text ? text : "");
    };
    scheme = part(CURLUPART_SCHEME);
    host = part(CURLUPART_HOST);
  }

  std::string scheme;
  std::string host;
};

// Why the address must not be asked; `done` when it may.
int objectionTo(const Address& address, const HttpRequest& request, bool wasSecure) {
  if (address.scheme.empty()) return HttpResponse::badUrl;
  if (address.scheme != "https" && (address.scheme != "http" || wasSecure))
    return HttpResponse::forbiddenProtocol;
  if (isInvalidHost(address.host)) return HttpResponse::unknownHost;
  if (request.proxy.kind == HttpProxyChoice::named && isInvalidHost(request.proxy.address))
    return HttpResponse::unknownProxy;
  const bool broken = breaksLine(request.method) || breaksLine(request.agent) ||
                      std::ranges::any_of(request.headerLines, breaksLine);
  return broken ? HttpResponse::badRequest : HttpResponse::done;
}

}  // namespace

std::string withoutSecrets(std::string_view line) {
  // A password can be guessed against the server's Digest proof, too. The last two begin remarks of libcurl.
  for (std::string_view name : {"Authorization:"sv, "Proxy-Authorization:"sv, "Authentication-Info:"sv,
                                "Proxy-Authentication-Info:"sv, "Cookie:"sv, "Set-Cookie:"sv,
                                "Added cookie"sv, "Replaced cookie"sv}) {
    if (beginsWith(line, name)) return std::string(line.substr(0, name.size())) + " ***";
  }
  return std::string(line);
}

std::string HttpResponse::problem() const {
  if (result == done) return bodyLost ? "redirected without its body" : "status " + std::to_string(status);
  if (result == unknownHost) return "Couldn't resolve host name";
  return CurlLibrary::load() ? curl().easy_strerror(static_cast<CURLcode>(result))
                             : "libcurl can't be loaded";
}

// Only a transfer that is driven through a multi handle can be woken by another thread.
struct HttpSession::Handles {
  std::unique_ptr<CURLM, CurlRelease<&CurlLibrary::multi_cleanup>> multi{curl().multi_init()};
  std::unique_ptr<CURL, CurlRelease<&CurlLibrary::easy_cleanup>> easy{curl().easy_init()};
};

// One request to one address, without what a redirect leads to.
class HttpSession::Transfer {
 public:
  Transfer(Handles& handles, const HttpRequest& request)
      : multi_(handles.multi.get()), easy_(handles.easy.get()), request_(request) {}
  // The handle must not keep pointers to this object; connections and cookies stay.
  ~Transfer() { curl().easy_reset(easy_); }

  HttpResponse run(const std::string& url, bool asGet, Timeout timeLeft) {
    setMessage(url, asGet);
    setProxy();
    setTrust();
    setLimits(timeLeft);
    setCallbacks();
    const int result = drive();
    if (thrown_) std::rethrow_exception(thrown_);
    response_.result = tooLarge_ ? int{HttpResponse::tooLarge} : result;
    readOutcome();
    return std::move(response_);
  }

 private:
  void set(CURLoption option, auto value) { curl().easy_setopt(easy_, option, value); }
  template <class Value>
  Value info(CURLINFO what) const {
    Value value{};
    curl().easy_getinfo(easy_, what, &value);
    return value;
  }
  int status() const { return static_cast<int>(info<long>(CURLINFO_RESPONSE_CODE)); }

  void addHeaderLine(const char* line) {
    curl_slist* const list = curl().slist_append(headerLines_.get(), line);
    if (!list) throw std::bad_alloc();
    if (!headerLines_) headerLines_.reset(list);
  }

  void setMessage(const std::string& url, bool asGet) {
    set(CURLOPT_URL, url.c_str());
    set(CURLOPT_HTTP_VERSION, long{CURL_HTTP_VERSION_1_1});
    // Switches cookies on. The usual empty CURLOPT_COOKIEFILE is leaked by every reset.
    set(CURLOPT_COOKIELIST, "");
    if (!request_.agent.empty()) set(CURLOPT_USERAGENT, request_.agent.c_str());
    for (const std::string& line : request_.headerLines) {
      if (!line.empty()) addHeaderLine(line.c_str());
    }
    // A name without a value keeps libcurl from adding its own line.
    addHeaderLine("Content-Type:");
    addHeaderLine("Expect:");
    set(CURLOPT_HTTPHEADER, headerLines_.get());
    if (asGet) return;
    set(CURLOPT_CUSTOMREQUEST, request_.method.c_str());
    if (request_.method == "HEAD") set(CURLOPT_NOBODY, 1L);
    if (!request_.body) return;
    set(CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(request_.body->size()));
    set(CURLOPT_POSTFIELDS, request_.body->empty() ? "" : request_.body->data());
  }

  void setProxy() {
    const HttpProxyChoice& proxy = request_.proxy;
    if (proxy.kind == HttpProxyChoice::environment) return;
    set(CURLOPT_PROXY, proxy.kind == HttpProxyChoice::named ? proxy.address.c_str() : "");
    set(CURLOPT_NOPROXY, "");  // the environment makes no exceptions
    if (proxy.kind != HttpProxyChoice::named || proxy.user.empty()) return;
    set(CURLOPT_PROXYUSERNAME, proxy.user.c_str());
    set(CURLOPT_PROXYPASSWORD, proxy.password.c_str());
    set(CURLOPT_PROXYAUTH, long{proxy.schemes});
  }

  void setTrust() {
    const char* const roots = std::getenv("SSL_CERT_FILE");
    if (!roots || !*roots) return;
    set(CURLOPT_CAINFO, roots);
    set(CURLOPT_CAPATH, static_cast<const char*>(nullptr));
    set(CURLOPT_PROXY_CAINFO, roots);
    set(CURLOPT_PROXY_CAPATH, static_cast<const char*>(nullptr));
  }

  void setLimits(Timeout timeLeft) {
    const HttpLimits& limits = request_.limits;
    set(CURLOPT_NOSIGNAL, 1L);
    set(CURLOPT_QUICK_EXIT, 1L);  // a name look-up that hangs is left behind
    set(CURLOPT_BUFFERSIZE, kBufferSize);
    set(CURLOPT_CONNECTTIMEOUT_MS, millisecondsOf(limits.connecting));
    set(CURLOPT_TIMEOUT_MS, millisecondsOf(timeLeft));
    set(CURLOPT_LOW_SPEED_LIMIT, long{limits.leastSpeed});
    set(CURLOPT_LOW_SPEED_TIME, static_cast<long>(limits.slowFor.count()));
  }

  // Nothing may be thrown through libcurl: it waits here until the transfer has ended.
  static bool call(void* transfer, auto body) noexcept {
    auto& self = *static_cast<Transfer*>(transfer);
    try {
      return body(self);
    } catch (...) {
      self.thrown_ = std::current_exception();
      return false;
    }
  }
  template <bool (Transfer::*take)(std::string_view)>
  static size_t onBytes(char* bytes, size_t, size_t size, void* transfer) {
    const bool taken = call(transfer, [&](Transfer& self) { return (self.*take)({bytes, size}); });
    return taken ? size : CURL_WRITEFUNC_ERROR;
  }
  static int onProgress(void* transfer, curl_off_t expected, curl_off_t received, curl_off_t toSend,
                        curl_off_t sent) {
    const HttpProgress progress{static_cast<uint64_t>(expected), static_cast<uint64_t>(received),
                                static_cast<uint64_t>(toSend), static_cast<uint64_t>(sent)};
    return !call(transfer, [&](Transfer& self) { return self.request_.progress(progress); });
  }
  static int onTrace(CURL*, curl_infotype kind, char* text, size_t size, void* transfer) {
    call(transfer, [&](Transfer& self) { return self.trace(kind, {text, size}), true; });
    return 0;
  }

  void setCallbacks() {
    set(CURLOPT_HEADERFUNCTION, onBytes<&Transfer::takeHeaderLine>);
    set(CURLOPT_WRITEFUNCTION, onBytes<&Transfer::takeBody>);
    set(CURLOPT_XFERINFOFUNCTION, onProgress);
    set(CURLOPT_DEBUGFUNCTION, onTrace);
    for (CURLoption data : {CURLOPT_HEADERDATA, CURLOPT_WRITEDATA, CURLOPT_XFERINFODATA, CURLOPT_DEBUGDATA}) {
      set(data, this);
    }
    set(CURLOPT_NOPROGRESS, request_.progress ? 0L : 1L);
    set(CURLOPT_VERBOSE, request_.trace ? 1L : 0L);
  }

  bool takeHeaderLine(std::string_view line) {
    headerBytes_ += line.size();
    tooLarge_ = headerBytes_ > kMostHeaderBytes;
    if (line.starts_with("HTTP/")) response_.headers.clear();  // what came before was a proxy's, or a 100
    response_.headers += line;
    return !tooLarge_;
  }

  bool takeBody(std::string_view bytes) {
    const auto announced =
        static_cast<uint64_t>(std::max<curl_off_t>(info<curl_off_t>(CURLINFO_CONTENT_LENGTH_DOWNLOAD_T), 0));
    bodyBytes_ += bytes.size();
    tooLarge_ = std::max(announced, bodyBytes_) > request_.limits.largestBody;
    if (tooLarge_) return false;
    if (!request_.sink) {
      if (response_.body.empty()) response_.body.reserve(std::min(announced, kMostBytesOnTrust));
      response_.body += bytes;
      return true;
    }
    return (request_.followRedirects && isRedirect(status())) || request_.sink(bytes);
  }

  void trace(curl_infotype kind, std::string_view text) const {
    if (kind != CURLINFO_TEXT && kind != CURLINFO_HEADER_OUT && kind != CURLINFO_HEADER_IN) return;
    // A remark can quote the environment's proxy, with "user:password@" in it.
    if (kind == CURLINFO_TEXT && text.find('@') != text.npos) return;
    const char* const mark = kind == CURLINFO_TEXT ? "* " : kind == CURLINFO_HEADER_OUT ? "> " : "< ";
    while (!text.empty()) {
      const std::string_view line = text.substr(0, text.find_first_of("\r\n"));
      if (!line.empty()) request_.trace(mark + withoutSecrets(line));
      text.remove_prefix(std::min(line.size() + 1, text.size()));
    }
  }

  int drive() {
    if (curl().multi_add_handle(multi_, easy_) != CURLM_OK) return CURLE_FAILED_INIT;
    const std::stop_callback wake(request_.stop, [this] { curl().multi_wakeup(multi_); });
    int result = HttpResponse::stopped;
    while (!request_.stop.stop_requested() && !thrown_) {
      int count = 0;
      const bool works = curl().multi_perform(multi_, &count) == CURLM_OK;
      if (const CURLMsg* ended = curl().multi_info_read(multi_, &count)) {
        result = ended->data.result;
        break;
      }
      if (works && curl().multi_poll(multi_, nullptr, 0, 1000, nullptr) == CURLM_OK) continue;
      result = CURLE_FAILED_INIT;
      break;
    }
    curl().multi_remove_handle(multi_, easy_);
    return result;
  }

  void readOutcome() {
    const auto ofTunnel = static_cast<int>(info<long>(CURLINFO_HTTP_CONNECTCODE));
    response_.status = status() == 0 && ofTunnel >= 400 ? ofTunnel : status();
    if (const char* location = info<const char*>(CURLINFO_REDIRECT_URL)) response_.location = location;
    response_.proxySchemes = static_cast<unsigned>(info<long>(CURLINFO_PROXYAUTH_AVAIL)) & kAnyLogin;
    response_.total = Timeout(info<curl_off_t>(CURLINFO_TOTAL_TIME_T));
    response_.untilFirstByte = Timeout(info<curl_off_t>(CURLINFO_STARTTRANSFER_TIME_T));
    response_.untilConnected = Timeout(info<curl_off_t>(CURLINFO_CONNECT_TIME_T));
  }

  CURLM* const multi_;
  CURL* const easy_;
  const HttpRequest& request_;
  std::unique_ptr<curl_slist, CurlRelease<&CurlLibrary::slist_free_all>> headerLines_;
  HttpResponse response_;
  size_t headerBytes_ = 0;
  uint64_t bodyBytes_ = 0;
  bool tooLarge_ = false;
  std::exception_ptr thrown_;
};

HttpSession::HttpSession() = default;
HttpSession::~HttpSession() = default;

// Redirects are followed here and not by libcurl, so that every address has to pass the same tests.
HttpResponse HttpSession::perform(const HttpRequest& request) {
  auto failure = [](int result) {
    HttpResponse response;
    response.result = result;
    return response;
  };
  if (leadsNowhere(request.url)) return failure(HttpResponse::unknownHost);
  if (!CurlLibrary::load()) return failure(CURLE_FAILED_INIT);

  const Deadline deadline(request.limits.whole);
  std::string url = request.url;
  bool wasSecure = false;
  bool asGet = false, bodyLost = false;
  for (int redirects = 0; redirects <= kMostRedirects; ++redirects) {
    const Address address(url);
    if (const int objection = objectionTo(address, request, wasSecure)) return failure(objection);

    if (!handles_) handles_ = std::make_unique<Handles>();
    if (!handles_->multi || !handles_->easy) return failure(CURLE_FAILED_INIT);

    HttpResponse response = Transfer(*handles_, request).run(url, asGet, deadline.remaining());
    response.bodyLost = bodyLost;
    if (!request.followRedirects || response.result != HttpResponse::done || response.location.empty())
      return response;
    url = std::move(response.location);
    wasSecure = address.scheme == "https";
    if (asGet || response.status == 307 || response.status == 308) continue;
    asGet = true;
    bodyLost = request.body && response.status != 303;
  }
  return failure(HttpResponse::tooManyRedirects);
}

}  // namespace Quellex::platform
