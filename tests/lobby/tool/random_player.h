// A simulated player who taps all responding controls of the lobby in random order. It plays on a game
// server, switches between accounts, such as those of new players and of clan members, and loses the
// connection.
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
  // How often each control was tapped, by the control's place.
  const std::map<std::string, int>& tapCounts() const { return tapCounts_; }

 private:
  void visit();  // plays from a login to the end of the game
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
  double randomPause();  // returns a random duration of standby, in seconds
  void sleepAtHome();
  bool homeStays() const;
  void cutLine();
  void lockDatabase();
  void expel();

  int pressed_ = 0;
  std::map<std::string, int> tapCounts_;
};

}  // namespace lobby
