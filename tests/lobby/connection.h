// A phone's connection to the game server, which has a latency and can be interrupted.
#pragma once

#include <fcntl.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdint>
#include <deque>
#include <functional>
#include <list>
#include <string>

namespace lobby {

class Connection {
 public:
  double round_trip = 0;  // latency of a request and its answer, in milliseconds on the test's clock

  explicit Connection(std::uint16_t server) : server_(server), door_(socket(AF_INET, SOCK_STREAM, 0)) {
    sockaddr_in address = here(0);
    socklen_t size = sizeof address;
    bind(door_, reinterpret_cast<sockaddr*>(&address), size);
    listen(door_, 100);
    getsockname(door_, reinterpret_cast<sockaddr*>(&address), &size);
    port_ = ntohs(address.sin_port);
    fcntl(door_, F_SETFL, O_NONBLOCK);
  }
  ~Connection() {
    cut();
    for (const Call& call : silent_) hangUp(call);
    close(door_);
  }
  Connection(const Connection&) = delete;

  std::string address() const { return "http://127.0.0.1:" + std::to_string(port_); }
  // Resets all connections. New connections are also reset until `restore` is called.
  void cut() {
    is_cut_ = true;
    for (Call& call : calls_) hangUp(call);
    calls_.clear();
  }
  void restore() { is_cut_ = false; }
  // Makes the open connections stop carrying data, without either side noticing. New ones work.
  void dropSilently() { silent_.splice(silent_.end(), calls_); }

  void carry(double now) {
    for (int phone; (phone = accept(door_, nullptr, nullptr)) >= 0;) {
      Call call{phone, is_cut_ ? -1 : socket(AF_INET, SOCK_STREAM, 0)};
      const sockaddr_in address = here(server_);
      if (call.server < 0 ||
          connect(call.server, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0) {
        hangUp(call);
        continue;
      }
      const int at_once = 1;
      for (int end : {call.phone, call.server}) {
        fcntl(end, F_SETFL, O_NONBLOCK);
        setsockopt(end, IPPROTO_TCP, TCP_NODELAY, &at_once, sizeof at_once);
      }
      calls_.push_back(std::move(call));
    }
    std::erase_if(calls_, [&](Call& call) {
      const bool goes_on =
          pass(call.phone, call.server, call.out, now) && pass(call.server, call.phone, call.back, now);
      if (!goes_on) hangUp(call);
      return !goes_on;
    });
  }

 private:
  struct Piece {
    double due;
    std::string bytes;  // "" if the sender has closed the connection
  };
  using Way = std::deque<Piece>;
  struct Call {
    int phone, server;
    Way out = {}, back = {};
  };

  static sockaddr_in here(std::uint16_t port) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    address.sin_port = htons(port);
    return address;
  }
  static void hangUp(const Call& call) {
    const linger reset{1, 0};
    setsockopt(call.phone, SOL_SOCKET, SO_LINGER, &reset, sizeof reset);
    close(call.phone);
    if (call.server >= 0) close(call.server);
  }
  bool pass(int from, int to, Way& way, double now) const {
    char bytes[65536];
    while (way.empty() || !way.back().bytes.empty()) {
      const ssize_t size = recv(from, bytes, sizeof bytes, 0);
      if (size < 0 && errno == EAGAIN) break;
      way.push_back({now + round_trip / 2, std::string(bytes, std::size_t(std::max<ssize_t>(size, 0)))});
    }
    while (!way.empty() && way.front().due <= now) {
      std::string& first = way.front().bytes;
      if (first.empty()) return false;
      const ssize_t sent = send(to, first.data(), first.size(), MSG_NOSIGNAL);
      if (sent < 0) return errno == EAGAIN;
      first.erase(0, std::size_t(sent));
      if (!first.empty()) return true;
      way.pop_front();
    }
    return true;
  }

  const std::uint16_t server_;
  const int door_;
  std::uint16_t port_ = 0;
  bool is_cut_ = false;
  std::list<Call> calls_, silent_;
};

}  // namespace lobby
