// A text of a view.
#pragma once

#include <optional>

#include "runtime/text_field.h"

namespace gui {

class TextField : public runtime::TextField {
 public:
  using runtime::TextField::TextField;

  void setText(std::string_view text) override;
  void resize(double width, double height);  // its box

  // What becomes of a text that is too long for the box: in smaller letters it stays on one line, and names
  // that others chose lose their end. Layouts say it: overflow="shorter"
  enum class Overflow { none, smaller, shorter };
  void setOverflow(Overflow overflow);

  // Centres what is drawn of the text, not its box, on the line on which the box was centred at first.
  void alignVertically();
  void restoreAlignment();  // puts the box back there

 private:
  void fit();

  Overflow overflow_ = Overflow::none;
  std::string fullText_;              // the text, when that isn't none
  double size_ = 0;                   // of its letters, if it fits
  std::optional<double> centerLine_;  // in the parent's space
};

}  // namespace gui
