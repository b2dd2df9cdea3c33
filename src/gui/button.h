// A button of a view.
#pragma once

#include "gui/symbol.h"

namespace gui {

// Has one content for all its states. It reacts to the pointer with its whole box: under a mouse when that
// lies over it, on a phone when it is pressed.
class Button : public Symbol {
 public:
  using Symbol::Symbol;  // of a layout of its own, as the marks of pages are

  // Its caption: the first text among its own children
  void setText(const std::string& text);
  std::string text() const;

  // A disabled one looks grey. Its press is still heard, and refused with a sound.
  void setEnabled(bool enabled);
  bool enabled() const { return enabled_; }

 private:
  TextField* caption() const;

  bool enabled_ = true;
};

}  // namespace gui
