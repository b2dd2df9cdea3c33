// All achievements of a player, in two pages of three rows.
#pragma once

#include <functional>
#include <vector>

#include "lobby/dialogs/view.h"

namespace gui {
class PageNavigationWidget;
}

namespace lobby {

class GameSession;
class User;

class Dialog_Achievements : public Symbol {
 public:
  explicit Dialog_Achievements(Gui& gui);
  // Called when the player collects the rewards of a row (0 to 5). `button_idx` is the row's position on the
  // page, `reward_slots` contains the columns with uncollected rewards.
  using Collect = std::function<void(std::uint32_t row_index, std::size_t button_idx,
                                     const std::vector<std::uint32_t>& reward_slots)>;
  // `session` belongs to the player who opens the dialog. Rewards can only be collected for that player's own
  // achievements.
  void fillup(const User& player, const GameSession& session, Collect on_collect_click_fn);
  void disableRewardButton(std::size_t button_idx);  // call this when the row's rewards have been collected

  Button& btn_close = child("btn_close");

 private:
  struct Row {
    Symbol& row;
    TextField& lbl_category = row.child("lbl_category");
    TextField& lbl_reward = row.child("lbl_reward");
    Button& btn_collect = row.child("btn_collect");
    std::array<Symbol*, 4> slots = row.children("wg_slot");
    std::uint32_t row_index = 0;                  // 0 to 2 on the first page, 3 to 5 on the second
    std::vector<std::uint32_t> uncollected = {};  // columns
  };
  void showPage(std::uint32_t page);
  void showRow(std::uint32_t page, std::uint32_t tier);
  void showReward(Row& row);
  void fillupSlot(Symbol& slot, std::uint32_t category, std::uint32_t tier, bool is_earned);

  std::array<Row, 3> rows_ = children("wg_row");
  PageNavigationWidget& pages_;
  const User* player_ = nullptr;
  const GameSession* session_ = nullptr;
  Collect on_collect_click_fn_;
};

}  // namespace lobby
