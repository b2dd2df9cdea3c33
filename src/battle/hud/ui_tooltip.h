// Describes a card on the board while it is held.
#pragma once

#include "battle/hud/ui_hint.h"

namespace battle {

class CardObject;
class CardObjectUnit;
struct CardInfo;

class UITooltip : public UIHint {
 public:
  explicit UITooltip(Game& game) : UIHint(game) {}
  void Show(CardObject& card);
  CardObject* target() const { return target_; }  // null once the tooltip has faded out

 private:
  enum class Place { leftOfCard = -1, aboveCard = 0, rightOfCard = 1 };
  void ShowBeside(const CardObject& card);
  void ShowAt(Place place, const CardObject& card, double maximumWidth);
  void AddSkill(const CardObjectUnit& unit);
  void AddCurse(const CardObjectUnit& unit);
  runtime::Container& AddCause(const CardInfo& cause, runtime::Rgb color);
  const CardInfo* specialWithWord(const std::string& word) const;
  void AddDebuffs(const CardObjectUnit& unit);
  double halfCard() const;  // distance from a card's centre to its edge, in stage pixels
  bool FollowTarget() override;
  void OnFadedOut() override { target_ = nullptr; }

  CardObject* target_ = nullptr;
  Place place_ = Place::aboveCard;
};

}  // namespace battle
