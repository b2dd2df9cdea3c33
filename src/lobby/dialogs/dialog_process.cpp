#include "lobby/dialogs/dialog_process.h"

#include "gui/gui.h"
#include "gui/progress_wheel_widget.h"

namespace lobby {

Dialog_Processing::Dialog_Processing(Gui& gui) : Symbol(gui, "asset_dlg_msgbox_processing") {
  make<ProgressWheelWidget>(gui.application, 30, 17).setPosition({lbl_message_.width() / 2, 135});
}

Dialog_Process::Dialog_Process(Gui& gui)
    : Symbol(gui, "asset_dlg_msgbox_process"), wheel_(make<ProgressWheelWidget>(gui.application, 25, 15)) {
  wheel_.setPosition({width() / 2, height() / 2});
  onShow();
}

void Dialog_Process::setFailed(bool failed) {
  wheel_.visible = lbl_message_.visible = !failed;
  lbl_error_.visible = btn_close.visible = failed;
}

}  // namespace lobby
