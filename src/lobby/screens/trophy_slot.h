// One of the warehouse's slots for trophy chests.
#pragma once

#include <optional>
#include <string_view>

#include "lobby/dialogs/view.h"

namespace lobby {

class GameSession;
class InventoryTrophy;

class TrophySlot {
  Symbol& slot_;  // initialized first, since it contains the other parts

 public:
  explicit TrophySlot(Symbol& slot) : slot_(slot) {}

  // Each of these replaces what the slot has shown before.
  void showNothing() { show(Content::nothing); }
  void showLock() { show(Content::lock); }  // for slots that can't be bought yet
  void showOffer(std::uint32_t price);      // sells the slot for this many emeralds
  // Shows the chest, and the time until it can be opened. Has to be called once a frame.
  void showChest(const GameSession& session, const InventoryTrophy& chest);
  void expireTexts() { shown_seconds_.reset(); }  // `showChest` then sets them, even within the same second

  Button& btn_collect = slot_.child("btn_collect");                   // opens the chest
  Button& btn_speedup = slot_.child("wg_speedup.btn_speedup");        // offers to do so before its time
  Button& btn_purchase = slot_.child("wg_unlock_slot.btn_purchase");  // buys the slot

 private:
  enum class Content { nothing, lock, offer, waiting_chest, ready_chest };
  void show(Content content, std::string_view chest_type = "");
  void showTime(const GameSession& session, const InventoryTrophy& chest, double seconds_left);

  runtime::DisplayObject &wg_smtrophy_icon_ = slot_.child("wg_smtrophy_icon"),
                         &wg_midtrophy_icon_ = slot_.child("wg_midtrophy_icon"),
                         &wg_bigtrophy_icon_ = slot_.child("wg_bigtrophy_icon"),
                         &wg_lock_icon_ = slot_.child("wg_lock_icon"),
                         &wg_unlock_slot_ = slot_.child("wg_unlock_slot"),
                         &wg_speedup_ = slot_.child("wg_speedup"), &wg_ready_ = slot_.child("wg_ready");
  TextField &lbl_unlock_price_ = slot_.child("wg_unlock_slot.lbl_price"),
            &lbl_timer_ = slot_.child("wg_speedup.lbl_timer"),
            &lbl_price_ = slot_.child("wg_speedup.lbl_price");
  std::optional<std::uint32_t> shown_price_;  // of the slot
  std::optional<long> shown_seconds_;         // on `lbl_timer_`; not set if the label is outdated
};

// Returns how many keys it costs to open the chest now.
std::uint32_t chestSpeedupPrice(const GameSession& session, const InventoryTrophy& chest);

}  // namespace lobby
