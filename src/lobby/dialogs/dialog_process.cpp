#include "lobby/dialogs/dialog_process.h"

#include "gui/gui.h"
#include "gui/progress_wheel_widget.h"

namespace lobby {

Dialog_Processing::Dialog_Processing(Gui& gui) : Symbol(gui, "asset_dlg_msgbox_processing") {
  constexpr double radius = 30, inner_radius = 17;
  auto& wheel = make<ProgressWheelWidget>(gui.application, radius, inner_radius);
  const double center_x = lbl_message_.width() / 2;  // the label is as wide as the dialog
  constexpr double center_y = 135;
  wheel.setPosition({center_x, center_y});
}

Dialog_Process::Dialog_Process(Gui& gui)
    : Symbol(gui, "asset_dlg_msgbox_process"),
      wheel_(make<ProgressWheelWidget>(gui.application, /*radius=*/25, /*inner_radius=*/15)) {
  // The wheel takes the place of the button, which is hidden meanwhile.
  const runtime::Point button_center = btn_close.getBounds(this).center();
  wheel_.setPosition({button_center.x, button_center.y - 20});
  onShow();
}

void Dialog_Process::onShow() { showOnly(lbl_message_, {"ОЖИДАНИЕ", "WAITING"}); }

void Dialog_Process::onFailure(bool refused) {
  const TextField& reason = refused ? lbl_refusal_ : lbl_error_;
  showOnly(reason, {"НЕЗАДАЧА", "FAILURE"});
}

// Shows one of the three texts of the layout. Below it is a wheel while the player has to wait, and a button
// after a failure.
void Dialog_Process::showOnly(const TextField& text, core::Text title) {
  lbl_title_.setText(gui.language.tr(title));
  lbl_message_.visible = &text == &lbl_message_;
  lbl_error_.visible = &text == &lbl_error_;
  lbl_refusal_.visible = &text == &lbl_refusal_;

  const bool is_waiting = lbl_message_.visible;
  wheel_.visible = is_waiting;
  btn_close.visible = !is_waiting;
}

}  // namespace lobby
