// The HUD's interface for cards and rules.
#pragma once

namespace runtime {
class Container;
}

namespace battle {

class CardObject;

class Hud {
 public:
  // True while the player is touching the HUD. The board can't be panned then, and no card is played.
  bool isTouched = false;

  virtual void CardHeld(CardObject& card) = 0;  // shows the card's description or tooltip
  // The screen is dark while a special card is shown in the layer above all windows.
  virtual void DarkenScreen() = 0;
  virtual void BrightenScreen() = 0;
  virtual runtime::Container& layerAboveWindows() = 0;
  virtual void HealthChanged(int team, int by) = 0;

 protected:
  ~Hud() = default;
};

}  // namespace battle
