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
    : network_(application.network), turn_(application.poll.add([this] { advance(); })) {
  addrinfo wanted{}, *found = nullptr;
  wanted.ai_socktype = SOCK_STREAM;
  if (const int error = getaddrinfo(host.c_str(), std::to_string(port).c_str(), &wanted, &found)) {
    fault_ = gai_strerror(error);
    return;
  }
  socket_ = socket(found->ai_family, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
  if (socket_ < 0 || (connect(socket_, found->ai_addr, found->ai_addrlen) != 0 && errno != EINPROGRESS)) {
    fault_ = std::strerror(errno);
  }
  if (socket_ >= 0) network_.watch(socket_, true);
  freeaddrinfo(found);
}

TcpClient::~TcpClient() {
  network_.forget(socket_);
  if (socket_ >= 0) ::close(socket_);
}

void TcpClient::send(std::string_view bytes) {
  if (state_ == State::closed) return;
  unsent_ += bytes;
  if (state_ == State::open) transmit();
}

void TcpClient::advance() {
  pollfd ready{socket_, POLLIN | POLLOUT, 0};
  const int found = poll(&ready, 1, 0);
  // The server may have sent data before it closed the connection. That is read first.
  const bool isOver = !fault_.empty();
  if (isOver && (state_ == State::opening || found <= 0 || !(ready.revents & POLLIN))) return close(fault_);
  if (found <= 0) return;
  if (state_ == State::opening) return open();
  if (!isOver && ready.revents & POLLOUT) transmit();
  if (ready.revents & (POLLIN | POLLHUP | POLLERR)) receive();
}

void TcpClient::open() {
  int error = 0;
  socklen_t size = sizeof error;
  getsockopt(socket_, SOL_SOCKET, SO_ERROR, &error, &size);
  if (error != 0) return close(std::strerror(error));
  const int yes = 1;
  setsockopt(socket_, IPPROTO_TCP, TCP_NODELAY, &yes, sizeof yes);  // sends short messages without delay
  state_ = State::open;
  transmit();
  if (const auto call = opened) call();
}

void TcpClient::transmit() {
  while (!unsent_.empty()) {
    const ssize_t sent = ::send(socket_, unsent_.data(), unsent_.size(), MSG_NOSIGNAL);
    if (sent < 0) {
      if (errno != EAGAIN && errno != EINTR) fault_ = std::strerror(errno);
      break;
    }
    unsent_.erase(0, static_cast<std::size_t>(sent));
  }
  network_.watch(socket_, !unsent_.empty());
}

void TcpClient::receive() {
  char buffer[16384];
  const ssize_t size = recv(socket_, buffer, sizeof buffer, 0);
  if (size > 0) {
    if (const auto call = received) call(std::string(buffer, static_cast<std::size_t>(size)));
  } else if (size == 0) {
    close("closed by the other side");
  } else if (errno != EAGAIN && errno != EINTR) {
    close(std::strerror(errno));
  }
}

void TcpClient::close(const std::string& reason) {
  state_ = State::closed;
  network_.forget(socket_);
  turn_.remove();
  if (const auto call = closed) call(reason);
}

}  // namespace runtime
