// A daily quest, and its reward.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "lobby/dialogs/view.h"

namespace lobby {

struct QuestType;

struct QuestGain {
  std::string reward_type;  // a ResourceType
  std::uint32_t reward = 0;
  std::uint32_t rating_reward = 0;  // in addition to the resource
};

class Dialog_QuestTracker : public Symbol {
 public:
  explicit Dialog_QuestTracker(Gui& gui) : Symbol(gui, "asset_dlg_quest_tracker") {}
  // Shows the text above the background of this kind of quest.
  void fillup(const QuestType& quest, std::string_view text, const QuestGain& gain);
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
  // `new_league_name` is only set if the player has reached another league.
  void fillup(std::string_view title, std::string_view text, const QuestGain& gain,
              const std::optional<std::string>& new_league_name);

  Button& btn_close = child("btn_close");

 private:
  TextField& lbl_title_ = child("wg_title_bar.lbl_title");
  TextField& lbl_note_ = child("lbl_note");
  TextField& lbl_rating_reward_ = child("lbl_rating_reward");
  TextField& lbl_new_league_ = child("lbl_new_league");
};

}  // namespace lobby
