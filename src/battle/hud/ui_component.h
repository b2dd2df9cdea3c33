// A part of the battle's interface that may hold other parts.
#pragma once

#include <vector>

#include "battle/entity.h"

namespace battle {

class UIComponent : public Entity {
 public:
  explicit UIComponent(Game& game, double x = 0, double y = 0);

  UIComponent* Add(UIComponent* component,
                   runtime::Container* container = nullptr);  // into this one by default
  void Remove(UIComponent* component);
  void Removed() override;  // with everything it holds

 protected:
  void Forget(UIComponent* component);  // it stays in the scene, but elsewhere

 private:
  std::vector<UIComponent*> components_;
};

// Opened and closed by its type, see GUI. A window class says for itself how it gets on with others:
class Window : public UIComponent {
 public:
  explicit Window(Game& game) : UIComponent(game) {}

  virtual bool staysUnderMessageBox() const { return false; }
  virtual bool countsAsActive() const {
    return true;
  }  // an active window keeps cards from showing their description
};

}  // namespace battle
