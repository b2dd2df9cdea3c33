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
  const auto isAllowed = [&mode](int type) { return runtime::holds(mode.dungeon.classesAvailable, type); };
  std::ranges::stable_partition(order_, isAllowed);
}

// Called when the window opens.
void WindowDungeonCardSelect::Added() {
  DungeonCard::Added();
  AddArrow(/*direction=*/-1);
  AddArrow(/*direction=*/1);

  constexpr double selectY = 222;
  // Keeps the window's frame from shining through the SELECT button while that is dimmed.
  blackBehindSelect_ = &AddImage("button_small_decorated_red1", /*x=*/0, selectY, /*scale=*/0.7);
  blackBehindSelect_->tint = 0;
  AddHireNote();
  if (canAnyEnter()) {
    button_ = AddCloseButton([this] { Select(); }, selectY, TextBank::DUNGEON_SELECT);
  } else {
    button_ = AddCloseButton([this] { Retreat(); }, selectY, TextBank::RETREAT_TITLE);
  }
  ShowHero();
}

// Adds the button for the previous hero (-1), on the left, or for the next one (1), on the right.
void WindowDungeonCardSelect::AddArrow(int direction) {
  const double x = direction * 424;
  auto* arrow = game.make<UIButton>(x, /*y=*/0, game.texture("selection_frame"));
  arrow->rotation = direction * 90 * FMath::RAD;  // the picture points upwards
  arrow->callback = [this, direction] { Turn(direction); };
  AddButton(arrow);
  arrows_.push_back(arrow);
}

// Adds the text that says where to hire heroes.
void WindowDungeonCardSelect::AddHireNote() {
  constexpr double width = 620, height = 52;
  hireNote_ = &panel_->make<runtime::Container>();
  hireNote_->y = 296;
  auto& plate = hireNote_->make<runtime::Image>(game.texture("turnTextPlask")).center();
  plate.setWidth(width);
  plate.setHeight(height);

  constexpr double textInset = 40;
  constexpr double textWidth = width - 2 * textInset;
  const auto style = runtime::TextField::Style::centered(/*size=*/24, textWidth, height, 0xF3D68A);
  runtime::TextField& text = AddText(game.Text(TextBank::DUNGEON_HIRE), style, hireNote_);
  text.setPosition({-textWidth / 2, -height / 2});
}

bool WindowDungeonCardSelect::canEnter(int type) const {
  const bool isAllowed = runtime::holds(mode_.dungeon.classesAvailable, type);
  const int health = mode_.dungeon.playerStats[type].health();
  return isAllowed && health > 0;
}

// Shows the hero at `shownIndex_`, and whether he may enter.
void WindowDungeonCardSelect::ShowHero() {
  const int type = heroClass();
  const DungeonStat& stat = mode_.dungeon.playerStats[type];
  const CardInfo& card = *game.cards.find(stat.onlyCard());
  std::string title = runtime::toUpper(card.title);
  if (!canAnyEnter()) title = game.Text(TextBank::DUNGEON_NOBODY_ENTERS);
  std::vector<SkillText> skills;
  for (int slot = 0; slot < 4; ++slot) skills.push_back(skillText(game, type, slot));
  Fill({.card = card,
        .typeID = type,
        .stat = stat,
        .health = stat.health(),
        .damage = stat.damage,
        .title = title,
        .skills = skills});

  // If no hero may enter, the button stays active, because it retreats.
  const bool isDimmed = canAnyEnter() && !canEnter(type);
  button_->isBlocked = isDimmed;
  button_->alpha = isDimmed ? 0.5 : 1;
  blackBehindSelect_->visible = isDimmed;
  hireNote_->visible = isDimmed;
}

void WindowDungeonCardSelect::Select() {
  if (isMoving() || !canEnter(heroClass())) return;
  button_->isBlocked = true;
  FlyOut();
  mode_.ChooseHero(heroClass());
}

void WindowDungeonCardSelect::Retreat() {
  if (!isMoving()) game.gui.GetWindow<WindowTools>()->Retreat();
}

// Sliding to another hero

void WindowDungeonCardSelect::Turn(int direction) {
  if (isMoving()) return;
  slide_ = Slide::out;
  slideDirection_ = direction;
  for (UIButton* arrow : arrows_) arrow->visible = false;
  game.sounds.PlaySound("element_swing_2");
  setUpdatable(true);  // Update moves the card
}

// Called in each frame while the card moves, or while the window opens or closes.
void WindowDungeonCardSelect::Update(double seconds) {
  if (slide_ == Slide::none) return DungeonCard::Update(seconds);
  if (slide_ == Slide::out) {
    SlideOut(seconds);
  } else {
    SlideIn(seconds);
  }
  PlaceCard();
}

// Moves the card towards the edge of the screen. Once it is out of sight, it shows the other hero.
void WindowDungeonCardSelect::SlideOut(double seconds) {
  constexpr double speed = 6000;  // pixels per second
  const double edge = game.screenWidth;
  offset_ += slideDirection_ * speed * seconds;
  const bool isOutOfSight = std::abs(offset_) > edge;
  if (!isOutOfSight) return;

  constexpr int numHeroes = 4;
  const int nextIndex = shownIndex_ + slideDirection_;  // from -1 to 4
  shownIndex_ = (nextIndex + numHeroes) % numHeroes;    // the last hero is followed by the first one
  ShowHero();
  offset_ = -slideDirection_ * edge;  // the new hero comes from the other side
  slide_ = Slide::in;
}

// Moves the card back to its place.
void WindowDungeonCardSelect::SlideIn(double seconds) {
  constexpr double easing = 20;  // share of the remaining way per second
  const double share = std::min(1.0, easing * seconds);
  offset_ -= offset_ * share;
  const bool isInPlace = std::abs(offset_) < 1;
  if (!isInPlace) return;

  offset_ = 0;
  slide_ = Slide::none;
  for (UIButton* arrow : arrows_) arrow->visible = true;
}

// Called when the size of the screen has changed.
void WindowDungeonCardSelect::StageResized() {
  DungeonCard::StageResized();  // places the card in the middle
  if (!isLeaving()) PlaceCard();
}

void WindowDungeonCardSelect::PlaceCard() {
  if (panel_) panel_->x = game.screenWidth / 2.0 + offset_;
}

}  // namespace battle
