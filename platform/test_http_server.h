#pragma once

#include <atomic>
#include <functional>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "platform/socket.h"

namespace Quellex::platform {

// For tests: a web server on the loopback address that says what it is told to, with a thread for
// each connection.
class TestHttpServer {
 public:
  struct Request {
    std::string head;  // request line and header lines
    std::string body;
    Socket* connection;  // for an answer that comes in pieces

    // "GET /path"
    std::string line() const { return head.substr(0, head.find(" HTTP/")); }
  };
  // Gives the bytes to send; with none the client is left waiting.
  using Answer = std::function<std::string(const Request&)>;

  static std::string reply(const std::string& body, int status = 200, const std::string& headerLines = {}) {
    return "HTTP/1.1 " + std::to_string(status) + " X\r\nContent-Length: " + std::to_string(body.size()) +
           "\r\n" + headerLines + "\r\n" + body;
  }

  explicit TestHttpServer(Answer answer) : answer_(std::move(answer)) {
    listener_.bind({kLoopbackAddress, 0});
    listener_.listen(64);
    accepting_ = std::jthread([this](std::stop_token stop) { acceptAll(stop); });
  }

  std::string host() const { return "127.0.0.1:" + std::to_string(listener_.localEndpoint().port); }
  std::string url(const std::string& path = "/") const { return "http://" + host() + path; }
  int connections() const { return connections_; }
  std::vector<Request> requests() const {
    const std::lock_guard lock(mutex_);
    return requests_;
  }

 private:
  void acceptAll(std::stop_token stop) {
    const std::stop_callback end(stop, [this] { listener_.interrupt(); });
    std::vector<std::jthread> serving;
    while (Socket connection = listener_.accept()) {
      ++connections_;
      serving.emplace_back([this, stop](Socket socket) { serve(socket, stop); }, std::move(connection));
    }
  }

  void serve(Socket& connection, std::stop_token stop) {
    const std::stop_callback end(stop, [&] { connection.interrupt(); });
    std::string text;
    auto more = [&] {
      char buffer[16384];
      const ptrdiff_t size = connection.receive(buffer, sizeof buffer);
      if (size > 0) text.append(buffer, static_cast<size_t>(size));
      return size > 0;
    };
    for (;;) {
      while (text.find("\r\n\r\n") == text.npos) {
        if (!more()) return;
      }
      Request request{text.substr(0, text.find("\r\n\r\n") + 4), {}, &connection};
      const size_t field = request.head.find("Content-Length: ");
      const size_t length = field == text.npos ? 0 : std::stoul(request.head.substr(field + 16));
      while (text.size() < request.head.size() + length) {
        if (!more()) return;
      }
      request.body = text.substr(request.head.size(), length);
      text.erase(0, request.head.size() + length);
      {
        const std::lock_guard lock(mutex_);
        requests_.push_back(request);
      }
      connection.send(answer_(request));
    }
  }

  const Answer answer_;
  Socket listener_ = Socket::tcp();
  std::atomic<int> connections_ = 0;
  mutable std::mutex mutex_;
  std::vector<Request> requests_;
  std::jthread accepting_;
};

}  // namespace Quellex::platform
