/*
 * Takes one card slot through a fixed cycle. `fillup` resets it to a hidden back with the new face
 * beneath, and `turn` computes each frame from the time passed, not from the previous frame.
 * `side_` only moves forward until the next `fillup`, so callers pass growing times and stop when
 * the card is face up.
 */
#include "lobby/screens/booster_card.h"

#include <algorithm>

#include "core/easing.h"

namespace lobby {

void BoosterCard::fillup(ItemIcons& icons, const InventorySpecialCardSKU* sku) {
  // Undoes what the previous booster's animation has changed.
  slot_.removeChild("frontside");
  // Cleared before the null check below, so that an empty slot doesn't keep the previous card.
  face_ = nullptr;
  side_ = Side::back;
  wg_backside_.scaleX = 1;
  wg_backside_.visible = true;
  lbl_name_.visible = false;
  wg_name_pad_.visible = false;
  slot_.visible = false;
  slot_.setClickable(false);
  slot_.filters.clear();
  if (!sku) {
    slot_.alpha = 0.4;
    slot_.filters.push_back(slot_.gui.looks.filter_desat100);
    return;
  }

  slot_.alpha = 1;
  // Measured in the slot's coordinates, because the face becomes a child of the slot.
  const runtime::Rectangle place = wg_face_place_.getBounds(&slot_);
  const InventorySpecialCard card(*sku);
  face_ = icons.createIcon(*sku, place.width, place.height, &card);
  face_->visible = false;
  const runtime::Point center = place.center();
  constexpr int behind_others = 0;  // index among the slot's children
  slot_.addChild(face_, "frontside", center.x, center.y, behind_others);
  lbl_name_.setText(sku->name);
}

void BoosterCard::turn(double seconds) {
  ASSERT(face_, "the slot is empty");
  if (side_ == Side::face) return;

  // First, the back gets narrower.
  if (seconds < back_duration) {
    const double progress = std::max(seconds, 0.0) / back_duration;
    wg_backside_.scaleX = core::easing::circ_in(1 - progress);
    return;
  }
  // Entered once per card, on the first call from 0.3 s on, so the sound can't repeat. If that
  // call already comes at 0.65 s or later, the face appears at full width silently.
  if (side_ == Side::back) {
    side_ = Side::turning_face;
    wg_backside_.visible = false;
    face_->visible = true;
    const bool is_skipped = seconds >= back_duration + face_duration;
    if (!is_skipped) slot_.gui.sounds.Play("restocking");
  }
  const double progress = std::min((seconds - back_duration) / face_duration, 1.0);
  showFace(progress);
}

// Then the face gets wider, with a flash. `progress` is from 0 to 1.
void BoosterCard::showFace(double progress) {
  // The full width is `scaleY`, not 1, since the icon may have been scaled to fit its place.
  face_->scaleX = face_->scaleY * core::easing::circ_out(progress);
  const double flash_scale = 0.6 + 0.5 * progress;
  wg_flash_.visible = progress < 1;
  wg_flash_.alpha = 1 - progress * progress;
  wg_flash_.scaleX = flash_scale;
  wg_flash_.scaleY = flash_scale;
  if (progress < 1) return;

  lbl_name_.visible = true;
  wg_name_pad_.visible = true;
  slot_.setClickable(true);
  side_ = Side::face;
}

void BoosterCard::onClick(std::function<void()> handler) { slot_.onClick(std::move(handler)); }

}  // namespace lobby
