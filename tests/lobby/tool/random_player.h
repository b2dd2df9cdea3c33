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
  // How often each control was tapped, by the control's key.
  const std::map<std::string, int>& tapCounts() const { return tapCounts_; }

 private:
  std::string describe(const std::string& fault) const;
  void playWithRandomAccount();
  void doNextAction();
  void maybeCauseFailures();
  void maybeChangeDevice();
  void returnHome();
  std::optional<Control> findWayBack();

  // In the lobby
  void playInLobby();
  void tapOrType();
  void tapWhereLessonPoints();
  void pressBackKey();
  void resizeWindow();
  void tapAnyControl();
  void tap(const Control& control);
  void swipe();
  void moveMouse();
  runtime::Point randomPlace();

  // Views
  void openAnyView();
  void showOwnedCard();
  void showLibrary();
  void showRecipe();
  void showAltar();
  void showWar();
  const InventoryUnitCardSKU& anyOf(const ItemIds& cards);

  // In battles
  struct Board;
  void seekBattle();
  void seekDuel();
  void fight();
  void playBoard();
  void leaveBoard(Board board);
  void swipeOverBoard();
  void endBattle();

  // Interruptions
  double closingChance();
  double randomPause();
  void sleepAtHome();
  bool willHomeStaySame() const;
  void stopServerForAWhile();
  void lockDatabase();
  void expelFromClan();

  int pressed_ = 0;  // number of taps and other actions in the lobby
  std::map<std::string, int> tapCounts_;
};

}  // namespace lobby
