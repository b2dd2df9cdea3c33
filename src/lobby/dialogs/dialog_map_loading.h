// Shown while a battle loads.
#pragma once

#include "lobby/dialogs/view.h"

namespace lobby {

class Dialog_MapLoading : public Symbol {
 public:
  explicit Dialog_MapLoading(Gui& gui) : Symbol(gui, "asset_dlg_map_loading") {}
  void fillup(bool enable_cancel, bool tutorial_runs);  // `enable_cancel` shows btn_close
  void setProgress(unsigned loaded, unsigned total);

  Button& btn_close = child("btn_close");

 private:
  runtime::DisplayObject& wg_texts_ = displayObject("wg_texts");
  TextField& lbl_progress_ = child("wg_texts.lbl_progress");
};

}  // namespace lobby
