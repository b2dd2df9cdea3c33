// The trophy chests in the warehouse, and the player's keys. More slots for chests can be bought. Opened by
// `Navigator::showTrophies`.
#pragma once

#include <functional>

#include "lobby/screens/screen.h"
#include "lobby/screens/trophy_slot.h"

namespace lobby {

class Screen_Trophies : public Screen {
 public:
  struct Actions {
    std::function<void(const std::string& chest)> open;     // the id of a chest whose time is over
    std::function<void(const std::string& chest)> speedup;  // offers to open it before its time
    std::function<void(std::uint32_t price)> purchase;      // the price of another slot, in emeralds
  };

  explicit Screen_Trophies(Gui& gui);
  std::optional<std::string_view> title() const override;
  void fillup(const GameSession& session, Actions actions);
  void update(const GameSession& session);     // once a frame, or to show a new slot at once
  void cleanupSlot(const std::string& chest);  // empties the slot of a chest that has been opened

  Button& btn_back = child("btn_back");
  Button& btn_add_chestkeys = child("wg_stock.btn_add_chestkeys");

 private:
  void updateSlots(const GameSession& session);

  std::array<TrophySlot, 12> wg_slots_ = children("wg_slot");
  TextField& lbl_chestkeys_value_ = child("wg_stock.lbl_chestkeys_value");
  std::optional<std::uint32_t> shown_keys_;
  std::uint32_t slot_price_ = 0;  // of the next slot that can be bought
  Actions actions_;
};

}  // namespace lobby
