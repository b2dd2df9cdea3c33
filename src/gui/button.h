// A button of a view.
#pragma once

#include "gui/symbol.h"

namespace gui {

// A button lights up under a mouse pointer, or on a phone while the finger on it may still click. Its content
// is otherwise the same in all states. Its whole box reacts to the pointer, unless `hitByContent` is set.
class Button : public Symbol {
 public:
  Button(Gui& gui, const std::string& layout);  // a button with its own layout file, such as a page's mark
  explicit Button(Gui& gui);

  // The button's caption is the first text among its own children.
  void setText(std::string_view text);
  std::string text() const;

  // A disabled button is grey. Clicks on it are rejected with a sound. Enabling it again restores the look of
  // its layout: removes all filters, including those that others have added.
  void setEnabled(bool enabled);
  bool enabled() const { return isClickable(); }

  bool hitByContent = false;  // reacts where its content is drawn, instead of in its whole box
  double fingerReach = 0;     // margin around the box in which a finger still hits the button

  DisplayObject* hit(runtime::Point point) override;
  void draw(runtime::Canvas& canvas) const override;

 private:
  // Draws the button's content. A lit button moves and brightens its face, so that the button itself stays in
  // place.
  struct Face : DisplayObject {
    explicit Face(const Button& button) : button(button) {}
    std::optional<runtime::Rectangle> contentBounds(const runtime::Matrix& toSpace) const override;
    void draw(runtime::Canvas& canvas) const override;
    const Button& button;
  };

  TextField* findCaption() const;
  void setLit(bool isLit) override;

  Face face_{*this};
};

}  // namespace gui
