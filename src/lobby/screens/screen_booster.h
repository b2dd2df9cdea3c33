// Shows how a booster is opened, and its cards are turned over one by one. Opened by `showSpecialCards`.
#pragma once

#include <functional>
#include <vector>

#include "gui/sprite_animation.h"
#include "lobby/dialogs/item_icons.h"
#include "lobby/screens/booster_card.h"
#include "lobby/screens/screen.h"

namespace lobby {

class Screen_Booster : public Screen {
 public:
  explicit Screen_Booster(Gui& gui);
  ~Screen_Booster();
  // Puts the cards face down. One of the next two functions turns them over. `on_open` is called when all of
  // them are face up; after showAll, it is called at once and in the next frame.
  void fillup(ItemIcons& icons, const InventoryBoosterSKU& booster,
              const std::vector<const InventorySpecialCardSKU*>& cards,
              std::function<void(std::size_t card)> card_click_fn, std::function<void()> on_open);
  void startAnimation();  // opens the booster; the player can't leave until all cards are face up
  void showAll();         // turns all cards over at once, for players who have seen the animation
  void cleanup();         // call this when the player leaves the screen
  std::optional<std::string_view> title() const override;

  Button& btn_back = child("btn_back");
  DisplayObject& wg_cloth = child("wg_cloth");  // the cloth below the cards
  TextField& lbl_info = child("lbl_info");      // the headline

 private:
  bool update();

  std::array<BoosterCard, 7> cards_ = children("wg_slot");
  Symbol& wg_anim_pad_ = child("wg_anim_pad");
  std::shared_ptr<SpriteAnimation> booster_anim_;  // null while the screen is closed
  std::function<void(std::size_t)> card_click_fn_;
  std::function<void()> on_open_;
  double start_ = 0;  // when the animation began, on the game clock
};

}  // namespace lobby
