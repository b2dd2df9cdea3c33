// The screen of the lottery: a wheel of twelve prizes. Opened by `Navigator::showLottery`.
#pragma once

#include <functional>
#include <vector>

#include "lobby/data/game_session.h"
#include "lobby/dialogs/item_icons.h"
#include "lobby/screens/screen.h"
#include "platform/inapp_purchase.h"

namespace lobby {

// A prize. `prize_type` is the server's name for it: "coins_big" has an amount, "black_card" a card.
struct LotterySlot {
  std::string prize_type;
  std::uint32_t amount = 0;
  std::string card = {};
};

class Dialog_Lottery : public Screen {
 public:
  explicit Dialog_Lottery(Gui& gui);
  std::optional<std::string_view> title() const override;

  struct Offer {
    const std::vector<LotterySlot>& prizes;  // as many as the wheel has slots
    std::uint32_t spin_price;                // in tickets
    const platform::InappSKU* lottery_sku;   // the pack of tickets in the store; null if there is none
  };
  using CardClick = std::function<void(const InventoryItem& card)>;
  void fillup(const AllItemsDatabase& items, ItemIcons& icons, const Offer& offer,
              CardClick on_card_click_fn);
  void showTickets(std::uint32_t amount);  // how many the player has

  // Highlights one prize after the other, slower and slower, and stops at `prize_type`. Then calls
  // `on_finish`. Input is blocked during the animation.
  void launchSelectionAnim(const std::string& prize_type, std::function<void()> on_finish);

  Button& btn_back = child("btn_back");
  Button& btn_purchase = child("btn_purchase");  // buys tickets
  Button& btn_spin = child("btn_spin");

 private:
  struct Slot {
    Symbol& symbol;
    DisplayObject& wg_pad = symbol.child("wg_pad");
    DisplayObject& wg_selector = symbol.child("wg_selector");
    Symbol& wg_unit_slot = symbol.child("wg_unit_slot");
    TextField& lbl_amount = symbol.child("lbl_amount");
    std::string prize_type = {};
    std::unique_ptr<InventoryItem> card = {};  // the card that can be won; null if the prize is an amount

    void highlight(bool on) const {
      wg_selector.visible = on;
      wg_pad.visible = !on;
    }
  };
  // A running animation of the wheel
  struct Spin {
    Slot& won;
    double slots_to_pass;  // until the wheel stops at `won`
    std::function<void()> on_finish;
    std::shared_ptr<void> input_block;
    const Slot* last_flashed = nullptr;
  };

  void showTicketsForSale(const platform::InappSKU* lottery_sku);
  void showPrize(Slot& slot, const LotterySlot& prize, const AllItemsDatabase& items, ItemIcons& icons);
  void showAmount(Slot& slot, const LotterySlot& prize);
  void showCard(Slot& slot, ItemIcons& icons);

  void turnWheel(Spin& spin, double progress);
  void flash(Slot& slot, double seconds);
  static void blink(Spin& spin, double progress);

  std::array<Slot, 12> wg_slots_ = children("wg_slot");
  TextField& lbl_tickets_ = child("lbl_tickets");
  CardClick on_card_click_fn_;
};

}  // namespace lobby
