// A text of a view.
#pragma once

#include <optional>

#include "runtime/text_field.h"

namespace gui {

class TextField : public runtime::TextField {
 public:
  using runtime::TextField::TextField;

  void resize(double width, double height);  // its box

  // Centres what is drawn of the text, not its box, on the line on which the box was centred at first.
  void alignVertically();
  void restoreAlignment();  // puts the box back there

 private:
  std::optional<double> centerLine_;  // in the parent's space
};

}  // namespace gui
