#include "lobby/dialogs/dialog_msg_box.h"

#include <algorithm>

#include "gui/gui.h"

namespace lobby {

MsgBox::MsgBox(Gui& gui, const char* layout) : Symbol(gui, layout) {
  for (const auto& child : children()) layout_y_.push_back(child->y);
}

void MsgBox::fillup(std::string_view title, std::string_view message) {
  lbl_title_.setText(title);
  lbl_message_.setText(message);
  const double height = lbl_message_.textSize().y;
  fitTo(height);
  lbl_message_.y = center_line_ - height / 2;
  lbl_message_.resize(lbl_message_.style().boxWidth, height + 4);
}

// Shrinks the box for a short message and enlarges it for a long one. Moves the children above and below the
// message accordingly.
void MsgBox::fitTo(double height) {
  constexpr double shortest = 100, air = 30, growth = 150;
  const double most = height > room_ ? room_ + growth : room_;
  const double spare = (room_ - std::clamp(height + air, shortest, most)) / 2;
  for (std::size_t i = 0; i < layout_y_.size(); ++i) {
    childAt(static_cast<int>(i)).y = layout_y_[i] + (layout_y_[i] < center_line_ ? spare : -spare);
  }
  wg_pad_.resize({wg_pad_.size().x, pad_height_ - 2 * spare});
}

void Dialog_ConfirmationMsgBox::fillup(std::optional<std::string_view> title, std::string_view message) {
  MsgBox::fillup(title ? *title : gui.language.tr("ПОДТВЕРЖДЕНИЕ", "CONFIRMATION"), message);
}

}  // namespace lobby
