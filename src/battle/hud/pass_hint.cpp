#include "battle/hud/pass_hint.h"

#include <algorithm>

#include "battle/colors.h"
#include "battle/game.h"
#include "battle/hud/text_bank.h"

namespace battle {

namespace {

constexpr double noticeGap = 80, noticeHeight = 84;
constexpr double noticeY = -noticeGap - noticeHeight / 2;  // above the button, whose centre is the origin
constexpr double noticeStay = 1,
                 noticeSpeed = 100;  // the notice stays for a second, then rises by 100 per second

}  // namespace

PassHint::PassHint(Game& game, const UIComponent& button)
    : UIComponent(game, button.x, button.y), buttonWidth_(button.width()), buttonHeight_(button.height()) {}

// Called when passing becomes possible for the first time.
void PassHint::Added() {
  UIComponent::Added();
  AddGlow();
  AddNotice();
}

void PassHint::AddGlow() {
  glow_ = &make<runtime::Image>(game.texture("hp_glow_dec")).center();
  glow_->tint = yellow;
  glow_->blendMode = runtime::BlendMode::add;
  glow_->setWidth(2.5 * buttonWidth_);
  glow_->setHeight(2.5 * buttonHeight_);
}

void PassHint::AddNotice() {
  notice_ = &make<runtime::Container>();
  auto& background = notice_->make<runtime::Image>(game.texture("timer_field")).center();
  auto& words = AddText(game.Text(TextBank::PASS_ACTIVED), {.size = 50, .color = yellow}, notice_);
  words.setPosition({-words.width() / 2, -words.height() / 2});
  background.setWidth(1.2 * words.width() + 60);  // the frame's pointed ends are stretched, too
  background.setHeight(noticeHeight);
}

void PassHint::Show() {
  notice_->y = noticeY;
  secondsUntilNoticeRises_ = noticeStay;
  glow_->alpha = notice_->alpha = 1;
  glow_->visible = notice_->visible = true;
  setUpdatable(true);
}

// Called in each frame while the hint is visible.
void PassHint::Update(double seconds) {
  glow_->alpha = std::max(0.0, glow_->alpha - 10 * seconds);
  glow_->visible = glow_->alpha > 0;
  secondsUntilNoticeRises_ -= seconds;
  if (secondsUntilNoticeRises_ > 0) return;

  notice_->y -= noticeSpeed * seconds;
  notice_->alpha = std::max(0.0, notice_->alpha - 2 * seconds);
  notice_->visible = notice_->alpha > 0;
  if (!notice_->visible) setUpdatable(false);
}

}  // namespace battle
