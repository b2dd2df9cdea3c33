// A part of the battle's interface that may hold other parts.
#pragma once

#include <string>
#include <vector>

#include "battle/board/entity.h"
#include "battle/done.h"
#include "runtime/image.h"
#include "runtime/text_field.h"

namespace battle {

class UIComponent : public Entity {
 public:
  explicit UIComponent(Game& game, double x = 0, double y = 0);

  UIComponent* Add(UIComponent* component, runtime::Container* container = nullptr);  // here by default
  void Remove(UIComponent* component);
  void Removed() override;  // with everything it holds
  bool isOfInterface() const override { return true; }

 protected:
  void Disown(UIComponent* component);  // it stays in the scene, but elsewhere
  bool discardsParts = false;           // nobody keeps one, so each is freed with this component

  // A text in the battle's font, here or in a container of this component. In a box of fixed size the text
  // size is an upper limit.
  runtime::TextField& AddText(const std::string& text, const runtime::TextField::Style& style,
                              runtime::Container* container = nullptr);
  static void SetText(runtime::TextField& field, const std::string& text, double size);
  runtime::Point screenCentre() const;  // without the parts that notches take

 private:
  std::vector<UIComponent*> components_;
};

// Opened and closed by its type, see GUI. A window class says for itself how it gets on with others:
class Window : public UIComponent {
 public:
  explicit Window(Game& game) : UIComponent(game) { discardsParts = true; }

  virtual bool staysUnderMessageBox() const { return false; }
  // An active window keeps cards from showing their description.
  virtual bool countsAsActive() const { return true; }

 protected:
  runtime::Image* AddDarkness();                             // for the whole screen
  void CoverScreen(runtime::DisplayObject& darkness) const;  // after a change of its size
};

}  // namespace battle
