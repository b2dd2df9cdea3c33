// A daily quest, and its reward.
#pragma once

#include <optional>

#include "lobby/dialogs/view.h"

namespace lobby {

class Dialog_QuestTracker : public Symbol {
 public:
  explicit Dialog_QuestTracker(Gui& gui) : Symbol(gui, "asset_dlg_quest_tracker") {}
  // `reward_type` is a ResourceType. `type` is the quest's own type, which determines the background.
  void fillup(std::string_view text, std::uint32_t reward, std::string_view reward_type,
              std::uint32_t rating_reward, std::string_view type);
  void update(double seconds_left);  // once a frame, with the time until the next day

  Button& btn_close = child("btn_close");

 private:
  TextField& lbl_note_ = child("lbl_note");
  TextField& lbl_timer_ = child("lbl_timer");
  TextField& lbl_rating_reward_ = child("lbl_rating_reward");
};

class Dialog_QuestRewards : public Symbol {
 public:
  explicit Dialog_QuestRewards(Gui& gui) : Symbol(gui, "asset_dlg_quest_rewards") {}
  // `reward_type` is a ResourceType. `new_league_name` is only set if the player has reached another league.
  void fillup(std::string_view title, std::string_view text, std::uint32_t reward,
              std::string_view reward_type, std::uint32_t rating_reward,
              const std::optional<std::string>& new_league_name);

  Button& btn_close = child("btn_close");

 private:
  TextField& lbl_title_ = child("wg_title_bar.lbl_title");
  TextField& lbl_note_ = child("lbl_note");
  TextField& lbl_rating_reward_ = child("lbl_rating_reward");
  TextField& lbl_new_league_ = child("lbl_new_league");
};

}  // namespace lobby
