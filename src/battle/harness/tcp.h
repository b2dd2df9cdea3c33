// A game's connection to the relay of the developers' harness. Each message is a line of text.
#pragma once

#include <functional>
#include <string>

#include "runtime/tcp_client.h"
#include "runtime/timer.h"

namespace battle {

class Game;

class TCP {
 public:
  // Connects to the relay on this machine. Calls `onMessage` for each message until the battle has ended.
  TCP(Game& game, std::uint16_t port, std::function<void(const std::string& message)> onMessage);

  bool Connected() const { return client_.connected(); }
  void Send(const std::string& message);  // only logs the message if there is no connection

 private:
  void Recive(const std::string& bytes);  // receives bytes, and finds the messages in them
  void EndMessageAfterSilence();
  void Handle(const std::string& message);

  Game& game_;
  const std::function<void(const std::string& message)> onMessage_;
  std::string partialMessage_;  // its end hasn't arrived yet
  runtime::DelayedCall messageTimeout_;
  runtime::TcpClient client_;
};

}  // namespace battle
