// A view that fills the lobby, below the top panel.
#pragma once

#include <optional>
#include <vector>

#include "lobby/dialogs/view.h"

namespace lobby {

// The lobby scales a screen to the width of the
// display and tells it how high the display then is.
class Screen : public Symbol {
 public:
  // The caption in the top panel while the screen is on top; none hides its place there.
  virtual std::optional<std::string_view> title() const = 0;

  // Places everything anew for that height, always in the same way. As the first line of the layout says, the
  // middle of the content comes to lie at a share of the height, and some children keep their distance to the
  // lower edge.
  virtual void layoutControls(double height);

 protected:
  Screen(Gui& gui, const std::string& layout);

  static constexpr double bottomOffset = 20;  // between the lower edge and what is fixed there

 private:
  std::vector<DisplayObject*> atBottom_;
  double center_;     // 0: nothing is centred
  double middle_;     // of the content, as designed
  double shift_ = 0;  // how far the content has been moved from there
};

}  // namespace lobby
