// Lets two battle modules on this machine play each other.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <string>

#include "bridge/session.h"

class Relay {
 public:
  using MakeSession = std::function<bridge::Session()>;
  // `makeSession` is called for each pair of battle modules that connects. Both receive the decks, hands and
  // setting of its session. Port 0 means any free port.
  Relay(std::uint16_t port, MakeSession makeSession);  // throws std::runtime_error
  ~Relay();
  Relay(const Relay&) = delete;

  std::uint16_t port() const;
  void turn(int milliseconds);  // forwards received messages; waits at most this long for the first one

 private:
  struct Module {
    int socket = -1;
    std::string partialMessage;
    std::string unsent;    // data that this module was too slow to receive
    bool isReady = false;  // has sent its greeting
  };

  static short awaitedEvents(const Module& module);
  void acceptModule();
  void receiveFrom(int index);
  void handle(int sender, const std::string& message);
  void forwardCardChange(int receiver, const std::string& message);
  void forwardEvent(int receiver, const std::string& message);
  void startDuel();
  void send(int receiver, const std::string& message);
  static void sendWaitingData(Module& module);
  void endDuel();

  int listener_;
  std::array<Module, 2> modules_;
  const MakeSession makeSession_;
};
