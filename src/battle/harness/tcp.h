// The developers' harness: two battles on this machine play against each other over a relay.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "battle/harness/deal.h"
#include "runtime/tcp_client.h"
#include "runtime/timer.h"

namespace battle {

class Game;

// This game's connection to the relay. Each message is a string that ends with a line break.
class TCP {
 public:
  // `onDeal` is called once, `onMove` with the fields of each of the opponent's moves.
  TCP(Game& game, std::uint16_t port, std::function<void(const Deal&)> onDeal,
      std::function<void(const std::vector<std::string>&)> onMove);

  bool Connected() const { return client_.connected(); }
  // Sends a message, unless its first field (the event) is "null".
  void Send(const std::string& text);

 private:
  void Arrived(const std::string& bytes);
  void Recive(const std::string& message);
  void Command(const std::vector<std::string>& fields);

  Game& game_;
  runtime::TcpClient client_;
  std::function<void(const Deal&)> onDeal_;
  std::function<void(const std::vector<std::string>&)> onMove_;
  std::string partialMessage_;
  runtime::DelayedCall messageTimeout_;
};

}  // namespace battle
