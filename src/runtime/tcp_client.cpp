#include "runtime/tcp_client.h"

#include <netdb.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

#include "runtime/application.h"

namespace runtime {

TcpClient::TcpClient(Application& application, const std::string& host, std::uint16_t port)
    : network_(application.network), pollListener_(application.poll.add([this] { advance(); })) {
  addrinfo hints{}, *address = nullptr;
  hints.ai_socktype = SOCK_STREAM;
  const int lookupError = getaddrinfo(host.c_str(), std::to_string(port).c_str(), &hints, &address);
  if (lookupError != 0) {
    error_ = gai_strerror(lookupError);
    return;
  }
  socket_ = socket(address->ai_family, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
  const bool isConnecting =
      socket_ >= 0 && (connect(socket_, address->ai_addr, address->ai_addrlen) == 0 || errno == EINPROGRESS);
  if (!isConnecting) error_ = std::strerror(errno);
  if (socket_ >= 0) network_.watch(socket_, /*wantsToWrite=*/true);  // it can be written once it is open
  freeaddrinfo(address);
}

TcpClient::~TcpClient() {
  network_.stopWatching(socket_);
  if (socket_ >= 0) ::close(socket_);
}

void TcpClient::send(std::string_view bytes) {
  if (state_ == State::closed) return;
  unsent_ += bytes;
  if (state_ == State::open) sendWaiting();
}

void TcpClient::advance() {
  pollfd ready{socket_, POLLIN | POLLOUT, 0};
  const bool isReady = poll(&ready, 1, 0) > 0;
  const int events = isReady ? ready.revents : 0;

  const bool hasFailed = !error_.empty();  // when connecting or sending
  if (hasFailed) {
    // The server may have sent data before it closed the connection. All of that is read first.
    const bool hasData = state_ == State::open && (events & POLLIN);
    if (!hasData) return close(error_);
    receive();
  } else if (state_ == State::opening) {
    if (isReady) finishOpening();
  } else {
    if (events & POLLOUT) sendWaiting();
    if (events & (POLLIN | POLLHUP | POLLERR)) receive();
  }
}

void TcpClient::finishOpening() {
  int error = 0;
  socklen_t size = sizeof error;
  getsockopt(socket_, SOL_SOCKET, SO_ERROR, &error, &size);
  if (error != 0) return close(std::strerror(error));
  const int yes = 1;
  setsockopt(socket_, IPPROTO_TCP, TCP_NODELAY, &yes, sizeof yes);  // sends short messages without delay
  state_ = State::open;
  sendWaiting();                 // if this fails, the next `advance` closes the connection
  const auto callback = opened;  // a copy, because the call may destroy this object
  if (callback) callback();
}

static bool isTemporary(int error) { return error == EAGAIN || error == EINTR; }

void TcpClient::sendWaiting() {
  while (!unsent_.empty()) {
    const ssize_t numSent = ::send(socket_, unsent_.data(), unsent_.size(), MSG_NOSIGNAL);
    if (numSent < 0) {
      if (!isTemporary(errno)) error_ = std::strerror(errno);
      break;
    }
    unsent_.erase(0, static_cast<std::size_t>(numSent));
  }
  const bool wantsToWrite = !unsent_.empty();
  network_.watch(socket_, wantsToWrite);
}

void TcpClient::receive() {
  char buffer[16384];
  const ssize_t size = recv(socket_, buffer, sizeof buffer, 0);
  if (size > 0) {
    const auto callback = received;  // a copy, because the call may destroy this object
    if (callback) callback(std::string(buffer, static_cast<std::size_t>(size)));
  } else if (size == 0) {
    close("closed by the other side");
  } else if (!isTemporary(errno)) {
    close(std::strerror(errno));
  }
}

// `reason` is a copy, because the call below may destroy this object and its `error_`.
void TcpClient::close(std::string reason) {
  state_ = State::closed;
  network_.stopWatching(socket_);  // the destructor closes it
  pollListener_.remove();
  const auto callback = closed;  // a copy, because the call may destroy this object
  if (callback) callback(reason);
}

}  // namespace runtime
