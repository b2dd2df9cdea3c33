#include "lobby/dialogs/dialog_quests.h"

#include <algorithm>
#include <cmath>

#include "core/durations.h"
#include "core/formats.h"
#include "gui/gui.h"
#include "lobby/dialogs/resource_icon.h"
#include "lobby/rules/daily_quest.h"
#include "lobby/rules/enums.h"

namespace lobby {

// Shows the amount with its icon, in the colour of the resource.
static void showResourceReward(Symbol& dialog, const QuestGain& gain) {
  showResource(dialog, gain.reward_type);
  runtime::Rgb color = 0xFF7979;  // light red, for other resources
  if (gain.reward_type == ResourceType::EMERALDS) color = 0x9BFF59;
  if (gain.reward_type == ResourceType::COINS) color = 0xFF9900;
  TextField& lbl_reward = dialog.child("lbl_reward");
  lbl_reward.setText("+" + core::FormatPrice(gain.reward));
  lbl_reward.setColor(color);
}

void Dialog_QuestTracker::fillup(const QuestType& quest, std::string_view text, const QuestGain& gain) {
  lbl_note_.setText(text);
  showResourceReward(*this, gain);
  std::string rating = "00";  // in the top league, where quests bring no rating
  if (gain.rating_reward > 0) rating = "+" + std::to_string(gain.rating_reward);
  lbl_rating_reward_.setText(rating);

  // Some quests share a background, so all are hidden first.
  for (const QuestType& other : QuestType::all_known) displayObject(other.back).visible = false;
  displayObject(quest.back).visible = true;
}

void Dialog_QuestTracker::update(double seconds_left) {
  // When a day has just ended, the time is infinite until the server sends the end of the next one. Shows 0
  // in that case.
  double shown_seconds = 0;
  if (std::isfinite(seconds_left)) shown_seconds = std::max(0., seconds_left);
  lbl_timer_.setText(core::FormatClockTimeInterval(/*ms=*/shown_seconds * 1000));
}

void Dialog_QuestRewards::fillup(std::string_view title, std::string_view text, const QuestGain& gain,
                                 const std::optional<std::string>& new_league_name) {
  lbl_title_.setText(title);
  lbl_note_.setText(text);
  showResourceReward(*this, gain);
  lbl_rating_reward_.setText("+" + std::to_string(gain.rating_reward));
  lbl_new_league_.visible = new_league_name.has_value();
  if (new_league_name) {
    lbl_new_league_.setText(
        gui.language.tr("Новая лига: %1!", "You have reached the %1 League!", {*new_league_name}));
  }
}

}  // namespace lobby
