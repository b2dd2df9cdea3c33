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
  for (const std::vector<bridge::CardCount>& cardsOfOneKind : counts) {
    for (const bridge::CardCount& card : cardsOfOneKind) {
      deck.insert(deck.end(), card.count, card.id);  // once for each copy
    }
  }
  // `counts` includes the cards that are already in the hand.
  for (const std::string& card : hand) {
    const auto copy = std::ranges::find(deck, card);
    if (copy != deck.end()) deck.erase(copy);
  }
  return join(deck, ",") + "|" + join(hand, ",");
}

Relay::Relay(std::uint16_t port, MakeSession makeSession)
    : listener_(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)), makeSession_(std::move(makeSession)) {
  const int yes = 1;
  setsockopt(listener_, SOL_SOCKET, SO_REUSEADDR, &yes, sizeof yes);  // allows a restart on the same port

  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_port = htons(port);
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);  // only accepts connections from this machine
  const auto* const genericAddress = reinterpret_cast<const sockaddr*>(&address);
  constexpr int mostWaiting = 2;  // connections that haven't been accepted yet
  const bool isBound = bind(listener_, genericAddress, sizeof address) == 0;
  const bool isListening = isBound && listen(listener_, mostWaiting) == 0;
  if (isListening) return;

  const std::string reason = std::strerror(errno);
  close(listener_);
  throw std::runtime_error("port " + std::to_string(port) + ": " + reason);
}

Relay::~Relay() {
  endDuel();
  close(listener_);
}

// Asks the system, since the relay may have been given any free port.
std::uint16_t Relay::port() const {
  sockaddr_in address{};
  socklen_t size = sizeof address;
  getsockname(listener_, reinterpret_cast<sockaddr*>(&address), &size);
  return ntohs(address.sin_port);
}

void Relay::turn(int milliseconds) {
  // Waits until a module has sent something, until one can receive unsent data, or until a new one connects.
  const bool haveBothConnected = modules_[0].socket >= 0 && modules_[1].socket >= 0;
  constexpr int ignored = -1;  // poll skips negative sockets
  const int listener = haveBothConnected ? ignored : listener_;
  std::array<pollfd, 3> polled{{{modules_[0].socket, awaitedEvents(modules_[0]), 0},
                                {modules_[1].socket, awaitedEvents(modules_[1]), 0},
                                {listener, POLLIN, 0}}};
  const int numReady = poll(polled.data(), polled.size(), milliseconds);
  if (numReady <= 0) return;

  for (int i : {0, 1}) {
    // If the first module has left, receiving from it has also closed the second one's socket.
    const bool isClosed = modules_[i].socket < 0;
    if (isClosed) continue;

    const bool canSend = polled[i].revents & POLLOUT;
    if (canSend) sendWaitingData(modules_[i]);
    const bool hasDataOrHasLeft = polled[i].revents & ~POLLOUT;
    if (hasDataOrHasLeft) receiveFrom(i);
  }
  const bool isModuleConnecting = polled[2].revents != 0;
  if (isModuleConnecting) acceptModule();
}

// Returns the events for which `poll` waits: data from the module, and room for data that is still unsent.
short Relay::awaitedEvents(const Module& module) {
  if (module.unsent.empty()) return POLLIN;
  return POLLIN | POLLOUT;
}

// Called when a battle module connects. `turn` only lets modules connect while one of the two places is free.
void Relay::acceptModule() {
  const int socket = accept4(listener_, nullptr, nullptr, SOCK_CLOEXEC);
  if (socket < 0) return;  // the module has already left
  const int yes = 1;
  setsockopt(socket, IPPROTO_TCP, TCP_NODELAY, &yes, sizeof yes);  // sends short messages at once

  const bool isFirstPlaceFree = modules_[0].socket < 0;
  Module& freePlace = isFirstPlaceFree ? modules_[0] : modules_[1];
  freePlace.socket = socket;
}

// Receives data from a module, and handles the messages that are complete. Each message is a line.
void Relay::receiveFrom(int index) {
  char buffer[16384];
  const ssize_t size = recv(modules_[index].socket, buffer, sizeof buffer, 0);
  const bool hasLeft = size <= 0;
  if (hasLeft) {
    endDuel();
    return;
  }

  std::string& received = modules_[index].partialMessage;
  received.append(buffer, static_cast<std::size_t>(size));
  while (true) {
    const std::size_t end = received.find('\n');
    if (end == std::string::npos) return;  // the rest of the message will follow
    const std::string message = received.substr(0, end);
    received.erase(0, end + 1);
    handle(index, message);
  }
}

// Forwards a module's message to the other one, in the form in which that one expects it.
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
    forwardCardChange(receiver, message);
  } else if (message.starts_with("COMMAND")) {
    send(receiver, message);
  } else {
    forwardEvent(receiver, message);
  }
}

// Called when a developer has replaced a card in a hand, such as by COMMAND*DEBUGCARD*c_red_pirate*0*2*1*3.
// The receiver expects this without the side, here 0.
void Relay::forwardCardChange(int receiver, const std::string& message) {
  std::vector<std::string> fields = split(message, "*");
  constexpr std::size_t side = 3;
  const bool changesOwnHand = fields.size() == 7 && fields[side] == "0";
  if (!changesOwnHand) return;
  fields.erase(fields.begin() + side);
  send(receiver, join(fields, "*"));
}

// Forwards an event such as enemy_turn|3|c_red_pirate|2|14|1|null|null|0|null|0. Its fields are: name, turn,
// card, the card's index, cell, whether the turn is over, drawn card, passed card, its index, result, emote.
void Relay::forwardEvent(int receiver, const std::string& message) {
  std::vector<std::string> fields = split(message, "|");
  const bool isEvent = fields.size() == 11;
  if (!isEvent) return;
  const auto emote = fields.end() - 1;
  fields.insert(emote, "0");  // the receiving module expects the emote one field later
  send(receiver, join(fields, "|"));
}

// Sends the cards of a new session to both modules. Each receives its own cards first.
void Relay::startDuel() {
  const bridge::Session session = makeSession_();
  const std::array cards{cardsOf(session.my_cards, session.my_hand),
                         cardsOf(session.enemy_cards, session.enemy_hand)};
  for (int i : {0, 1}) {
    const int opponent = 1 - i;
    const std::string id = std::to_string(i + 1);  // 1 or 2
    const std::string opponentsId = std::to_string(opponent + 1);
    send(i, "COMMAND*DATA*" + cards[i] + "*" + cards[opponent] + "*" + session.map_setting + "*" + id + "*" +
                opponentsId);
  }
}

void Relay::send(int receiver, const std::string& message) {
  modules_[receiver].unsent += message + "\n";
  sendWaitingData(modules_[receiver]);
}

// Sends as much as the module can receive now.
void Relay::sendWaitingData(Module& module) {
  const std::string& data = module.unsent;
  const ssize_t sent = ::send(module.socket, data.data(), data.size(), MSG_NOSIGNAL | MSG_DONTWAIT);
  if (sent > 0) module.unsent.erase(0, static_cast<std::size_t>(sent));
}

// Closes both connections. New modules can connect afterwards.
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
