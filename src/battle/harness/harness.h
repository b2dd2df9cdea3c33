// The developers' harness: two games on this machine play a duel against each other. A relay deals their
// cards, and forwards the messages of each game to the other one.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "battle/harness/messages.h"
#include "battle/harness/server_emulator.h"
#include "battle/harness/tcp.h"

namespace battle {

class Harness {
 public:
  // Connects the game to the relay. When the relay has dealt the cards, the harness takes the place of the
  // lobby, gives both players their hands, and calls `onDealt`.
  Harness(Game& game, bridge::LobbyConnection& lobby, std::function<void()> onDealt);
  ~Harness();

  const Deal& deal() const { return deal_; }  // empty until the relay has dealt the cards

 private:
  void Receive(const std::string& message);
  void Command(const std::vector<std::string>& fields);
  void TakeDeal(const Deal& deal);

  Game& game_;
  std::function<void()> onDealt_;  // null after the deal
  Deal deal_;
  ServerEmulator emulator_;
  TCP tcp_;
};

}  // namespace battle
