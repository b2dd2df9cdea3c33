// Lets the player choose a hero. Opened by ModeDungeon before the first room.
#pragma once

#include <algorithm>
#include <array>

#include "battle/dungeon/windows/dungeon_card.h"

namespace battle {

class ModeDungeon;

class WindowDungeonCardSelect : public DungeonCard {
 public:
  WindowDungeonCardSelect(Game& game, ModeDungeon& mode);

  void Added() override;
  void Update(double seconds) override;
  void StageResized() override;

  int heroClass() const { return order_[shownIndex_]; }  // the class of the hero that is shown
  // Shows the next hero (1) or the previous one (-1). The card slides out, and comes back with the new hero.
  void Turn(int direction);
  void Select();   // enters the dungeon with the hero shown, if he is allowed to
  void Retreat();  // ends the battle; takes the place of Select if no hero may enter

 private:
  void AddArrow(int direction);
  void AddHireNote();
  void ShowHero();
  void PlaceCard();
  // While the window closes or another hero slides in, taps are ignored.
  bool isMoving() const { return isLeaving() || slide_ != Slide::none; }
  void SlideOut(double seconds);
  void SlideIn(double seconds);
  bool canEnter(int type) const;
  bool canAnyEnter() const {
    return std::ranges::any_of(order_, [&](int type) { return canEnter(type); });
  }

  ModeDungeon& mode_;
  std::array<int, 4> order_;  // hero classes; those that may enter come first
  int shownIndex_ = 0;        // in `order_`
  std::vector<UIButton*> arrows_;
  UIButton* button_ = nullptr;                   // SELECT, or RETREAT if no hero may enter
  runtime::Image* blackBehindSelect_ = nullptr;  // shown while the SELECT button is dimmed
  runtime::Container* hireNote_ = nullptr;       // explains why the SELECT button is dimmed

  enum class Slide { none, out, in };  // `in`: the card comes back with the new hero
  Slide slide_ = Slide::none;
  int slideDirection_ = 1;  // 1 right, -1 left
  double offset_ = 0;       // distance of the card from its place
};

}  // namespace battle
