#include "lobby/screens/screen_booster.h"

#include <algorithm>

#include "gui/gui.h"

namespace lobby {

static constexpr char animation_task[] = "booster opening";

Screen_Booster::Screen_Booster(Gui& gui) : Screen(gui, "asset_dlg_booster_content") {
  for (std::size_t i = 0; i < cards_.size(); ++i) {
    cards_[i].onClick([this, i] { card_click_fn_(i); });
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
  for (std::size_t i = 0; i < cards_.size(); ++i) {
    const InventorySpecialCardSKU* card = i < cards.size() ? cards[i] : nullptr;
    cards_[i].fillup(icons, card);
  }
}

void Screen_Booster::startAnimation() {
  cleanup();  // ends the previous animation
  start_ = gui.loop.clock.now();
  const std::string layout = gui.application.files.readText("assets/gui/asset_booster_anim_png.layout");
  const std::vector pictures{gui.picture("asset_booster_anim_png")};
  booster_anim_ = std::make_shared<SpriteAnimation>(gui.loop.clock, pictures, layout);
  booster_anim_->smoothing = true;  // since it is drawn larger than its frames
  booster_anim_->playback.start(start_);
  wg_anim_pad_.addChild(booster_anim_);
  btn_back.setEnabled(false);
  // Calls `update` once a frame, until it returns false.
  gui.loop.task.runNamedEachFrame(animation_task, [this] { return update(); });
}

void Screen_Booster::showAll() {
  startAnimation();
  start_ = -1e9;  // so long ago that all steps of the animation are over
  booster_anim_->playback.start(start_);
  update();  // now, since the cards would be face down until the next frame
}

void Screen_Booster::cleanup() {
  gui.loop.task.stop(animation_task);
  if (booster_anim_) wg_anim_pad_.removeChild(*booster_anim_);
  booster_anim_ = nullptr;
}

// Shows the current moment of the animation. Returns false once all cards are face up.
bool Screen_Booster::update() {
  start_ = std::min(start_, gui.loop.clock.now());      // the clock may have been set back
  const double passed = gui.loop.clock.now() - start_;  // seconds; after showAll, more than all steps take
  double step_start = booster_anim_->duration();        // when the next step below begins, also in seconds
  booster_anim_->update();

  // Once the booster is open, its cards appear one after the other.
  constexpr double pause_between_cards = 0.1;
  for (BoosterCard& card : cards_) {
    const bool is_due = passed >= step_start;
    if (is_due && !card.hasAppeared()) {
      card.appear();
      // If the animation has been skipped, all cards appear at once, silently.
      const bool is_skipped = passed >= step_start + pause_between_cards;
      if (!is_skipped) gui.sounds.Play("booster_card");
    }
    step_start += pause_between_cards;
  }
  const bool have_all_appeared = passed >= step_start;
  if (!have_all_appeared) return true;

  // Then they are turned over, each after the previous one.
  lbl_info.visible = true;
  for (BoosterCard& card : cards_) {
    if (!card.isEmpty()) {
      card.turn(/*seconds=*/passed - step_start);
      if (!card.isFaceUp()) return true;
    }
    step_start += BoosterCard::back_duration + BoosterCard::face_duration;
  }

  btn_back.setEnabled(true);
  on_open_();
  return false;
}

}  // namespace lobby
