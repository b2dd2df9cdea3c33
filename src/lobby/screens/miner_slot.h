// A place for a worker in a mine.
#pragma once

#include <string>

#include "lobby/dialogs/view.h"

namespace lobby {

class GameSession;

class MinerSlot {
  Symbol& slot_;  // initialized first, since it contains the other parts

 public:
  explicit MinerSlot(Symbol& slot) : slot_(slot) {}

  // Each of these replaces what the slot has shown before.
  void showLock() { showOnly(wg_locked_); }              // until the mine has reached a higher level
  void showAssignButton() { showOnly(btn_add_friend); }  // while nobody works here
  // `worker` is the id of a friend, or InventoryBuildingMine::MINER.
  void showWorker(const GameSession& session, const std::string& worker);

  Button& btn_add_friend = slot_.child("btn_add_friend");

 private:
  void showOnly(const runtime::DisplayObject& part);
  void showFriend(const GameSession& session, const std::string& id);

  runtime::DisplayObject &wg_locked_ = slot_.child("wg_locked"), &wg_worker_ = slot_.child("wg_friend"),
                         &wg_robot_ = slot_.child("wg_friend.wg_miner");
  Symbol& wg_socialuser_ = slot_.child("wg_friend.wg_socialuser");
};

}  // namespace lobby
