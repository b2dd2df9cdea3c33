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

  // Adds a part to `container`, or directly to this component if it is null.
  UIComponent* Add(UIComponent* component, runtime::Container* container = nullptr);
  void Remove(UIComponent* component);
  void Removed() override;  // also removes the parts it contains
  bool isOfInterface() const override { return true; }

 protected:
  void Disown(UIComponent* component);  // makes the part stay in the scene when this component is removed
  // Removing this component also frees its parts. Only set this if nothing else refers to them.
  bool freesPartsWhenRemoved = false;

  // Adds a text in the battle's font to `container`, or directly to this component if it is null. If the
  // style has a box of fixed size, the text is shrunk to fit into it.
  runtime::TextField& AddText(const std::string& text, const runtime::TextField::Style& style,
                              runtime::Container* container = nullptr);
  static void SetText(runtime::TextField& field, const std::string& text, double size);
  runtime::Point screenCentre() const;  // centre of the screen without the areas that notches cover

 private:
  std::vector<UIComponent*> components_;
};

// The base of all windows. GUI opens and closes them by their class. Each class defines how its windows
// behave while others are open.
class Window : public UIComponent {
 public:
  explicit Window(Game& game) : UIComponent(game) { freesPartsWhenRemoved = true; }

  virtual bool staysUnderMessageBox() const { return false; }
  // If true, cards don't show their description while this window is open.
  virtual bool countsAsActive() const { return true; }

  void StageResized() override;  // fits the dark background to the screen's size

 protected:
  void AddDarkness();  // adds a dark background that covers the screen
  void SetDarkness(double opacity) { darkness_->alpha = opacity; }

 private:
  runtime::Image* darkness_ = nullptr;
};

}  // namespace battle
