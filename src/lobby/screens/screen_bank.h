// Emeralds for money, and a dragon's egg that contains a prize from time to time. Opened by
// `Navigator::showBank`.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <vector>

#include "lobby/data/game_session.h"
#include "lobby/screens/screen.h"
#include "platform/inapp_purchase.h"

namespace gui {
class PageNavigationWidget;
}

namespace lobby {

enum class GiftSize : std::uint32_t { small, medium, big };  // of the free gift that comes with a product

class Screen_Bank : public Screen {
 public:
  explicit Screen_Bank(Gui& gui);
  std::optional<std::string_view> title() const override;

  using Products = std::vector<platform::InappSKU>;
  using Attempt = std::function<void(const platform::InappSKU& sku)>;
  using GiftInfoCallback = std::function<void(GiftSize size)>;
  // Offers the products. `on_purchase_attempt` is called when the player wants to buy one, and
  // `on_gamblechest_info` when the player wants to know what its free gift contains.
  void fillup(const GameSession& session, const Products& sku_list, Attempt on_purchase_attempt,
              GiftInfoCallback on_gamblechest_info);

  void startDragonEggAnim(std::function<void()> on_finish);  // breaks the egg and shows the prize
  void hideDragonEggPrize();

  Button& btn_back = child("btn_back");
  Button& btn_dragonegg_info = child("btn_dragonegg_info");
  Symbol& wg_dragonegg = child("wg_dragonegg");
  // For rewarded ads. Hidden by fillup, until the caller knows that there is an ad
  Button& btn_rewads = child("btn_rewads");
  Button& btn_rewads_x2 = child("btn_rewads_x2");

 private:
  struct Slot {
    Symbol& symbol;
    Button& btn_buy = symbol.child("btn_buy");
    TextField& lbl_currency = symbol.child("lbl_currency");
    std::array<DisplayObject*, 5> heap = symbol.children("wg_heap");  // emeralds; larger packages show more

    DisplayObject& wg_discount = symbol.child("wg_discount");
    TextField& lbl_discount = symbol.child("wg_discount.lbl_discount");

    DisplayObject& wg_gacha_block = symbol.child("wg_gacha_block");  // the free gift
    Button& btn_gift_info = symbol.child("wg_gacha_block.btn_gamblechest_info");
    DisplayObject& wg_small_gift = symbol.child("wg_gacha_block.wg_gamblechest_small");
    DisplayObject& wg_medium_gift = symbol.child("wg_gacha_block.wg_gamblechest_medium");
    DisplayObject& wg_big_gift = symbol.child("wg_gacha_block.wg_gamblechest_big");

    std::size_t product_index = 0;      // in `active_sku_list_`
    std::optional<GiftSize> gift = {};  // not set if the product has none
  };
  void showPage(std::size_t page);
  void showProduct(Slot& slot);
  void showGift(Slot& slot);
  void showBonus(Slot& slot, const platform::InappSKU& sku);

  std::array<Slot, 3> wg_slots_ = children("wg_slot");
  DisplayObject& wg_broken_ = child("wg_dragonegg_broken");
  DisplayObject& wg_glow_ = child("wg_dragonegg_glow");
  DisplayObject& wg_prize_ = child("wg_dragonegg_prize");
  DisplayObject& wg_navigation_bar_ = child("wg_navigation_bar");
  PageNavigationWidget& wg_pages_;  // marks that turn the pages
  Products active_sku_list_;
  std::vector<std::optional<GiftSize>> gifts_;  // by product; later products have none
  Attempt on_purchase_attempt_;
  GiftInfoCallback on_gamblechest_info_;
};

}  // namespace lobby
