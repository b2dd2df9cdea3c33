#include "lobby/dialogs/dialog_change_name.h"

#include <algorithm>

#include "gui/gui.h"

namespace lobby {

static bool isLatinLetter(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); }

Dialog_ChangeName::Dialog_ChangeName(Gui& gui) : Symbol(gui, "asset_dlg_change_name") {
  const std::string caution = gui.language.tr(
      "Внимание, изменить имя можно лишь один раз. Допустимы только латинские символы (минимум %1).",
      "Attention: you can change your name only once. Use Latin letters only (at least %1).", {min_chars});
  lbl_caution_.setText(caution);

  // Called with what the player types. If this returns false, the field ignores it.
  lbl_name.accepts = [this](const std::string& text) {
    const bool is_latin = std::ranges::all_of(text, isLatinLetter);
    if (!is_latin) falseInputReaction();
    return is_latin;
  };
}

// Highlights the text that explains which names are allowed.
void Dialog_ChangeName::falseInputReaction() {
  constexpr runtime::Rgb white = 0xFFFFFF;
  constexpr double seconds = 0.5;
  constexpr char pulse_id[] = "nickname";  // replaces a pulse that is still running
  PulseTextColor(gui, lbl_caution_, caution_color_, white, seconds, pulse_id);
  gui.sounds.Play("gui_cancel");
}

}  // namespace lobby
