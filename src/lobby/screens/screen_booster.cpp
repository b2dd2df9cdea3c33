#include "lobby/screens/screen_booster.h"

#include <algorithm>

#include "core/easing.h"
#include "gui/gui.h"

namespace lobby {

// In seconds: the pause between two cards that appear, and both halves of turning a card over
static constexpr double slot_delay = 0.1, back_duration = 0.3, face_duration = 0.35;
static constexpr char animation_task[] = "booster opening";

Screen_Booster::Screen_Booster(Gui& gui) : Screen(gui, "asset_dlg_booster_content") {
  for (std::size_t i = 0; i < slots_.size(); ++i) {
    slots_[i].symbol.onClick([this, i] { card_click_fn_(i); });
  }
}

Screen_Booster::~Screen_Booster() { gui.loop.task.stop(animation_task); }

std::optional<std::string_view> Screen_Booster::title() const { return gui.language.tr("БУСТЕР", "BOOSTER"); }

void Screen_Booster::fillup(ItemIcons& icons, const InventoryBoosterSKU& booster,
                            const std::vector<const InventorySpecialCardSKU*>& cards,
                            std::function<void(std::size_t)> card_click_fn, std::function<void()> on_open) {
  card_click_fn_ = std::move(card_click_fn);
  on_open_ = std::move(on_open);
  lbl_info.setText(gui.language.tr("Вы открыли «%1» и получили следующие карты:",
                                   "You've opened '%1' and got these cards:", {booster.name}));
  lbl_info.visible = false;
  for (std::size_t i = 0; i < slots_.size(); ++i) {
    const InventorySpecialCardSKU* card = i < cards.size() ? cards[i] : nullptr;
    fillSlot(slots_[i], icons, card);
  }
  startAnimation();
}

// Puts the card face down into a slot that isn't visible yet. If `sku` is null, the slot is shown as empty.
void Screen_Booster::fillSlot(Slot& slot, ItemIcons& icons, const InventorySpecialCardSKU* sku) {
  // Undoes what the previous booster's animation has changed.
  slot.symbol.removeChild("frontside");
  slot.face = nullptr;
  slot.wg_backside.scaleX = 1;
  slot.wg_backside.visible = true;
  slot.lbl_name.visible = false;
  slot.wg_name_pad.visible = false;
  slot.symbol.visible = false;
  slot.symbol.setClickable(false);
  slot.symbol.filters.clear();
  if (!sku) {
    slot.symbol.alpha = 0.4;
    slot.symbol.filters.push_back(gui.looks.filter_desat100);
    return;
  }

  slot.symbol.alpha = 1;
  const runtime::Rectangle place = slot.wg_face_place.getBounds(&slot.symbol);
  const InventorySpecialCard card(*sku);
  slot.face = icons.createIcon(*sku, place.width, place.height, &card);
  slot.face->visible = false;
  const runtime::Point center = place.center();
  constexpr int behind_others = 0;  // index among the slot's children
  slot.symbol.addChild(slot.face, "frontside", center.x, center.y, behind_others);
  slot.lbl_name.setText(sku->name);
}

void Screen_Booster::startAnimation() {
  cleanup();  // ends the previous animation
  const std::string layout = gui.application.readText("assets/gui/asset_booster_anim_png.layout");
  const std::vector pictures{gui.picture("asset_booster_anim_png")};
  booster_anim_ = std::make_shared<SpriteAnimation>(gui.loop.clock, pictures, layout);
  booster_anim_->smoothing = true;  // since it is drawn larger than its frames
  wg_anim_pad_.addChild(booster_anim_);
  btn_back.setEnabled(false);
  start_ = gui.loop.clock.now();
  booster_anim_->playback.start(start_);
  // Calls `update` once a frame, until it returns false.
  gui.loop.task.runNamedEachFrame(animation_task, [this] { return update(); });
}

void Screen_Booster::showAll() {
  start_ = -1e9;  // so long ago that the animation is over
  booster_anim_->playback.start(start_);
  update();
}

void Screen_Booster::cleanup() {
  gui.loop.task.stop(animation_task);
  if (booster_anim_) wg_anim_pad_.removeChild(*booster_anim_);
  booster_anim_ = nullptr;
}

// Called once a frame until all cards are face up. Then returns false.
bool Screen_Booster::update() {
  const double passed = gui.loop.clock.now() - start_;  // seconds; after showAll, more than all steps take
  double step_start = booster_anim_->duration();        // when the next step below begins, also in seconds
  booster_anim_->update();

  // Once the booster is open, its cards appear one after the other.
  for (Slot& slot : slots_) {
    const bool is_due = passed >= step_start;
    if (is_due && !slot.symbol.visible) {
      slot.symbol.visible = true;
      const bool is_skipped = passed >= step_start + slot_delay;  // then all cards appear at once, silently
      if (!is_skipped) gui.sounds.Play("booster_card");
    }
    step_start += slot_delay;
  }
  const bool are_all_visible = passed >= step_start;
  if (!are_all_visible) return true;

  // Then they are turned over, each after the previous one.
  lbl_info.visible = true;
  for (Slot& slot : slots_) {
    if (slot.face) {
      turn(slot, /*seconds=*/passed - step_start);
      if (!isFaceUp(slot)) return true;
    }
    step_start += back_duration + face_duration;
  }

  btn_back.setEnabled(true);
  on_open_();
  return false;
}

// Turns the card over. `seconds` have passed since this began.
void Screen_Booster::turn(Slot& slot, double seconds) {
  if (isFaceUp(slot)) return;

  // First, the back gets narrower.
  if (seconds < back_duration) {
    const double progress = std::max(seconds, 0.0) / back_duration;
    slot.wg_backside.scaleX = core::easing::circ_in(1 - progress);
    return;
  }
  if (slot.wg_backside.visible) {
    slot.wg_backside.visible = false;
    slot.face->visible = true;
    const bool is_skipped = seconds >= back_duration + face_duration;
    if (!is_skipped) gui.sounds.Play("restocking");
  }

  // Then the face gets wider, with a flash.
  const double progress = std::min((seconds - back_duration) / face_duration, 1.0);
  slot.face->scaleX = slot.face->scaleY * core::easing::circ_out(progress);
  const double flash_scale = 0.6 + 0.5 * progress;
  slot.wg_flash.visible = progress < 1;
  slot.wg_flash.alpha = 1 - progress * progress;
  slot.wg_flash.scaleX = flash_scale;
  slot.wg_flash.scaleY = flash_scale;
  if (progress < 1) return;

  slot.lbl_name.visible = true;
  slot.wg_name_pad.visible = true;
  slot.symbol.setClickable(true);  // from now on, isFaceUp returns true
}

}  // namespace lobby
