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

// Returns a player's remaining deck and hand in the text format of the battle modules: "c_a,c_b,c_b|c_c,c_d".
static std::string cardsOf(const bridge::CardCounts& counts, const std::vector<std::string>& hand) {
  std::vector<std::string> deck;
  for (const auto& kind : counts) {
    for (const bridge::CardCount& card : kind) deck.insert(deck.end(), card.count, card.id);
  }
  for (const std::string& card : hand) {
    const auto copy = std::ranges::find(deck, card);
    if (copy != deck.end()) deck.erase(copy);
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
  const auto eventsOf = [](const Module& module) {
    return static_cast<short>(module.unsent.empty() ? POLLIN : POLLIN | POLLOUT);
  };
  constexpr int ignored = -1;  // poll skips negative sockets
  const bool haveBothConnected = modules_[0].socket >= 0 && modules_[1].socket >= 0;
  std::array<pollfd, 3> polled{{{modules_[0].socket, eventsOf(modules_[0]), 0},
                                {modules_[1].socket, eventsOf(modules_[1]), 0},
                                {haveBothConnected ? ignored : listener_, POLLIN, 0}}};
  if (poll(polled.data(), polled.size(), milliseconds) <= 0) return;
  for (int i : {0, 1}) {
    // If the first module has left, receiving from it has also closed the second one's socket.
    const bool isClosed = modules_[i].socket < 0;
    if (isClosed) continue;
    if (polled[i].revents & POLLOUT) sendWaitingData(modules_[i]);
    if (polled[i].revents & ~POLLOUT) receiveFrom(i);  // there is data, or the connection has ended
  }
  if (polled[2].revents != 0) acceptModule();
}

void Relay::acceptModule() {
  const int socket = accept4(listener_, nullptr, nullptr, SOCK_CLOEXEC);
  if (socket < 0) return;
  const int yes = 1;
  setsockopt(socket, IPPROTO_TCP, TCP_NODELAY, &yes, sizeof yes);
  Module& freePlace = modules_[0].socket < 0 ? modules_[0] : modules_[1];
  freePlace.socket = socket;
}

void Relay::receiveFrom(int index) {
  char buffer[16384];
  const ssize_t size = recv(modules_[index].socket, buffer, sizeof buffer, 0);
  const bool isClosed = size <= 0;
  if (isClosed) {
    endDuel();
    return;
  }
  std::string& received = modules_[index].partialMessage;
  received.append(buffer, static_cast<std::size_t>(size));
  std::size_t end = received.find('\n');
  while (end != std::string::npos) {
    const std::string message = received.substr(0, end);
    received.erase(0, end + 1);
    handle(index, message);
    end = received.find('\n');
  }
}

void Relay::handle(int sender, const std::string& message) {
  const int receiver = 1 - sender;
  if (message.starts_with("@")) {  // the greeting that each module sends when it has connected
    modules_[sender].isReady = true;
    if (modules_[receiver].isReady) startDuel();
  } else if (message.starts_with("COMMAND*T*")) {
    // Both modules are told who begins: 0 for themselves, 1 for the opponent.
    const bool senderBegins = message.ends_with("0");
    send(sender, message);
    send(receiver, senderBegins ? "COMMAND*T*1" : "COMMAND*T*0");
  } else if (message.starts_with("COMMAND*DEBUGCARD*")) {
    // Such as COMMAND*DEBUGCARD*c_red_pirate*0*2*1*3. The receiver expects it without the side, here 0.
    std::vector<std::string> fields = split(message, "*");
    constexpr std::size_t side = 3;
    const bool changesOwnHand = fields.size() == 7 && fields[side] == "0";
    if (!changesOwnHand) return;
    fields.erase(fields.begin() + side);
    send(receiver, join(fields, "*"));
  } else if (message.starts_with("COMMAND")) {
    send(receiver, message);
  } else {
    // An event such as enemy_turn|3|c_red_pirate|2|14|1|null|null|0|null|0. Its fields are: name, turn, card,
    // the card's index, cell, whether the turn is over, drawn card, passed card, its index, result, emote.
    std::vector<std::string> fields = split(message, "|");
    const bool isEvent = fields.size() == 11;
    if (!isEvent) return;
    fields.insert(fields.end() - 1, "0");  // the receiving module expects the emote one field later
    send(receiver, join(fields, "|"));
  }
}

// Sends the cards of a new session to both modules. Each receives its own cards first.
void Relay::startDuel() {
  const bridge::Session session = makeSession_();
  const std::array cards{cardsOf(session.my_cards, session.my_hand),
                         cardsOf(session.enemy_cards, session.enemy_hand)};
  for (int i : {0, 1}) {
    const int other = 1 - i;
    const std::string numbers = std::to_string(i + 1) + "*" + std::to_string(other + 1);
    send(i, "COMMAND*DATA*" + cards[i] + "*" + cards[other] + "*" + session.map_setting + "*" + numbers);
  }
}

void Relay::send(int receiver, const std::string& message) {
  modules_[receiver].unsent += message + "\n";
  sendWaitingData(modules_[receiver]);
}

// Sends as much as the module can receive now.
void Relay::sendWaitingData(Module& module) {
  const ssize_t sent =
      ::send(module.socket, module.unsent.data(), module.unsent.size(), MSG_NOSIGNAL | MSG_DONTWAIT);
  if (sent > 0) module.unsent.erase(0, static_cast<std::size_t>(sent));
}

void Relay::endDuel() {
  for (Module& module : modules_) {
    const bool isConnected = module.socket >= 0;
    if (isConnected) {
      // Reads the remaining data first. Otherwise closing the socket would also discard messages that the
      // module hasn't received yet.
      char unread[4096];
      while (recv(module.socket, unread, sizeof unread, MSG_DONTWAIT) > 0) continue;
      close(module.socket);
    }
    module = {};
  }
}
