// Battles that need no server while they last: the first lesson's duel, practice and missions.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>

#include "runtime/record.h"

namespace gui {
class Button;
}

namespace lobby {

class Client;
class Dialog_PracticeVictory;

class LocalBattles {
 public:
  explicit LocalBattles(Client& client);

  void launchTutorialDuel();
  void launchPractice();  // a battle against the player's own deck, if it is complete

  // The long lesson has three missions, counted from 0. A defeat counts like a victory.
  std::optional<unsigned> nextMission() const;  // not set if the lesson isn't running, or if all are over
  void launchMission(unsigned mission);

 private:
  void fetchPracticeReward();
  void showPracticeReward(const runtime::Record& answer);
  void closeAndOpenOnClick(gui::Button& button, Dialog_PracticeVictory& dialog, std::function<void()> open);

  Client& client_;
  std::uint32_t practice_coins_ = 0;  // shown by the open dialog; 0 if none is open
};

}  // namespace lobby
