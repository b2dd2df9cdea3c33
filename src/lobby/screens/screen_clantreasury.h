// Donations to the clan, and the honour that members get for them. Opened by `Navigator::showClanTreasury`.
#pragma once

#include <array>
#include <functional>

#include "lobby/screens/screen.h"

namespace lobby {

class Screen_ClanTreasury : public Screen {
 public:
  using Prices = std::array<std::uint32_t, 3>;                                    // in coins
  using Purchase = std::function<void(std::uint32_t pack, std::uint32_t price)>;  // `pack` is 0, 1 or 2

  explicit Screen_ClanTreasury(Gui& gui);
  // Offers three donations. `pending_honor` is the honour that the player hasn't collected yet.
  void fillup(const Prices& pricelist, std::uint32_t pending_honor, Purchase on_purchase_fn);
  void showPendingHonor(std::uint32_t points);  // enables the button that collects them if there are any
  std::optional<std::string_view> title() const override;

  Button &btn_back = child("btn_back"), &btn_collect = child("btn_collect");
  TextField &lbl_honor = child("lbl_honor"), &lbl_deposit = child("lbl_deposit");

 private:
  struct Slot {
    Symbol& symbol;
    Button& btn_purchase = symbol.child("btn_purchase");
    TextField &lbl_price = symbol.child("lbl_price"), &lbl_amount = symbol.child("lbl_amount");
  };
  std::array<Slot, 3> wg_slots_ = children("wg_slot");
  TextField& lbl_pending_honor_ = child("lbl_pending_honor");
  Prices pricelist_{};
  Purchase on_purchase_fn_;
};

}  // namespace lobby
