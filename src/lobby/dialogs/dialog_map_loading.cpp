#include "lobby/dialogs/dialog_map_loading.h"

#include <string>

#include "gui/gui.h"

namespace lobby {

void Dialog_MapLoading::fillup(bool enable_cancel, bool tutorial_runs) {
  btn_close.visible = enable_cancel;
  constexpr double centred = 46;  // the texts move down, since there is no button below them
  wg_texts_.y = enable_cancel ? 0 : centred;

  if (tutorial_runs) {
    lbl_progress_.setText(gui.language.tr("Создаем мир", "Creating the world"));
  } else {
    lbl_progress_.setText(gui.language.tr("Противник найден!", "Opponent found!"));
  }
}

void Dialog_MapLoading::setProgress(unsigned loaded, unsigned total) {
  lbl_progress_.setText(std::to_string(loaded) + " / " + std::to_string(total));
}

}  // namespace lobby
