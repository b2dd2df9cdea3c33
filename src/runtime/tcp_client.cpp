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

// Begins to connect. If that fails, `error_` is set, and `advance` reports it in the next turn.
TcpClient::TcpClient(Application& application, const std::string& host, std::uint16_t port)
    : network_(application.network), pollListener_(application.poll.add([this] { advance(); })) {
  addrinfo hints{};
  hints.ai_socktype = SOCK_STREAM;
  addrinfo* address = nullptr;
  const std::string portText = std::to_string(port);
  const int lookupError = getaddrinfo(host.c_str(), portText.c_str(), &hints, &address);
  if (lookupError != 0) {
    error_ = gai_strerror(lookupError);
    return;
  }

  socket_ = socket(address->ai_family, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, /*protocol=*/0);
  const bool hasSocket = socket_ >= 0;
  int result = -1;  // 0 if the connection is already open
  if (hasSocket) result = connect(socket_, address->ai_addr, address->ai_addrlen);
  const bool isConnecting = result == 0 || errno == EINPROGRESS;
  if (!isConnecting) error_ = std::strerror(errno);
  if (hasSocket) network_.watch(socket_, /*wantsToWrite=*/true);  // it can be written once it is open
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
  pollfd request{.fd = socket_, .events = POLLIN | POLLOUT, .revents = 0};
  const bool isReady = poll(&request, /*nfds=*/1, /*timeout=*/0) > 0;
  const int events = isReady ? request.revents : 0;  // what can be done without waiting

  const bool hasFailed = !error_.empty();  // when connecting or sending
  if (hasFailed) {
    // The server may have sent data before it closed the connection. All of that is read first.
    const bool hasData = state_ == State::open && (events & POLLIN);
    if (!hasData) return close(error_);
    receive();
  } else if (state_ == State::opening) {
    if (isReady) finishOpening();
  } else {
    const bool canSend = events & POLLOUT;
    const bool canReceive = events & (POLLIN | POLLHUP | POLLERR);  // or the connection has ended
    if (canSend) sendWaiting();
    if (canReceive) receive();
  }
}

// Called when the system has opened the connection or has failed to.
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

// Whether the same call may succeed later.
static bool isTemporary(int error) { return error == EAGAIN || error == EINTR; }

// Sends as much of `unsent_` as the system accepts now.
void TcpClient::sendWaiting() {
  while (!unsent_.empty()) {
    const ssize_t numSent = ::send(socket_, unsent_.data(), unsent_.size(), MSG_NOSIGNAL);
    const bool hasFailed = numSent < 0;
    if (hasFailed) {
      if (!isTemporary(errno)) error_ = std::strerror(errno);
      break;
    }
    unsent_.erase(0, static_cast<std::size_t>(numSent));
  }
  const bool wantsToWrite = !unsent_.empty();
  network_.watch(socket_, wantsToWrite);
}

// Passes the next bytes to the callback. Closes the connection if the server has closed it or it has failed.
void TcpClient::receive() {
  char buffer[16384];
  const ssize_t size = recv(socket_, buffer, sizeof buffer, /*flags=*/0);
  if (size > 0) {
    const std::string bytes(buffer, static_cast<std::size_t>(size));
    const auto callback = received;  // a copy, because the call may destroy this object
    if (callback) callback(bytes);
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
