#include "lobby/dialogs/dialog_process.h"

#include "gui/gui.h"
#include "gui/progress_wheel_widget.h"

namespace lobby {

Dialog_Processing::Dialog_Processing(Gui& gui) : Symbol(gui, "asset_dlg_msgbox_processing") {
  make<ProgressWheelWidget>(gui.application, 30, 17).setPosition({lbl_message_.width() / 2, 135});
}

Dialog_Process::Dialog_Process(Gui& gui)
    : Symbol(gui, "asset_dlg_msgbox_process"), wheel_(make<ProgressWheelWidget>(gui.application, 25, 15)) {
  wheel_.setPosition(btn_close.getBounds(this).center() - runtime::Point{0, 20});
  onShow();
}

void Dialog_Process::onShow() { say({"ОЖИДАНИЕ", "WAITING"}, lbl_message_); }
void Dialog_Process::onFailure(bool refused) {
  say({"НЕЗАДАЧА", "FAILURE"}, refused ? lbl_refusal_ : lbl_error_);
}

void Dialog_Process::say(core::Text title, const TextField& text) {
  lbl_title_.setText(gui.language.tr(title));
  for (TextField* one : {&lbl_message_, &lbl_error_, &lbl_refusal_}) one->visible = one == &text;
  wheel_.visible = lbl_message_.visible;
  btn_close.visible = !wheel_.visible;
}

}  // namespace lobby
