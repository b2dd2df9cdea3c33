// What cards ask of the interface.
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
  virtual void ChangeHealth(int team, int by) = 0;  // nothing in a battle without health

 protected:
  ~Hud() = default;
};

}  // namespace battle
