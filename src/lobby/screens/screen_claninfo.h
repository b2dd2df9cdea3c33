// The player's clan: its statistics, and its members, eight on a page. Opened by
// `Navigator::showClanManagement`.
#pragma once

#include <functional>
#include <vector>

#include "lobby/data/game_session.h"
#include "lobby/dialogs/user_stats_pane.h"
#include "lobby/screens/screen.h"

namespace lobby {

class Screen_ClanInfo : public Screen {
 public:
  using ShowProfile = std::function<void(const std::string& qvuid)>;

  explicit Screen_ClanInfo(Gui& gui);
  // `clan` must contain its list of members.
  void fillup(const GameSession& session, const Clan& clan, ShowProfile on_member_profile_click_fn);
  std::optional<std::string_view> title() const override;

  Button &btn_back = child("btn_back"), &btn_leave_clan = child("btn_leave_clan"),
         &btn_take_leadership = child("btn_take_leadership");

 private:
  struct Row {
    Symbol& symbol;
    TextField &lbl_name = symbol.child("lbl_name"), &lbl_index = symbol.child("lbl_index"),
              &lbl_deposit = symbol.child("lbl_deposit");
    DisplayObject& wg_leader_icon = symbol.child("wg_leader_icon");
    Symbol& wg_rank_icon = symbol.child("wg_rank_icon");
  };
  void sortMembers();
  void showPage(std::size_t page);
  void showMember(const Row& row, std::size_t index);

  Widget_UserStatsPane wg_stats_mgr_{symbol("wg_stats")};
  std::array<Row, 8> wg_memberlist_ = symbol("wg_members").children("wg_slot");
  DisplayObject& lbl_notice_ = child("lbl_notice");
  std::vector<ClanMember> members_;  // in the order shown: the leader, then the others by their donations
  std::size_t page_offset_ = 0;      // index of the first member on the page
  std::string leader_qvuid_;
  ShowProfile on_member_profile_click_fn_;
};

}  // namespace lobby
