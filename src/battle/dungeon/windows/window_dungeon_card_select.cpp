#include "battle/dungeon/windows/window_dungeon_card_select.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "battle/card_info.h"
#include "battle/dungeon/mode_dungeon.h"
#include "battle/hud/gui.h"
#include "battle/hud/window_tools.h"
#include "battle/sound_manager.h"
#include "runtime/lists.h"
#include "runtime/text.h"

namespace battle {

WindowDungeonCardSelect::WindowDungeonCardSelect(Game& game, ModeDungeon& mode)
    : DungeonCard(game), mode_(mode), order_{knight, mage, ranger, assassin} {
  // The allowed heroes are shown first.
  std::ranges::stable_partition(
      order_, [&](int type) { return runtime::holds(mode.dungeon.classesAvailable, type); });
}

void WindowDungeonCardSelect::Added() {
  DungeonCard::Added();
  constexpr double arrowX = 424;
  for (const int side : {-1, 1}) {
    auto* arrow = game.make<UIButton>(side * arrowX, 0, game.texture("selection_frame"));
    arrow->rotation = side * 90 * FMath::RAD;
    arrow->callback = [this, side] { Turn(side); };
    arrows_.push_back(AddButton(arrow));
  }

  constexpr double selectY = 222, hireY = 296, hireWidth = 620, hireHeight = 52, textInset = 40;
  // Keeps the window's frame from shining through the SELECT button while that is dimmed.
  blackBehindSelect_ = &AddImage("button_small_decorated_red1", 0, selectY, /*scale=*/0.7);
  blackBehindSelect_->tint = 0;
  hireNote_ = &panel_->make<runtime::Container>();  // says where to hire heroes
  hireNote_->y = hireY;
  auto& plate = hireNote_->make<runtime::Image>(game.texture("turnTextPlask")).center();
  plate.setWidth(hireWidth);
  plate.setHeight(hireHeight);
  AddText(game.Text(TextBank::DUNGEON_HIRE),
          runtime::TextField::Style::centered(24, hireWidth - 2 * textInset, hireHeight, 0xF3D68A), hireNote_)
      .setPosition({textInset - hireWidth / 2, -hireHeight / 2});
  select_ = AddCloseButton([this] { Close(); }, selectY,
                           canAnyEnter() ? TextBank::DUNGEON_SELECT : TextBank::RETREAT_TITLE);
  ShowHero();
}

void WindowDungeonCardSelect::Removed() {
  arrows_.clear();
  select_ = nullptr;
  blackBehindSelect_ = nullptr;
  hireNote_ = nullptr;
  DungeonCard::Removed();
}

bool WindowDungeonCardSelect::canEnter(int type) const {
  return runtime::holds(mode_.dungeon.classesAvailable, type) && mode_.dungeon.playerStats[type].health() > 0;
}

void WindowDungeonCardSelect::ShowHero() {
  const int type = heroClass();
  const DungeonStat& stat = mode_.dungeon.playerStats[type];
  const CardInfo& card = *game.cards.find(stat.onlyCard());
  std::vector<SkillText> skills;
  for (int slot = 0; slot < 4; ++slot) skills.push_back(skillText(game, type, slot));
  const std::string title =
      canAnyEnter() ? runtime::toUpper(card.title) : game.Text(TextBank::DUNGEON_NOBODY_ENTERS);
  const double health = stat.hp * stat.hp_mult;
  Fill({card, type, stat, health, stat.damage, title, skills});

  // If no hero may enter, the button stays active, because it retreats.
  const bool isDimmed = canAnyEnter() && !canEnter(type);
  select_->isBlocked = isDimmed;
  select_->alpha = isDimmed ? 0.5 : 1;
  blackBehindSelect_->visible = isDimmed;
  hireNote_->visible = isDimmed;
}

void WindowDungeonCardSelect::Close() {
  if (isLeaving() || slideDirection_ != 0) return;
  if (!canAnyEnter()) return game.gui.GetWindow<WindowTools>()->Retreat();
  if (!canEnter(heroClass())) return;
  select_->isBlocked = true;
  FlyOut();
  mode_.ChooseHero(heroClass());
}

// Sliding to another hero

void WindowDungeonCardSelect::Turn(int direction) {
  if (slideDirection_ != 0 || isLeaving()) return;
  slideDirection_ = direction;
  isSlidingIn_ = false;
  for (UIButton* arrow : arrows_) arrow->visible = false;
  game.sounds.PlaySound("element_swing_2");
  setUpdatable(true);
}

void WindowDungeonCardSelect::Update(double seconds) {
  if (slideDirection_ == 0) return DungeonCard::Update(seconds);
  if (isSlidingIn_) {
    SlideIn(seconds);
  } else {
    SlideOut(seconds);
  }
  StageResized();  // places the card
}

void WindowDungeonCardSelect::SlideOut(double seconds) {
  constexpr double speed = 6000;  // pixels per second
  const double edge = game.screenWidth;
  offset_ += slideDirection_ * speed * seconds;
  if (std::abs(offset_) <= edge) return;
  constexpr int heroes = 4;
  shownIndex_ = (shownIndex_ + slideDirection_ + heroes) % heroes;
  ShowHero();
  offset_ = -slideDirection_ * edge;  // the new hero comes from the other side
  isSlidingIn_ = true;
}

void WindowDungeonCardSelect::SlideIn(double seconds) {
  constexpr double easing = 20;  // share of the remaining way per second
  offset_ -= offset_ * std::min(1.0, easing * seconds);
  if (std::abs(offset_) >= 1) return;
  offset_ = 0;
  slideDirection_ = 0;
  for (UIButton* arrow : arrows_) arrow->visible = true;
}

void WindowDungeonCardSelect::StageResized() {
  DungeonCard::StageResized();
  if (panel_ && !isLeaving()) panel_->x += offset_;  // the card may be sliding
}

}  // namespace battle
