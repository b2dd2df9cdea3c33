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
#include <list>
#include <string>

namespace lobby {

// Accepts the phone's connections, and forwards what they carry to the server, and back.
class Connection {
 public:
  double roundTrip = 0;  // latency of a request and its answer, in milliseconds on the test's clock

  explicit Connection(std::uint16_t serverPort)
      : serverPort_(serverPort), listener_(socket(AF_INET, SOCK_STREAM, 0)) {
    sockaddr_in address = localAddress(/*port=*/0);  // the system chooses a free port
    socklen_t size = sizeof address;
    bind(listener_, reinterpret_cast<sockaddr*>(&address), size);
    listen(listener_, 100);
    getsockname(listener_, reinterpret_cast<sockaddr*>(&address), &size);
    port_ = ntohs(address.sin_port);
    fcntl(listener_, F_SETFL, O_NONBLOCK);
  }
  ~Connection() {
    cut();
    for (const Link& link : silentLinks_) reset(link);
    close(listener_);
  }
  Connection(const Connection&) = delete;

  std::string address() const { return "http://127.0.0.1:" + std::to_string(port_); }
  // Resets all connections. New connections are also reset until `restore` is called.
  void cut() {
    isCut_ = true;
    for (const Link& link : links_) reset(link);
    links_.clear();
  }
  void restore() { isCut_ = false; }
  // Makes the open connections stop carrying data, without either side noticing. New ones work.
  void dropSilently() { silentLinks_.splice(silentLinks_.end(), links_); }

  // Forwards all data that is due. `now`: milliseconds on the test's clock
  void forwardData(double now) {
    acceptPhones();
    for (auto link = links_.begin(); link != links_.end();) {
      const bool isOpen = forward(link->phone, link->server, link->toServer, now) &&
                          forward(link->server, link->phone, link->toPhone, now);
      if (isOpen) {
        ++link;
      } else {
        reset(*link);
        link = links_.erase(link);
      }
    }
  }

 private:
  struct Packet {
    double due;         // milliseconds on the test's clock
    std::string bytes;  // "" if the sender has closed the connection
  };
  using Packets = std::deque<Packet>;  // on their way, in the order of sending
  struct Link {
    int phone, server;  // the sockets on both sides
    Packets toServer = {}, toPhone = {};
  };

  static sockaddr_in localAddress(std::uint16_t port) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    address.sin_port = htons(port);
    return address;
  }
  void acceptPhones() {
    for (int phone; (phone = accept(listener_, nullptr, nullptr)) >= 0;) {
      constexpr int noSocket = -1;
      const Link link{phone, isCut_ ? noSocket : socket(AF_INET, SOCK_STREAM, 0)};
      const bool isConnected = link.server != noSocket && connectToServer(link.server);
      if (!isConnected) {
        reset(link);
        continue;
      }
      for (const int side : {link.phone, link.server}) {
        fcntl(side, F_SETFL, O_NONBLOCK);
        const int withoutDelay = 1;
        setsockopt(side, IPPROTO_TCP, TCP_NODELAY, &withoutDelay, sizeof withoutDelay);
      }
      links_.push_back(link);
    }
  }
  bool connectToServer(int socket) const {
    const sockaddr_in address = localAddress(serverPort_);
    return connect(socket, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
  }
  static void reset(const Link& link) {
    const linger discardData{1, 0};  // closing the socket then resets the connection
    setsockopt(link.phone, SOL_SOCKET, SO_LINGER, &discardData, sizeof discardData);
    close(link.phone);
    if (link.server >= 0) close(link.server);
  }
  // Receives packets from one side, and sends those that are due to the other one. Returns false if the
  // connection has been closed.
  bool forward(int from, int to, Packets& packets, double now) const {
    char bytes[65536];
    while (packets.empty() || !packets.back().bytes.empty()) {  // until the sender closes the connection
      const ssize_t size = recv(from, bytes, sizeof bytes, 0);
      const bool nothingHasArrived = size < 0 && errno == EAGAIN;
      if (nothingHasArrived) break;
      const auto received = static_cast<std::size_t>(std::max<ssize_t>(size, 0));  // 0 after an error, too
      packets.push_back({now + roundTrip / 2, std::string(bytes, received)});
    }
    while (!packets.empty() && packets.front().due <= now) {
      std::string& data = packets.front().bytes;
      const bool isClosed = data.empty();
      if (isClosed) return false;
      const ssize_t sent = send(to, data.data(), data.size(), MSG_NOSIGNAL);
      if (sent < 0) return errno == EAGAIN;  // the rest is sent later if the receiver is only busy
      data.erase(0, static_cast<std::size_t>(sent));
      if (!data.empty()) return true;
      packets.pop_front();
    }
    return true;
  }

  const std::uint16_t serverPort_;
  const int listener_;  // the socket to which phones connect
  std::uint16_t port_ = 0;
  bool isCut_ = false;
  std::list<Link> links_, silentLinks_;
};

}  // namespace lobby
