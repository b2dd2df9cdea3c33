// Rewards that the player has just received.
#pragma once

#include <optional>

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
  // `chest_size` is a TrophyChestType, `total_time` is in seconds. `error_code` is the reason why the chest
  // couldn't be stored in the warehouse; not set if it was stored. `warehouse` is the warehouse's name.
  void fillup(std::string_view chest_size, double total_time, const std::optional<std::string>& error_code,
              bool worldmap_chest, std::string_view warehouse);

  Button& btn_close = child("btn_close");

 private:
  void showTime(double total_time, bool worldmap_chest, std::string_view size_word);
  void showError(const std::string& error_code, bool worldmap_chest, std::string_view size_word,
                 std::string_view warehouse);

  TextField& lbl_title_ = child("wg_title_bar.lbl_title");
  TextField& lbl_note_ = child("lbl_note");
  TextField& lbl_timer_ = child("lbl_timer");
  TextField& lbl_error_ = child("lbl_error");
};

}  // namespace lobby
