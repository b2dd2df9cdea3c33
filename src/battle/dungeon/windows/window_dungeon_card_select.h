// Lets the player choose a hero before the first room.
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
  void Removed() override;
  void Update(double seconds) override;
  void StageResized() override;

  int heroClass() const { return order_[place_]; }  // of the hero who is shown
  void Turn(int by);  // shows another hero: the card slides out and comes back with him
  void Close();       // enters the dungeon with the hero shown, if allowed; retreats if no hero is allowed

 private:
  void ShowHero();
  bool canEnter(int type) const;
  bool canAnyEnter() const {
    return std::ranges::any_of(order_, [&](int type) { return canEnter(type); });
  }

  ModeDungeon& mode_;
  std::array<int, 4> order_;  // hero classes: first those that may enter
  int place_ = 0;
  std::vector<UIButton*> arrows_;
  UIButton* select_ = nullptr;
  runtime::Image* shade_ = nullptr;     // under a dimmed SELECT, so that the frame doesn't shine through
  runtime::Container* hire_ = nullptr;  // explains why SELECT is dimmed
  int slide_ = 0;                       // 1 to the right, -1 to the left
  double offset_ = 0;                   // distance of the card from its place
  bool isBack_ = false;
};

}  // namespace battle
