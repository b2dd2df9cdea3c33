// Large descriptions of a card in the hand or in the log.
#pragma once

#include "battle/hud/card_plaque.h"

namespace battle {

class CardObject;
class UICardLoged;

class WindowCardDescription : public CardPlaque {
 public:
  explicit WindowCardDescription(Game& game) : CardPlaque(game) {}

  void Set(const CardObject& card);  // shows this card; its picture flies in from the card's position
  void Close();

  bool openingComplete = false;  // the panel has faded in
  void Added() override;
  void Update(double seconds) override;

 private:
  void Shown() override { openingComplete = true; }
  void Hidden() override;
  void FlyToPlace(double seconds);

  bool isPictureFlying_ = false;
};

// Describes a card of the log. Close only hides this window, so that it can show the next card.
class WindowCardLogDescription : public CardPlaque {
 public:
  explicit WindowCardLogDescription(Game& game) : CardPlaque(game) {}

  void Set(UICardLoged& entry);  // shows the card of this entry
  void Close();
  UICardLoged* currentSelected = nullptr;  // the entry whose card is shown, if any

  bool countsAsActive() const override { return false; }
  void Added() override;
  void Removed() override;

 private:
  void Hidden() override;
  void SetTouchable(bool isTouchable);

  UIButton* closeButton_ = nullptr;
};

}  // namespace battle
