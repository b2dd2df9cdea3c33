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
  // Called with a row (0 to 5), its button on the page, and the columns of its achievements whose rewards
  // haven't been collected
  using Collect = std::function<void(std::uint32_t row_index, std::size_t button_idx,
                                     const std::vector<std::uint32_t>& reward_slots)>;
  // `session` is that of the player who looks. Only that player's own achievements have rewards to collect.
  void fillup(const User& player, const GameSession& session, Collect on_collect_click_fn);
  void disableRewardButton(std::size_t button_idx);  // its rewards have been collected

  Button& btn_close = child("btn_close");

 private:
  struct Row {
    Symbol& row;
    TextField& lbl_category = row.child("lbl_category");
    TextField& lbl_reward = row.child("lbl_reward");
    Button& btn_collect = row.child("btn_collect");
    std::array<Symbol*, 4> slots = row.children("wg_slot");
    std::vector<std::uint32_t> uncollected = {};
  };
  void showPage(std::uint32_t page);

  std::array<Row, 3> rows_ = children("wg_row");
  PageNavigationWidget& pages_;
  std::uint32_t page_ = 0;
  const User* player_ = nullptr;
  const GameSession* session_ = nullptr;
  Collect on_collect_click_fn_;
};

}  // namespace lobby
