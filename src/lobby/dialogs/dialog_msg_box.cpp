#include "lobby/dialogs/dialog_msg_box.h"

#include "gui/gui.h"

namespace lobby {

void MsgBox::fillup(std::string_view title, std::string_view message) {
  lbl_title_.setText(title);
  lbl_message_.setText(message);
  const double height = lbl_message_.textSize().y;
  lbl_message_.y = centerLine_ - height / 2;
  lbl_message_.resize(lbl_message_.style().boxWidth, height + 4);
}

void Dialog_ConfirmationMsgBox::fillup(const std::optional<std::string>& title, std::string_view message) {
  MsgBox::fillup(title ? *title : gui.language.tr("ПОДТВЕРЖДЕНИЕ", "CONFIRMATION"), message);
}

}  // namespace lobby
