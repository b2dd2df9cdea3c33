// One of a booster's cards. It appears face down, and is then turned over.
#pragma once

#include <functional>
#include <memory>

#include "lobby/dialogs/item_icons.h"
#include "lobby/dialogs/view.h"

namespace lobby {

class BoosterCard {
  Symbol& slot_;  // initialized first, since it contains the other parts

 public:
  explicit BoosterCard(Symbol& slot) : slot_(slot) {}

  // Puts a card face down into the slot, which stays hidden until `appear` is called. The slot is empty if
  // `sku` is null.
  void fillup(ItemIcons& icons, const InventorySpecialCardSKU* sku);
  bool isEmpty() const { return !face_; }
  void appear() { slot_.visible = true; }
  bool hasAppeared() const { return slot_.visible; }

  // Shows the card so many seconds after it began to turn. The slot must not be empty.
  void turn(double seconds);
  static constexpr double back_duration = 0.3, face_duration = 0.35;  // of both halves, in seconds
  bool isFaceUp() const { return side_ == Side::face; }
  void onClick(std::function<void()> handler);  // only called once the card is face up

 private:
  enum class Side { back, turning_face, face };  // what can be seen; `turning_face` is still getting wider

  void showFace(double progress);

  std::shared_ptr<runtime::DisplayObject> face_;  // null if the slot is empty
  Side side_ = Side::back;
  runtime::DisplayObject &wg_backside_ = slot_.child("wg_backside"),
                         &wg_name_pad_ = slot_.child("wg_name_pad"),
                         &wg_face_place_ = slot_.child("wg_face_place"), &wg_flash_ = slot_.child("wg_flash");
  TextField& lbl_name_ = slot_.child("lbl_name");
};

}  // namespace lobby
