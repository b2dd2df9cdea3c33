// A part of the battle's interface that can contain other parts.
//
// All parts belong to the game, which frees them when the battle ends. Windows are opened often, so they and
// everything in them are freed as soon as they are removed.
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
  // Lets the part stay in the scene when this component is removed. For cards that leave a hand
  void Disown(UIComponent* component);

  // Adds a text in the battle's font to `container`, or directly to this component if it is null. If the
  // style has a box of fixed size, the text is shrunk to fit into it.
  runtime::TextField& AddText(const std::string& text, const runtime::TextField::Style& style,
                              runtime::Container* container = nullptr);
  static void SetText(runtime::TextField& field, const std::string& text, double size);
  runtime::Point screenCentre() const;  // centre of the screen without the areas that notches cover

 private:
  friend class Window;

  std::vector<UIComponent*> components_;
  bool isInWindow_ = false;  // this is a window, or a part of one
};

// The base of all windows. GUI opens and closes them by their class. Each class defines how its windows
// behave while others are open.
class Window : public UIComponent {
 public:
  explicit Window(Game& game) : UIComponent(game) { isInWindow_ = true; }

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
