// Rewards that the player has just received.
#pragma once

#include <optional>
#include <string>

#include "lobby/dialogs/view.h"

namespace lobby {

class Dialog_CollectedResources : public Symbol {
 public:
  explicit Dialog_CollectedResources(Gui& gui) : Symbol(gui, "asset_dlg_msgbox_collected_resources") {}
  // `type` is a ResourceType. The default title is "INCOME".
  void fillup(std::optional<std::string_view> title, std::string_view text, std::string_view type,
              std::uint32_t gain);

  Button& btn_close = child("btn_close");

 private:
  TextField& lbl_title_ = child("wg_title_bar.lbl_title");
  TextField& lbl_note_ = child("lbl_note");
  TextField& lbl_amount_ = child("lbl_amount");
  TextField& lbl_specialcards_ = child("lbl_specialcards");
  DisplayObject& wg_icon_ = child("wg_icon");
};

class Dialog_NewTrophy : public Symbol {
 public:
  explicit Dialog_NewTrophy(Gui& gui) : Symbol(gui, "asset_dlg_msgbox_got_trophy") {}
  struct Chest {
    std::string chest_size;                 // a TrophyChestType
    double total_time;                      // seconds until the player can open it
    std::optional<std::string> error_code;  // why it couldn't be stored; not set if it is in the warehouse
    bool worldmap_chest;                    // the player has found it on the world map; otherwise it was won
    std::string warehouse;                  // the name of this building
    bool is_warehouse_closed;               // during its upgrade
  };
  void fillup(const Chest& chest);

  Button& btn_close = child("btn_close");

 private:
  TextField& lbl_title_ = child("wg_title_bar.lbl_title");
  TextField& lbl_note_ = child("lbl_note");
  TextField& lbl_timer_ = child("lbl_timer");
  TextField& lbl_error_ = child("lbl_error");
};

}  // namespace lobby
