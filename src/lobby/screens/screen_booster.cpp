#include "lobby/screens/screen_booster.h"

#include <algorithm>

#include "core/easing.h"
#include "gui/gui.h"

namespace lobby {

// Seconds
static constexpr double untilSlot = 0.1, backTurns = 0.3, faceTurns = 0.35;
static constexpr char opening[] = "booster opening";

Screen_Booster::Screen_Booster(Gui& gui) : Screen(gui, "asset_dlg_booster_content") {
  for (std::size_t i = 0; i < slots_.size(); ++i) {
    slots_[i].slot.onClick([this, i] { card_click_fn_(i); });
  }
}

Screen_Booster::~Screen_Booster() { gui.loop.task.stop(opening); }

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
    Slot& slot = slots_[i];
    slot.slot.removeChild("frontside");
    slot.face = nullptr;
    slot.wg_backside.scaleX = 1;
    slot.wg_backside.visible = true;
    slot.slot.visible = slot.lbl_name.visible = slot.wg_name_pad.visible = false;
    slot.slot.setClickable(false);
    slot.slot.filters.clear();
    slot.slot.alpha = i < cards.size() ? 1 : 0.4;
    if (i >= cards.size()) {
      slot.slot.filters.push_back(gui.looks.filter_desat100);
      continue;
    }
    const runtime::Rectangle place = slot.wg_face_place.getBounds(&slot.slot);
    const InventorySpecialCard card(*cards[i]);
    slot.face = icons.createIcon(*cards[i], place.width, place.height, &card);
    slot.face->visible = false;
    slot.slot.addChild(slot.face, "frontside", place.center().x, place.center().y, 0);
    slot.lbl_name.setText(cards[i]->name);
  }

  cleanup();
  const std::string layout = gui.application.readText("assets/gui/asset_booster_anim_png.layout");
  booster_anim_ = std::make_shared<SpriteAnimation>(
      gui.loop.clock, std::vector{gui.picture("asset_booster_anim_png")}, layout);
  booster_anim_->smoothing = true;  // since it is drawn larger than its frames
  wg_anim_pad_.addChild(booster_anim_);
  btn_back.setEnabled(false);
  start_ = gui.loop.clock.now();
  booster_anim_->playback.start(start_);
  gui.loop.task.namedThread(opening, [this] { return update(); });
}

void Screen_Booster::showAll() {
  start_ = -1e9;
  booster_anim_->playback.start(start_);
  update();
}

void Screen_Booster::cleanup() {
  gui.loop.task.stop(opening);
  if (booster_anim_) wg_anim_pad_.removeChild(*booster_anim_);
  booster_anim_ = nullptr;
}

bool Screen_Booster::update() {
  const double passed = gui.loop.clock.now() - start_, opened = booster_anim_->duration();
  booster_anim_->update();

  double begin = opened;
  for (Slot& slot : slots_) {
    if (!slot.slot.visible && passed >= begin) {
      slot.slot.visible = true;
      if (passed < begin + untilSlot) gui.sounds.Play("booster_card");  // skipped if all cards appear at once
    }
    begin += untilSlot;
  }
  if (passed < begin) return true;
  lbl_info.visible = true;
  for (Slot& slot : slots_) {
    if (slot.face && !turn(slot, passed - begin)) return true;
    begin += backTurns + faceTurns;
  }
  btn_back.setEnabled(true);
  on_open_();
  return false;
}

bool Screen_Booster::turn(Slot& slot, double seconds) {
  if (slot.slot.isClickable()) return true;
  if (seconds < backTurns) {
    slot.wg_backside.scaleX = core::easing::circ_in(1 - std::max(seconds, 0.0) / backTurns);
    return false;
  }
  if (slot.wg_backside.visible) {
    slot.wg_backside.visible = false;
    slot.face->visible = true;
    if (seconds < backTurns + faceTurns) gui.sounds.Play("restocking");
  }
  const double share = std::min((seconds - backTurns) / faceTurns, 1.0);
  slot.face->scaleX = slot.face->scaleY * core::easing::circ_out(share);
  slot.wg_flash.visible = share < 1;
  slot.wg_flash.alpha = 1 - share * share;
  slot.wg_flash.scaleX = slot.wg_flash.scaleY = 0.6 + 0.5 * share;
  if (share < 1) return false;
  slot.lbl_name.visible = slot.wg_name_pad.visible = true;
  slot.slot.setClickable(true);
  return true;
}

}  // namespace lobby
