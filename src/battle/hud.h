// The HUD's interface for cards and rules.
#pragma once

namespace runtime {
class Container;
}

namespace battle {

class CardObject;

class Hud {
 public:
  virtual void CardHeld(CardObject& card) = 0;  // shows the card's description or tooltip
  // Darkens the screen while a special card is played; `on` is false when this ends. Returns the layer above
  // all windows, in which the card is shown.
  virtual runtime::Container& Darken(bool on) = 0;
  virtual void HealthChanged(int team, int by) = 0;

 protected:
  ~Hud() = default;
};

}  // namespace battle
