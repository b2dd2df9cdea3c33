// Boxes that show a message or ask a question.
#pragma once

#include <vector>

#include "gui/panel.h"
#include "lobby/dialogs/view.h"

namespace lobby {

// The message is centred in its field, whatever its length, and the box is as high as needed.
class MsgBox : public Symbol {
 public:
  void fillup(std::string_view title, std::string_view message);

 protected:
  MsgBox(Gui& gui, const char* layout);

 private:
  void fitBoxTo(double text_height);
  double boxGrowth(double text_height) const;

  TextField& lbl_title_ = child("wg_title_bar.lbl_title");
  TextField& lbl_message_ = child("lbl_message");
  gui::Panel& wg_pad_ = child("wg_pad");
  const double original_message_height_ = lbl_message_.height(),
               original_message_center_ = lbl_message_.y + original_message_height_ / 2,
               original_pad_height_ = wg_pad_.size().y;
  std::vector<double> original_y_of_children_;
};

class Dialog_DefaultMsgBox : public MsgBox {
 public:
  explicit Dialog_DefaultMsgBox(Gui& gui) : MsgBox(gui, "asset_dlg_msgbox_default") {}

  Button& btn_close = child("btn_close");
};

// These are separate classes, so that a notice or a fatal error can be shown while another message box is
// open.
class Dialog_NoticeMsgBox : public Dialog_DefaultMsgBox {
  using Dialog_DefaultMsgBox::Dialog_DefaultMsgBox;
};
class Dialog_FatalMsgBox : public Dialog_DefaultMsgBox {
  using Dialog_DefaultMsgBox::Dialog_DefaultMsgBox;
};

class Dialog_ConfirmationMsgBox : public MsgBox {
 public:
  explicit Dialog_ConfirmationMsgBox(Gui& gui) : MsgBox(gui, "asset_dlg_msgbox_confirmation") {}
  // The default title is "CONFIRMATION".
  void fillup(std::optional<std::string_view> title, std::string_view message);

  Button& btn_yes = child("btn_yes");
  Button& btn_no = child("btn_no");
};

}  // namespace lobby
