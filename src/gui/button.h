// A button of a view.
#pragma once

#include "gui/symbol.h"

namespace gui {

// Has one content for all its states. It reacts to the pointer, with its whole box unless it has another
// shape: under a mouse when that lies over it, on a phone while the finger that pressed it may still click.
class Button : public Symbol {
 public:
  Button(Gui& gui, const std::string& layout);  // of a layout of its own, as the marks of pages are
  explicit Button(Gui& gui);

  // Its caption: the first text among its own children
  void setText(std::string_view text);
  std::string text() const;

  // A disabled one looks grey. Its press is still heard, and refused with a sound.
  void setEnabled(bool enabled);
  bool enabled() const { return buttonMode(); }

  bool hitByContent = false;  // only where its content is met, which may stick out
  double fingerReach = 0;     // how far around its box a finger still means it

  DisplayObject* hit(runtime::Point point) override;
  void draw(runtime::Canvas& canvas) const override;

 private:
  // Its content as it is drawn, which moves and shines while the button itself stays in place.
  struct Face : DisplayObject {
    explicit Face(const Button& button) : button(button) {}
    std::optional<runtime::Rectangle> contentBounds(const runtime::Matrix& toSpace) const override;
    void draw(runtime::Canvas& canvas) const override;
    const Button& button;
  };

  TextField* caption() const;
  void react(bool lively) override;

  Face face_{*this};
};

}  // namespace gui
