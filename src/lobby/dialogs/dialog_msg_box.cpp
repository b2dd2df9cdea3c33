#include "lobby/dialogs/dialog_msg_box.h"

#include <algorithm>

#include "gui/gui.h"

namespace lobby {

MsgBox::MsgBox(Gui& gui, const char* layout) : Symbol(gui, layout) {
  for (const auto& child : children()) original_y_of_children_.push_back(child->y);
}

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
  constexpr double lowest = 100, margins = 30, most_growth = 150;
  const double original_height = original_message_height_, needed_height = text_height + margins;
  const bool canOnlyShrink = text_height <= original_height;  // the margins alone don't enlarge the box
  const double new_height = canOnlyShrink ? std::clamp(needed_height, lowest, original_height)
                                          : std::min(needed_height, original_height + most_growth);
  const double growth = new_height - original_height;  // negative if the box shrinks
  for (std::size_t i = 0; i < original_y_of_children_.size(); ++i) {
    const bool isAboveCenter = original_y_of_children_[i] < original_message_center_;
    childAt(static_cast<int>(i)).y = original_y_of_children_[i] + (isAboveCenter ? -growth / 2 : growth / 2);
  }
  wg_pad_.resize({wg_pad_.size().x, original_pad_height_ + growth});
}

void Dialog_ConfirmationMsgBox::fillup(std::optional<std::string_view> title, std::string_view message) {
  MsgBox::fillup(title ? *title : gui.language.tr("ПОДТВЕРЖДЕНИЕ", "CONFIRMATION"), message);
}

}  // namespace lobby
