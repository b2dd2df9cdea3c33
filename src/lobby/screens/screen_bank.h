// Emeralds for money, and a dragon's egg that contains a prize from time to time. Opened by
// `Navigator::showBank`.
#pragma once

#include <functional>
#include <vector>

#include "lobby/data/game_session.h"
#include "lobby/screens/screen.h"
#include "platform/inapp_purchase.h"

namespace gui {
class PageNavigationWidget;
}

namespace lobby {

class Screen_Bank : public Screen {
 public:
  explicit Screen_Bank(Gui& gui);
  std::optional<std::string_view> title() const override;

  using Products = std::vector<platform::InappSKU>;
  using Attempt = std::function<void(const platform::InappSKU& sku)>;
  using GiftInfoCallback = std::function<void(std::uint32_t size)>;  // 0 small, 1 medium, 2 big
  // Offers the products. `on_purchase_attempt` is called when the player wants to buy one, and
  // `on_gamblechest_info` when the player wants to know what its free gift contains.
  void fillup(const GameSession& session, const Products& sku_list, Attempt on_purchase_attempt,
              GiftInfoCallback on_gamblechest_info);

  void startDragonEggAnim(std::function<void()> on_finish);  // breaks the egg and shows the prize
  void hideDragonEggPrize();

  Button &btn_back = child("btn_back"), &btn_dragonegg_info = child("btn_dragonegg_info");
  Symbol& wg_dragonegg = child("wg_dragonegg");
  Button &btn_rewads = child("btn_rewads"), &btn_rewads_x2 = child("btn_rewads_x2");  // hidden by fillup

 private:
  struct Slot {
    Symbol& symbol;
    Button &btn_buy = symbol.child("btn_buy"),
           &btn_gift_info = symbol.child("wg_gacha_block.btn_gamblechest_info");
    TextField &lbl_currency = symbol.child("lbl_currency"),
              &lbl_discount = symbol.child("wg_discount.lbl_discount");
    DisplayObject &wg_discount = symbol.child("wg_discount"),
                  &wg_gacha_block = symbol.child("wg_gacha_block");
    std::array<DisplayObject*, 3> gifts{&symbol.displayObject("wg_gacha_block.wg_gamblechest_small"),
                                        &symbol.displayObject("wg_gacha_block.wg_gamblechest_medium"),
                                        &symbol.displayObject("wg_gacha_block.wg_gamblechest_big")};
    std::array<DisplayObject*, 5> heap = symbol.children("wg_heap");  // emeralds; larger packages show more
    std::size_t product_index = 0;                                    // in `active_sku_list_`
  };
  void showPage(std::size_t page);
  void showProduct(Slot& slot);
  int giftOf(std::size_t product) const;  // size of the product's free gift; -1 if it has none

  std::array<Slot, 3> wg_slots_ = children("wg_slot");
  DisplayObject &wg_broken_ = child("wg_dragonegg_broken"), &wg_glow_ = child("wg_dragonegg_glow"),
                &wg_prize_ = child("wg_dragonegg_prize");
  PageNavigationWidget& wg_pages_;
  Products active_sku_list_;
  std::vector<std::int32_t> gifts_;  // sizes of the products' free gifts; -1: no gift
  Attempt on_purchase_attempt_;
  GiftInfoCallback on_gamblechest_info_;
};

}  // namespace lobby
