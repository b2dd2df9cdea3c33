#include "relay.h"

#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <stdexcept>

#include "runtime/text.h"

using runtime::join, runtime::split;

// Returns a player's deck and hand in the text format of the battle modules.
static std::string cardsOf(const bridge::CardCounts& counts, const std::vector<std::string>& hand) {
  std::vector<std::string> deck;
  for (const auto& kind : counts) {
    for (const bridge::CardCount& card : kind) deck.insert(deck.end(), card.count, card.id);
  }
  for (const std::string& card : hand) {
    if (const auto copy = std::find(deck.begin(), deck.end(), card); copy != deck.end()) deck.erase(copy);
  }
  return join(deck, ",") + "|" + join(hand, ",");
}

Relay::Relay(std::uint16_t port, MakeSession makeSession)
    : listener_(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)), makeSession_(std::move(makeSession)) {
  const int yes = 1;
  setsockopt(listener_, SOL_SOCKET, SO_REUSEADDR, &yes, sizeof yes);
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_port = htons(port);
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  if (bind(listener_, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0 ||
      listen(listener_, 2) != 0) {
    const std::string reason = std::strerror(errno);
    close(listener_);
    throw std::runtime_error("port " + std::to_string(port) + ": " + reason);
  }
}

Relay::~Relay() {
  endDuel();
  close(listener_);
}

std::uint16_t Relay::port() const {
  sockaddr_in address{};
  socklen_t size = sizeof address;
  getsockname(listener_, reinterpret_cast<sockaddr*>(&address), &size);
  return ntohs(address.sin_port);
}

void Relay::turn(int milliseconds) {
  const auto events = [](const Module& module) {
    return static_cast<short>(module.unsent.empty() ? POLLIN : POLLIN | POLLOUT);
  };
  std::array<pollfd, 3> ready{{{modules_[0].socket, events(modules_[0]), 0},
                               {modules_[1].socket, events(modules_[1]), 0},
                               {-1, POLLIN, 0}}};
  if (modules_[0].socket < 0 || modules_[1].socket < 0) ready[2].fd = listener_;
  if (poll(ready.data(), ready.size(), milliseconds) <= 0) return;
  for (int i : {0, 1}) {
    if (modules_[i].socket != ready[i].fd) continue;
    if (ready[i].revents & POLLOUT) transmit(modules_[i]);
    if (ready[i].revents & ~POLLOUT) receive(i);
  }
  if (ready[2].revents != 0) accept();
}

void Relay::accept() {
  const int socket = accept4(listener_, nullptr, nullptr, SOCK_CLOEXEC);
  if (socket < 0) return;
  const int yes = 1;
  setsockopt(socket, IPPROTO_TCP, TCP_NODELAY, &yes, sizeof yes);
  modules_[modules_[0].socket < 0 ? 0 : 1].socket = socket;
}

void Relay::receive(int index) {
  char buffer[16384];
  const ssize_t size = recv(modules_[index].socket, buffer, sizeof buffer, 0);
  if (size <= 0) return endDuel();
  std::string& begun = modules_[index].partialMessage;
  begun.append(buffer, static_cast<std::size_t>(size));
  for (std::size_t end; (end = begun.find('\n')) != std::string::npos;) {
    const std::string message = begun.substr(0, end);
    begun.erase(0, end + 1);
    handle(index, message);
  }
}

void Relay::handle(int index, const std::string& message) {
  const int other = 1 - index;
  if (message.starts_with("@")) {
    modules_[index].greeted = true;
    if (modules_[other].greeted) deal();
  } else if (message.starts_with("COMMAND*T*")) {
    const bool senderBegins = message.ends_with("0");
    send(index, message);
    send(other, senderBegins ? "COMMAND*T*1" : "COMMAND*T*0");
  } else if (message.starts_with("COMMAND*DEBUGCARD*")) {
    auto fields = split(message, "*");
    // Only changes of the sender's own hand are forwarded.
    if (fields.size() != 7 || fields[3] != "0") return;
    fields.erase(fields.begin() + 3);
    send(other, join(fields, "*"));
  } else if (message.starts_with("COMMAND")) {
    send(other, message);
  } else {
    auto fields = split(message, "|");
    if (fields.size() != 11) return;
    fields.insert(fields.end() - 1, "0");  // the receiving module expects the emote one field later
    send(other, join(fields, "|"));
  }
}

void Relay::deal() {
  const bridge::Session session = makeSession_();
  const std::array cards{cardsOf(session.my_cards, session.my_hand),
                         cardsOf(session.enemy_cards, session.enemy_hand)};
  for (int i : {0, 1}) {
    const int other = 1 - i;
    send(i, "COMMAND*DATA*" + cards[i] + "*" + cards[other] + "*" + session.map_setting + "*" +
                std::to_string(i + 1) + "*" + std::to_string(other + 1));
  }
}

void Relay::send(int index, const std::string& message) {
  modules_[index].unsent += message + "\n";
  transmit(modules_[index]);
}

void Relay::transmit(Module& module) {
  const ssize_t sent =
      ::send(module.socket, module.unsent.data(), module.unsent.size(), MSG_NOSIGNAL | MSG_DONTWAIT);
  if (sent > 0) module.unsent.erase(0, static_cast<std::size_t>(sent));
}

void Relay::endDuel() {
  for (Module& module : modules_) {
    // Reads the remaining data first. Otherwise closing the socket would also discard messages that the
    // module hasn't received yet.
    char unread[4096];
    while (module.socket >= 0 && recv(module.socket, unread, sizeof unread, MSG_DONTWAIT) > 0) {
    }
    if (module.socket >= 0) close(module.socket);
    module = {};
  }
}
