// Lets the player choose a name, once.
#pragma once

#include "lobby/dialogs/view.h"
#include "runtime/input_field.h"

namespace lobby {

class Dialog_ChangeName : public Symbol {
 public:
  static constexpr std::size_t min_chars = 5;

  explicit Dialog_ChangeName(Gui& gui);
  void fillup() { lbl_name.setText(""); }
  void falseInputReaction();  // called if the name is too short or contains invalid characters

  runtime::InputField& lbl_name = child("lbl_name");
  Button& btn_close = child("btn_close");
  Button& btn_set = child("btn_set");

 private:
  TextField& lbl_caution_ = child("lbl_caution");
  const runtime::Rgb caution_color_ = lbl_caution_.style().color;
};

}  // namespace lobby
