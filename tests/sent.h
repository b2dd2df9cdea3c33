// For tests whose clients and servers run in one process, and communicate over the loopback network
#pragma once

#include <netinet/in.h>
#include <sys/socket.h>

// Waits until all packets have arrived that this process has sent to itself. A busy machine may delay
// packets, but keeps their order, so one that is sent last arrives last.
inline void awaitSentPackets() {
  static const int loopback = [] {
    const int socketToItself = socket(AF_INET, SOCK_DGRAM, 0);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof address;
    bind(socketToItself, reinterpret_cast<sockaddr*>(&address), size);
    getsockname(socketToItself, reinterpret_cast<sockaddr*>(&address), &size);
    connect(socketToItself, reinterpret_cast<sockaddr*>(&address), size);
    return socketToItself;
  }();
  char last = 0;
  send(loopback, &last, sizeof last, 0);
  recv(loopback, &last, sizeof last, 0);
}
