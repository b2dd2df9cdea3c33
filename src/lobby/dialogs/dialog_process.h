// Boxes that are shown while the player has to wait.
#pragma once

#include "core/language.h"
#include "lobby/dialogs/view.h"

namespace gui {
class ProgressWheelWidget;
}

namespace lobby {

class Dialog_Processing : public Symbol {
 public:
  explicit Dialog_Processing(Gui& gui);
  void fillup(std::string_view text) { lbl_message_.setText(text); }

 private:
  TextField& lbl_message_ = child("lbl_message");
};

// Shown while the server is processing a request; if the request fails, shows the reason
class Dialog_Process : public Symbol {
 public:
  explicit Dialog_Process(Gui& gui);
  void onShow();
  void onFailure(bool refused);  // true if the server rejected the request, false if the connection failed
  void rescale(double scale) { setScale(scale); }

  Button& btn_close = child("btn_close");

 private:
  void showOnly(const TextField& text, core::Text title);

  TextField& lbl_title_ = child("wg_title_bar.lbl_title");
  TextField& lbl_message_ = child("lbl_message");
  TextField& lbl_error_ = child("lbl_error");
  TextField& lbl_refusal_ = child("lbl_refusal");
  ProgressWheelWidget& wheel_;
};

}  // namespace lobby
