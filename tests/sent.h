// For tests whose clients and servers run in one process, and communicate over the loopback network
#pragma once

#include <netinet/in.h>
#include <sys/socket.h>

// Waits until everything has arrived that this process has sent to itself. A busy machine may delay packets,
// but keeps their order, so one that is sent last arrives last.
inline void awaitWhatWasSent() {
  static const int mailbox = [] {
    const int own = socket(AF_INET, SOCK_DGRAM, 0);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof address;
    bind(own, reinterpret_cast<sockaddr*>(&address), size);
    getsockname(own, reinterpret_cast<sockaddr*>(&address), &size);
    connect(own, reinterpret_cast<sockaddr*>(&address), size);
    return own;
  }();
  char letter = 0;
  send(mailbox, &letter, sizeof letter, 0);
  recv(mailbox, &letter, sizeof letter, 0);
}
