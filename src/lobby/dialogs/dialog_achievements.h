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
  // The rewards that the player collects by a click: all of a row that aren't collected yet.
  struct Rewards {
    std::uint32_t row_index = 0;  // 0 to 2 on the first page, 3 to 5 on the second
    std::vector<std::uint32_t> columns = {};
    std::size_t button_idx = 0;  // position of the row, and of its button, on the page
  };
  using Collect = std::function<void(const Rewards& rewards)>;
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
    Rewards uncollected = {};
  };
  bool isOwn() const;
  int firstPageWithReward() const;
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
