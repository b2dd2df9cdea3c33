#include "battle/hud/global_effect.h"

#include "battle/board/scene.h"
#include "battle/card_info.h"
#include "battle/effects.h"
#include "battle/effects/effect_base.h"
#include "battle/game.h"
#include "battle/hud/gui.h"
#include "runtime/text.h"

namespace battle {

static constexpr double iconScale = 0.5;

UIGlobalIcon::UIGlobalIcon(Game& game, const CardInfo& card)
    : UIButton(game, 0, 0, game.texture(card.name + "_skill")), card(card) {
  callback = [this] { this->game.gui.ShowGlobalHint(this); };
}

// Called when the icon has been added to the scene. Places it, and shows an effect there.
void UIGlobalIcon::Added() {
  UIButton::Added();
  StageResized();
  EffectGlobalBuffChange(game, *parent(), position());
}

// Called in each frame. Lets the icon pulse.
void UIGlobalIcon::Update(double) {
  const double pulse = game.scene.tick;  // rises from 0 to 1, then falls back
  if (image) image->alpha = pulse;
  // Keeps its usual size, although a press makes buttons grow.
  setScale(iconScale * game.screenScaleFactor);
}

// Called when the size of the screen changes.
void UIGlobalIcon::StageResized() {
  constexpr double fromTop = 110;  // below the turn clock
  setScale(iconScale * game.screenScaleFactor);
  setPosition({screenCentre().x, fromTop * game.screenScaleFactor});
}

// Describes the skill of the icon's card.
void UIGlobalEffectHint::Show(UIGlobalIcon& icon) {
  target_ = &icon;
  StartContent(widestHint);
  const CardInfo& card = icon.card;
  runtime::Container& title = AddLine();
  AddWords(title, runtime::toUpper(card.skillName), titleSize, game.colorOfElement(card.element));
  AddParagraph(runtime::toUpper(card.skillText), smallSize, /*color=*/0xDDDDDD);
  UIHint::Show();
}

// Called when the hint is shown, and then in each frame.
bool UIGlobalEffectHint::FollowTarget() {
  const bool isTargetVisible = target_ && target_->stage();
  if (!isTargetVisible) return false;
  const double distance = (target_->height() + height()) / 2;
  setPosition({target_->x, target_->y + distance});  // directly below the icon
  return true;
}

}  // namespace battle
