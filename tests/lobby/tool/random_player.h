// A player who presses whatever answers, in any order: whole lobbies with their game server, players of all
// kinds, accounts that change and connections that break.
#pragma once

#include "device_owner.h"
#include "sight.h"

namespace lobby {

class RandomPlayer : private DeviceOwner {
 public:
  using Options = Habits;
  explicit RandomPlayer(Options options) : DeviceOwner(std::move(options)) {}

  // What went wrong, with the presses that led to it. "": nothing
  std::string play();
  int pressed() const { return pressed_; }
  // How often he has pressed what, by its place
  const std::map<std::string, int>& tapCounts() const { return tapCounts_; }

 private:
  void visit();  // from the start of his game to its end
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

  // What happens to him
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
