#include "lobby/dialogs/dialog_msg_box.h"

#include <algorithm>

#include "gui/gui.h"

namespace lobby {

MsgBox::MsgBox(Gui& gui, const char* layout) : Symbol(gui, layout) {
  for (const auto& child : children()) original_y_of_children_.push_back(child->y);
}

// Resizes the box for the message, and shows the message in its middle.
void MsgBox::fillup(std::string_view title, std::string_view message) {
  lbl_title_.setText(title);
  lbl_message_.setText(message);
  const double height = lbl_message_.textSize().y;
  fitBoxTo(height);

  lbl_message_.y = original_message_center_ - height / 2;
  constexpr double margin = 4;
  lbl_message_.resize(lbl_message_.style().boxWidth, height + margin);
}

// Shrinks the box for a short message and enlarges it for a long one. Moves the children above and below the
// message accordingly.
void MsgBox::fitBoxTo(double text_height) {
  const double growth = boxGrowth(text_height);
  for (std::size_t i = 0; i < original_y_of_children_.size(); ++i) {
    const double original_y = original_y_of_children_[i];
    const bool is_above_center = original_y < original_message_center_;
    const double shift = is_above_center ? -growth / 2 : growth / 2;
    childAt(static_cast<int>(i)).y = original_y + shift;
  }
  wg_pad_.resize({wg_pad_.size().x, original_pad_height_ + growth});
}

// Returns how much higher than in its layout the box has to be. The result is negative if the box can shrink.
double MsgBox::boxGrowth(double text_height) const {
  constexpr double lowest = 100, margins = 30, most_growth = 150;
  double highest = original_message_height_;
  const bool is_text_too_high = text_height > original_message_height_;  // only then, the box can grow
  if (is_text_too_high) highest += most_growth;

  const double new_height = std::clamp(text_height + margins, lowest, highest);
  return new_height - original_message_height_;
}

void Dialog_ConfirmationMsgBox::fillup(std::optional<std::string_view> title, std::string_view message) {
  const std::string_view default_title = gui.language.tr("ПОДТВЕРЖДЕНИЕ", "CONFIRMATION");
  MsgBox::fillup(title.value_or(default_title), message);
}

}  // namespace lobby
