// A port for a test's server. It stays reserved while the server restarts, even if many tests start at the
// same time.
#pragma once

#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstdint>

class Port {
 public:
  Port() : holder_(socket(AF_INET, SOCK_STREAM, 0)) {
    const int shared = 1;
    setsockopt(holder_, SOL_SOCKET, SO_REUSEADDR, &shared, sizeof shared);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof address;
    bind(holder_, reinterpret_cast<sockaddr*>(&address), size);
    getsockname(holder_, reinterpret_cast<sockaddr*>(&address), &size);
    number = ntohs(address.sin_port);
  }
  ~Port() { close(holder_); }
  Port(const Port&) = delete;

  std::uint16_t number;

 private:
  const int holder_;
};
