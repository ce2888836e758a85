#pragma once

#include <functional>
#include <string>
#include <vector>

#include "engine/base/blowfish.h"
#include "engine/base/checksummed_text.h"
#include "engine/base/mutex.h"
#include "engine/base/site_settings.h"
#include "engine/update/xml_rpc_text.h"
#include "platform/test_http_server.h"

namespace Quellex {

// For tests: a rule server with the keys of a fresh installation.
class TestRuleServer {
 public:
  struct Call {
    std::string method;  // without "quellex."
    QXRpcValue parameter;

    // The number of the rule file that is asked for; 0 in other calls.
    int ruleFile() {
      return method == "getCacheFile" ? parameter.member("indexdata").member("index").asInt() + 1 : 0;
    }
  };
  // A value without a kind is answered with the status 500.
  using Answer = std::function<QXRpcValue(Call&)>;

  static QXRpcValue files(QXRpcValue::Elements entries = {}) {
    QXRpcValue array;
    array.asArray() = std::move(entries);
    return array;
  }
  static QXRpcValue inlineFile(const std::string& name, const std::string& content) {
    QXRpcValue entry;
    entry.member("fname") = name;
    entry.member("checksum") = md5Hex(content);
    entry.member("data") = QXRpcValue::Bytes(content.begin(), content.end());
    return entry;
  }
  static std::string replyWith(const QXRpcValue& value) {
    std::string text =
        "<methodResponse><params><param>" + toXml(value) + "</param></params></methodResponse>";
    BlowfishCipher().encryptInPlace(text, key());
    return platform::TestHttpServer::reply(text);
  }

  explicit TestRuleServer(Answer answer = [](Call&) { return files(); })
      : answer_(std::move(answer)), http_([this](const auto& request) { return reply(request.body); }) {}

  std::string host() const { return http_.host(); }
  const platform::TestHttpServer& http() const { return http_; }
  // Those since the last time.
  std::vector<Call> takeCalls() { return std::exchange(*calls_.write(), {}); }

 private:
  static std::string key() {
    const SiteSettings::Key16 bytes = SiteSettings().rpcKey;
    return {bytes.begin(), bytes.end()};
  }

  std::string reply(std::string text) {
    BlowfishCipher().decryptInPlace(text, key());
    size_t position = 0;
    Call call{std::string(readTagContent("<methodName>", text, position)), {}};
    call.method.erase(0, call.method.find('.') + 1);
    if (skipToTag("<param>", text, position)) fromXml(call.parameter, text, position);
    calls_.write()->push_back(call);
    const QXRpcValue value = answer_(call);
    return value.getType() == QXRpcValue::Invalid ? http_.reply("broken", 500) : replyWith(value);
  }

  const Answer answer_;
  Guarded<std::vector<Call>> calls_;
  platform::TestHttpServer http_;
};

}  // namespace Quellex
