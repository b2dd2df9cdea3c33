// A text of a view.
#pragma once

#include <optional>

#include "runtime/text_field.h"

namespace gui {

class TextField : public runtime::TextField {
 public:
  using runtime::TextField::TextField;

  void setText(std::string_view text) override;
  void resize(double width, double height);  // changes the size of its box

  // What happens to a text that is too long for the box: `smaller` reduces its letters so that it fits on one
  // line; `shorter` cuts off its end, for names that players choose. In layouts: overflow="shorter"
  enum class Overflow { none, smaller, shorter };
  void setOverflow(Overflow overflow);

  // Centres the drawn text vertically where its box was centred before.
  void alignVertically();
  void restoreAlignment();  // centres the box there again

 private:
  void fit();

  Overflow overflow_ = Overflow::none;
  std::string fullText_;              // the text before it was shortened
  double size_ = 0;                   // of the letters, before they were made smaller
  std::optional<double> centerLine_;  // in the parent's space
};

}  // namespace gui
