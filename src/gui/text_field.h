// A text in a view, which can be shrunk or shortened to fit its box.
#pragma once

#include <optional>
#include <vector>

#include "runtime/text_field.h"

namespace gui {

class TextField : public runtime::TextField {
 public:
  using runtime::TextField::TextField;

  void setText(std::string_view text) override;
  void resize(double width, double height);  // changes the size of its box

  // What happens to a text that is too long for its box: `smaller` reduces the letters until the text fits on
  // one line; `shorter` cuts off the end, which suits names that players choose. In layouts:
  // overflow="shorter"
  enum class Overflow { smaller, shorter };
  void setOverflow(Overflow overflow);

  // Moves the field so that its visible letters are vertically centred where its box was centred before.
  void alignVertically();
  void restoreAlignment();  // undoes `alignVertically`

 private:
  void fit();

  std::optional<Overflow> overflow_;  // not set: the text may be larger than its box
  std::string fullText_;              // the text before it was shortened
  double fullSize_ = 0;               // height of the letters before they were reduced
  // The y of the text's centre in the parent; only set while `alignVertically` is in effect
  std::optional<double> centerLine_;
};

// For texts whose letters shouldn't have just any height, as with `Overflow::smaller`, but one of these. Sets
// the first one at which the text fits into its box on one line, with a small margin. Heights above that of
// the box are skipped. If no height fits, the text keeps the last one that was tried, and the function
// returns false.
bool FitTextIntoWidth(runtime::TextField& text, const std::vector<double>& heights);

}  // namespace gui
