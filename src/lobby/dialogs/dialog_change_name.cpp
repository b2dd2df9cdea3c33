#include "lobby/dialogs/dialog_change_name.h"

#include <algorithm>

#include "gui/gui.h"

namespace lobby {

Dialog_ChangeName::Dialog_ChangeName(Gui& gui) : Symbol(gui, "asset_dlg_change_name") {
  lbl_caution_.setText(gui.language.tr(
      "Внимание, изменить имя можно лишь один раз. Допустимы только латинские символы (минимум %1).",
      "Attention: you can change your name only once. Use Latin letters only (at least %1).", {min_chars}));
  lbl_name.accepts = [this](const std::string& text) {
    const bool isLatin =
        std::ranges::all_of(text, [](char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); });
    if (!isLatin) falseInputReaction();
    return isLatin;
  };
}

void Dialog_ChangeName::falseInputReaction() {
  PulseTextColor(gui, lbl_caution_, color_, 0xFFFFFF, 0.5, "nickname");
  gui.sounds.Play("gui_cancel");
}

}  // namespace lobby
