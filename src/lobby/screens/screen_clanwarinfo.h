// The current state of a clan war, or its result. Opened by `Navigator::fetchAndShowClanWarInfo`.
#pragma once

#include <optional>
#include <span>

#include "lobby/data/clan_war.h"
#include "lobby/screens/screen.h"

namespace lobby {

class Screen_ClanWarInfo : public Screen {
 public:
  explicit Screen_ClanWarInfo(Gui& gui);
  // `takes_part` shows the time until the next turn, `enable_enter` the button that opens the war's map.
  void fillup(const ClanWar& clanwar, bool takes_part, bool enable_enter);
  // Called once a frame, with the time until the next turn; not set if there is none
  void update(std::optional<double> next_turn_ms);
  std::optional<std::string_view> title() const override;

  Button& btn_back = child("btn_back");
  Button& btn_action = child("wg_slot.btn_action");  // opens the war's map

 private:
  struct Row {
    Symbol& symbol;
    TextField& lbl_index = symbol.child("lbl_index");
    TextField& lbl_name = symbol.child("lbl_name");
    TextField& lbl_damage = symbol.child("lbl_damage");
  };
  using List = std::array<Row, 7>;
  static void fillList(const List& list, std::span<const ClanWarPlayer> team, std::string_view total_caption);
  void showCurrentTurn(const ClanWar& clanwar);
  void showResults(const ClanWar& clanwar, const ClanWarResults& results);

  Symbol& wg_slot_ = child("wg_slot");
  DisplayObject& wg_timer_block_ = child("wg_timer_block");
  TextField& lbl_timer_ = child("wg_timer_block.lbl_timer");
  TextField& lbl_status_ = child("lbl_status");  // the winner
  TextField& lbl_notice_ = child("lbl_notice");
  std::array<TextField*, 2> lbl_tags_{&textField("lbl_clan1_tag"), &textField("lbl_clan2_tag")};
  const std::array<List, 2> lists_{symbol("wg_clan1_list").children("wg_row"),
                                   symbol("wg_clan2_list").children("wg_row")};
};

}  // namespace lobby
