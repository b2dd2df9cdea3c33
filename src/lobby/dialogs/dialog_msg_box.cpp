#include "lobby/dialogs/dialog_msg_box.h"

#include <algorithm>

#include "gui/gui.h"

namespace lobby {

MsgBox::MsgBox(Gui& gui, const char* layout) : Symbol(gui, layout) {
  for (const auto& child : children()) y_of_children_.push_back(child->y);
}

void MsgBox::fillup(std::string_view title, std::string_view message) {
  lbl_title_.setText(title);
  lbl_message_.setText(message);
  const double height = lbl_message_.textSize().y;
  fitBoxTo(height);
  lbl_message_.y = message_center_ - height / 2;
  constexpr double margin = 4;
  lbl_message_.resize(lbl_message_.style().boxWidth, height + margin);
}

// Shrinks the box for a short message and enlarges it for a long one. Moves the children above and below the
// message accordingly.
void MsgBox::fitBoxTo(double text_height) {
  constexpr double shortest = 100, margins = 30, most_growth = 150;
  const bool needsGrowth = text_height > message_height_;  // the margins alone don't enlarge the box
  const double tallest = needsGrowth ? message_height_ + most_growth : message_height_;
  const double new_height = std::clamp(text_height + margins, shortest, tallest);
  const double inward_shift = (message_height_ - new_height) / 2;  // of both edges; negative if the box grows
  for (std::size_t i = 0; i < y_of_children_.size(); ++i) {
    const bool isAboveCenter = y_of_children_[i] < message_center_;
    childAt(static_cast<int>(i)).y = y_of_children_[i] + (isAboveCenter ? inward_shift : -inward_shift);
  }
  wg_pad_.resize({wg_pad_.size().x, pad_height_ - 2 * inward_shift});
}

void Dialog_ConfirmationMsgBox::fillup(std::optional<std::string_view> title, std::string_view message) {
  MsgBox::fillup(title ? *title : gui.language.tr("ПОДТВЕРЖДЕНИЕ", "CONFIRMATION"), message);
}

}  // namespace lobby
