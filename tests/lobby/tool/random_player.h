// Taps all controls that respond, in random order: in whole lobbies with their game server, as players of all
// kinds, with changes of the account and broken connections.
#pragma once

#include "device_owner.h"
#include "sight.h"

namespace lobby {

class RandomPlayer : private DeviceOwner {
 public:
  using Options = Habits;
  explicit RandomPlayer(Options options) : DeviceOwner(std::move(options)) {}

  // Returns the fault with the taps that led to it; "" if there was none.
  std::string play();
  int pressed() const { return pressed_; }
  // By the control's place
  const std::map<std::string, int>& tapCounts() const { return tapCounts_; }

 private:
  void visit();  // from the start of a game to its end
  void playOn();
  void goHome();

  // In the lobby
  void act();
  void press(const Control& control);
  void swipe();
  void openAnything();
  void moveMouse();
  runtime::Point anywhere();

  // In battles
  void seekBattle();
  void fight();
  void playBoard();
  void swipeOverBoard();
  void endBattle();

  // Interruptions
  bool randomlyCloses();
  double randomPause();  // seconds
  void sleepAtHome();
  bool homeStays() const;
  void cutLine();
  void lockDatabase();
  void expel();

  int pressed_ = 0;
  std::map<std::string, int> tapCounts_;
};

}  // namespace lobby
