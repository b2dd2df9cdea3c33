// A part of the battle's interface that can contain other parts.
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

  UIComponent* Add(UIComponent* component, runtime::Container* container = nullptr);  // null: this component
  void Remove(UIComponent* component);
  void Removed() override;  // also removes the parts it contains
  bool isOfInterface() const override { return true; }

 protected:
  void Disown(UIComponent* component);  // keeps it in the scene when this component is removed
  bool discardsParts = false;           // its removal also frees the parts, so nothing else may refer to them

  // Adds a text in the battle's font to this component, or to a container in it. In a box of fixed size,
  // `size` is an upper limit.
  runtime::TextField& AddText(const std::string& text, const runtime::TextField::Style& style,
                              runtime::Container* container = nullptr);
  static void SetText(runtime::TextField& field, const std::string& text, double size);
  runtime::Point screenCentre() const;  // centre of the screen without the areas that notches cover

 private:
  std::vector<UIComponent*> components_;
};

// Windows are opened and closed by type, see GUI. Each class defines how it behaves together with other
// windows.
class Window : public UIComponent {
 public:
  explicit Window(Game& game) : UIComponent(game) { discardsParts = true; }

  virtual bool staysUnderMessageBox() const { return false; }
  // While an active window is open, cards don't show their description.
  virtual bool countsAsActive() const { return true; }

 protected:
  runtime::Image* AddDarkness();                             // darkens the whole screen
  void CoverScreen(runtime::DisplayObject& darkness) const;  // resizes the darkness to the screen
};

}  // namespace battle
