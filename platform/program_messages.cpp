#include "platform/program_messages.h"

#include <errno.h>
#include <fcntl.h>
#include <poll.h>
#include <string.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <array>

#include "platform/socket.h"
#include "platform/user_folder.h"

// One connection carries one message. SOCK_SEQPACKET keeps its bounds, so a packet is a byte that
// says whether the sender waits, the number in four bytes (lowest first) and the name; the answer is
// four bytes. The socket stands in a folder that only its user may enter.
namespace Quellex::platform {

namespace {

constexpr char kSend = 's';
constexpr char kPost = 'p';
constexpr size_t kHeadSize = 5;
constexpr int kBacklog = 64;
// A sender writes right after it has connected; one that was stopped in between holds up the others
// no longer than this.
constexpr Timeout kSenderPatience = std::chrono::seconds(1);

std::string pathFor(std::string_view className, std::string_view ending) {
  const std::string folder = runtimeFolder();
  if (folder.empty()) return folder;
  return (folder + "/" + fileNameFor(className)).append(ending);
}

// Calls bind(2) or connect(2) for a socket's path. An address holds no more than 107 bytes; a longer
// path is reached through an open descriptor of its folder.
template <typename Call>
bool withAddress(const std::string& path, Call call) {
  sockaddr_un address{};
  address.sun_family = AF_UNIX;
  std::string shortPath = path;
  Descriptor folder;
  if (path.size() >= sizeof address.sun_path) {
    const size_t slash = path.rfind('/');
    folder = Descriptor(::open(path.substr(0, slash).c_str(), O_PATH | O_CLOEXEC));
    shortPath = "/proc/self/fd/" + std::to_string(folder.get()) + path.substr(slash);
  }
  if (shortPath.size() >= sizeof address.sun_path) {
    errno = ENAMETOOLONG;
    return false;
  }
  memcpy(address.sun_path, shortPath.data(), shortPath.size());
  return call(reinterpret_cast<const sockaddr*>(&address), socklen_t{sizeof address}) == 0;
}

void putNumber(char* bytes, int32_t number) {
  for (int i = 0; i < 4; ++i) bytes[i] = static_cast<char>(static_cast<uint32_t>(number) >> (8 * i));
}

int32_t getNumber(const char* bytes) {
  uint32_t number = 0;
  for (int i = 0; i < 4; ++i) number |= uint32_t{static_cast<unsigned char>(bytes[i])} << (8 * i);
  return static_cast<int32_t>(number);
}

bool isOwnUser(int connection) {
  ucred peer{};
  socklen_t size = sizeof peer;
  return ::getsockopt(connection, SOL_SOCKET, SO_PEERCRED, &peer, &size) == 0 && peer.uid == ::geteuid();
}

ssize_t receivePacket(int connection, char* buffer, size_t size, Timeout timeout) {
  std::array watched{Watched{.descriptor = connection}};
  if (waitForAny(watched, timeout) != 1) return -1;
  return ::recv(connection, buffer, size, MSG_DONTWAIT);
}

// An open connection to the receiver that has taken the message.
Descriptor deliver(std::string_view className, const ProgramMessage& message, char kind, Timeout timeout) {
  const std::string path = pathFor(className, ".messages");
  if (path.empty() || message.name.size() > ProgramMessage::kLongestName) return {};

  // A full queue of connections refuses a socket that may not wait.
  const int waits = timeout == Timeout::zero() ? SOCK_NONBLOCK : 0;
  Descriptor connection(::socket(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC | waits, 0));
  if (waits == 0 && timeout != kForever) {
    const timeval limit{.tv_sec = timeout.count() / 1'000'000, .tv_usec = timeout.count() % 1'000'000};
    ::setsockopt(connection.get(), SOL_SOCKET, SO_SNDTIMEO, &limit, sizeof limit);
  }
  const auto connectTo = [&](const sockaddr* address, socklen_t size) {
    return ::connect(connection.get(), address, size);
  };
  if (!withAddress(path, connectTo)) return {};

  std::string packet(kHeadSize, kind);
  putNumber(packet.data() + 1, message.number);
  packet += message.name;
  const ssize_t sent = ::send(connection.get(), packet.data(), packet.size(), MSG_NOSIGNAL);
  return sent == static_cast<ssize_t>(packet.size()) ? std::move(connection) : Descriptor();
}

void handleConnection(int connection, const MessageBox::Handler& handler) {
  std::array<char, kHeadSize + ProgramMessage::kLongestName> packet;
  if (!isOwnUser(connection)) return;
  const ssize_t size = receivePacket(connection, packet.data(), packet.size(), kSenderPatience);
  if (size < static_cast<ssize_t>(kHeadSize)) return;

  const ProgramMessage message{.name = std::string(packet.data() + kHeadSize, packet.data() + size),
                               .number = getNumber(packet.data() + 1)};
  std::array<char, 4> answer;
  putNumber(answer.data(), handler(message));
  if (packet[0] == kSend) ::send(connection, answer.data(), answer.size(), MSG_NOSIGNAL | MSG_DONTWAIT);
}

}  // namespace

MessageBox::MessageBox(FileLock lock, std::string socketPath, Descriptor listener)
    : lock_(std::move(lock)), socketPath_(std::move(socketPath)), listener_(std::move(listener)) {}

std::unique_ptr<MessageBox> MessageBox::open(std::string_view className) {
  const std::string path = pathFor(className, ".messages");
  if (path.empty()) return nullptr;
  FileLock lock = FileLock::tryAcquire(pathFor(className, ".receiver"));
  if (!lock) {
    if (errno == EAGAIN) errno = EADDRINUSE;
    return nullptr;
  }

  // A receiver that was killed left its socket behind.
  ::unlink(path.c_str());
  Descriptor listener(::socket(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
  const auto bindTo = [&](const sockaddr* address, socklen_t size) {
    return ::bind(listener.get(), address, size);
  };
  if (!withAddress(path, bindTo) || ::listen(listener.get(), kBacklog) != 0) return nullptr;
  return std::unique_ptr<MessageBox>(new MessageBox(std::move(lock), path, std::move(listener)));
}

MessageBox::~MessageBox() {
  ::unlink(socketPath_.c_str());
  listener_.reset();
  lock_.removeAndRelease();
}

void MessageBox::run(const Handler& handler) {
  std::array watched{Watched{.descriptor = listener_.get()}, Watched{.descriptor = wakeUp_.descriptor()}};
  while (!quit_) {
    waitForAny(watched);
    if (quit_) return;
    const Descriptor connection(::accept4(listener_.get(), nullptr, nullptr, SOCK_CLOEXEC));
    if (connection) handleConnection(connection.get(), handler);
  }
}

void MessageBox::quit() {
  quit_ = true;
  wakeUp_.wake();
}

bool hasReceiver(std::string_view className) {
  const std::string path = pathFor(className, ".receiver");
  return !path.empty() && FileLock::isHeld(path);
}

std::optional<int32_t> sendMessage(std::string_view className, const ProgramMessage& message,
                                   Timeout timeout) {
  const Deadline deadline(timeout);
  const Descriptor connection = deliver(className, message, kSend, timeout);
  std::array<char, 4> answer;
  if (!connection) return std::nullopt;
  const ssize_t size = receivePacket(connection.get(), answer.data(), answer.size(), deadline.remaining());
  if (size != static_cast<ssize_t>(answer.size())) return std::nullopt;
  return getNumber(answer.data());
}

bool postMessage(std::string_view className, const ProgramMessage& message) {
  return static_cast<bool>(deliver(className, message, kPost, Timeout::zero()));
}

}  // namespace Quellex::platform
