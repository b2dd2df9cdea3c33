// A wheel of twelve prizes. It is a screen, despite its name. Opened by `Navigator::showLottery`.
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

  using CardClick = std::function<void(const InventoryItem& card)>;
  // `spin_price` is in tickets. `lottery_sku` is the pack of tickets in the store; null if there is none.
  void fillup(const AllItemsDatabase& items, ItemIcons& icons, std::uint32_t spin_price,
              const std::vector<LotterySlot>& prizes, const platform::InappSKU* lottery_sku,
              CardClick on_card_click_fn);
  void showTickets(std::uint32_t amount);

  // Highlights one prize after the other, slower and slower, and stops at `prize_type`. Input is blocked
  // during the animation.
  void launchSelectionAnim(const std::string& prize_type, std::function<void()> on_finish);

  Button &btn_back = child("btn_back"), &btn_purchase = child("btn_purchase"), &btn_spin = child("btn_spin");

 private:
  struct Slot {
    Symbol& symbol;
    DisplayObject &wg_pad = symbol.child("wg_pad"), &wg_selector = symbol.child("wg_selector");
    Symbol& wg_unit_slot = symbol.child("wg_unit_slot");
    TextField& lbl_amount = symbol.child("lbl_amount");
    std::string prize_type = {};
    std::unique_ptr<InventoryItem> card = {};  // the card that can be won; null if the prize is an amount

    void highlight(bool on) const {
      wg_selector.visible = on;
      wg_pad.visible = !on;
    }
  };
  void showPrize(Slot& slot, const LotterySlot& prize, const AllItemsDatabase& items, ItemIcons& icons);
  void showAmount(Slot& slot, const LotterySlot& prize);
  void showCard(Slot& slot, ItemIcons& icons);
  void flash(Slot& slot, double seconds);
  void blink(Slot& slot, std::shared_ptr<void> input_block, std::function<void()> on_finish);

  std::array<Slot, 12> wg_slots_ = children("wg_slot");
  TextField& lbl_tickets_ = child("lbl_tickets");
  CardClick on_card_click_fn_;
};

}  // namespace lobby
