// Offers a reward for watching a video.
#pragma once

#include "lobby/dialogs/view.h"

namespace lobby {

class Dialog_Rewads : public Symbol {
 public:
  explicit Dialog_Rewads(Gui& gui) : Symbol(gui, "asset_dlg_msgbox_rewads") {}
  // Shows what the player gets for watching a video. `type` is a ResourceType.
  void fillup(std::string_view type, std::uint32_t reward);

  Button &btn_yes = child("btn_yes"), &btn_no = child("btn_no");
};

}  // namespace lobby
