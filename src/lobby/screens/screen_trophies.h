// The warehouse's slots for trophy chests. Chests are locked for some time before they can be opened, and
// more slots can be bought. Opened by `Navigator::showTrophies`.
#pragma once

#include <functional>

#include "lobby/data/game_session.h"
#include "lobby/screens/screen.h"

namespace lobby {

class Screen_Trophies : public Screen {
 public:
  struct Actions {
    std::function<void(const std::string&chest)> open, speedup;
    std::function<void(std::uint32_t price)> purchase;  // the price of another slot, in emeralds
  };

  explicit Screen_Trophies(Gui& gui);
  std::optional<std::string_view> title() const override;
  void fillup(const GameSession& session, Actions actions);
  void reconstruct(const GameSession& session);  // fills all slots again; call this when one has been bought
  void update(const GameSession& session);       // once a frame
  void cleanupSlot(const std::string& chest);    // empties the slot of a chest that has been opened
  static std::uint32_t chestSpeedupPrice(const GameSession& session,
                                         const InventoryTrophy& chest);  // in keys

  Button &btn_back = child("btn_back"), &btn_add_chestkeys = child("wg_stock.btn_add_chestkeys");

 private:
  struct Slot {
    Symbol& symbol;
    DisplayObject &wg_smtrophy_icon = symbol.child("wg_smtrophy_icon"),
                  &wg_midtrophy_icon = symbol.child("wg_midtrophy_icon"),
                  &wg_bigtrophy_icon = symbol.child("wg_bigtrophy_icon"),
                  &wg_ready = symbol.child("wg_ready"), &wg_lock_icon = symbol.child("wg_lock_icon"),
                  &wg_speedup = symbol.child("wg_speedup"), &wg_unlock_slot = symbol.child("wg_unlock_slot");
    Button &btn_collect = symbol.child("btn_collect"), &btn_speedup = symbol.child("wg_speedup.btn_speedup"),
           &btn_purchase = symbol.child("wg_unlock_slot.btn_purchase");
    TextField &lbl_timer = symbol.child("wg_speedup.lbl_timer"),
              &lbl_price = symbol.child("wg_speedup.lbl_price"),
              &lbl_unlock_price = symbol.child("wg_unlock_slot.lbl_price");
    std::optional<long> shown_seconds = {};  // on `lbl_timer`; not set if the label is outdated
  };
  using Chests = std::array<std::string, 12>;  // the type of the chest in each slot; "": empty
  static Chests chestsOf(const GameSession& session);
  static void hideContents(Slot& slot);
  void offerSlot(Slot& slot, const GameSession& session, std::size_t bought);
  void showChest(Slot& slot, const InventoryTrophy& chest);
  void showTime(Slot& slot, const GameSession& session, const InventoryTrophy& chest);
  void showTimesAndKeys(const GameSession& session);

  std::array<Slot, 12> wg_slots_ = children("wg_slot");
  TextField& lbl_chestkeys_value_ = child("wg_stock.lbl_chestkeys_value");
  std::optional<std::uint32_t> shown_keys_;
  std::uint32_t unlock_price_ = 0;
  Chests chests_;  // the chests that are shown
  Actions actions_;
};

}  // namespace lobby
