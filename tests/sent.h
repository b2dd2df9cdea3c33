// Clients and servers in one program talk over the machine's own network.
#pragma once

#include <netinet/in.h>
#include <sys/socket.h>

// Until all has arrived that this program has sent to itself. A full machine lets it wait for a while; but it
// keeps the order, so a letter that is sent last comes last.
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
