// Lets two battle modules on this machine play each other.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <string>

#include "bridge/session.h"

class Relay {
 public:
  // Each two modules that come get the decks, hands and setting of a new session. Port 0: any.
  using MakeSession = std::function<bridge::Session()>;
  Relay(std::uint16_t port, MakeSession sessions);  // throws std::runtime_error
  ~Relay();
  Relay(const Relay&) = delete;

  std::uint16_t port() const;
  void turn(int milliseconds);  // passes on what has come, or waits for something to come

 private:
  struct Module {
    int socket = -1;
    std::string partialMessage;  // of a message
    std::string unsent;          // it reads more slowly than the other one writes
    bool greeted = false;
  };

  void accept();
  void receive(int index);
  void handle(int index, const std::string& message);
  void deal();
  void send(int index, const std::string& message);
  void transmit(Module& module);
  void endDuel();

  int listener_;
  std::array<Module, 2> modules_;
  const MakeSession makeSession_;
};
