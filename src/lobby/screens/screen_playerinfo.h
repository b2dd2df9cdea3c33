// The player's resources, statistics and rank. Opened by `Navigator::showPlayerInfoScreen`.
#pragma once

#include "lobby/dialogs/user_stats_pane.h"
#include "lobby/rules/resources.h"
#include "lobby/screens/screen.h"

namespace lobby {

class GameSession;
class User;

class Screen_PlayerInfo : public Screen {
 public:
  explicit Screen_PlayerInfo(Gui& gui);
  void fillup(User& user, const GameSession& session);
  std::optional<std::string_view> title() const override;

  Button& btn_back = child("btn_back");
  struct Count {
    const Resource& resource;
    Button& btn_info;
  };
  std::vector<Count> counts;  // one for each resource that is shown

 private:
  Widget_UserStatsPane user_stats_pages_{symbol("wg_stats")};
  TextField& lbl_rank_ = child("lbl_rank");
  TextField& lbl_notice_ = child("lbl_notice");
  Symbol& wg_rank_icon_ = child("wg_rank_icon");
};

}  // namespace lobby
