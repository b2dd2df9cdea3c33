// What cards and rules tell the interface.
#pragma once

namespace runtime {
class Container;
}

namespace battle {

class CardObject;

class Hud {
 public:
  virtual void CardHeld(CardObject& card) = 0;  // shows what it says
  // Behind a special card on its way. Gives the layer above all windows.
  virtual runtime::Container& Darken(bool on) = 0;
  virtual void HealthChanged(int team, int by) = 0;

 protected:
  ~Hud() = default;
};

}  // namespace battle
