#include "lobby/screens/screen_matchmaking.h"

#include "core/formats.h"
#include "gui/gui.h"

namespace lobby {

std::optional<std::string_view> Screen_MatchMaking::title() const {
  return gui.language.tr("РЕЖИМ ИГРЫ", "GAME MODE");
}

void Screen_MatchMaking::fillup(const Modes& modes) {
  wg_duel_disable_.visible = !modes.duel_enabled;
  wg_reward_block_.visible = modes.duel_enabled;
  btn_duel.setEnabled(modes.duel_enabled);
  wg_reward.visible = modes.duel_extra_reward > 0;
  lbl_reward_.setText("+" + std::to_string(modes.duel_extra_reward));

  wg_dungeon_disable_.visible = !modes.has_clan;
  wg_dungeon_price_.visible = modes.has_clan;
  btn_dungeon.setEnabled(modes.has_clan);
  lbl_price_.setText(std::to_string(modes.dungeon_price));

  const int required_rating = modes.arena_rating;  // -1 if the player has reached it
  const bool is_arena_locked = required_rating >= 0;
  wg_arena_disable_.visible = is_arena_locked;
  btn_arena.setEnabled(!is_arena_locked);
  lbl_rating_required_.setText(core::FormatPrice(required_rating) + "+");  // only visible if it is locked

  fillupTutorialCampaignStage(modes.campaign_stage);
}

void Screen_MatchMaking::fillupTutorialCampaignStage(int stage) {
  const bool is_mission = stage >= 0 && stage <= 2;
  if (is_mission) {
    // `stage` is the number of missions that are over, so the first one shows "0/3".
    btn_practice.setText(gui.language.tr("МИССИЯ %1/3", "MISSION %1/3", {stage}));
  } else {
    btn_practice.setText(gui.language.tr("ПРАКТИКА", "PRACTICE"));
  }
}

}  // namespace lobby
