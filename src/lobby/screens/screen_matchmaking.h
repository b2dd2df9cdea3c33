// All kinds of battles, opened with the large button of the home screen, by
// `Navigator::showGameModeSelection`.
#pragma once

#include "lobby/screens/screen.h"

namespace lobby {

class Screen_MatchMaking : public Screen {
 public:
  explicit Screen_MatchMaking(Gui& gui) : Screen(gui, "asset_dlg_gamemode") {}
  struct Modes {
    std::uint32_t duel_extra_reward = 0;  // emeralds for the first victory; 0: none
    bool duel_enabled = true;
    int campaign_stage = -1;  // 0 to 2: the tutorial's mission that replaces practice; -1: none
    int arena_rating = -1;    // rating required for the arena; -1 if the player has reached it
    bool has_clan = false;
    std::uint32_t dungeon_price = 0;
  };
  // Enables the modes in which the player can fight now.
  void fillup(const Modes& modes);
  // Shows the tutorial's next mission (0 to 2) on the button for practice; -1 if there is none.
  void fillupTutorialCampaignStage(int stage);
  std::optional<std::string_view> title() const override;

  Button& btn_back = child("btn_back");
  Button& btn_duel = child("btn_duel");
  Button& btn_arena = child("btn_arena");
  Button& btn_worldmap = child("btn_worldmap");
  Button& btn_raid = child("btn_raid");
  Button& btn_dungeon = child("btn_dungeon");
  Button& btn_practice = child("btn_practice");
  Button& btn_duel_info = child("btn_duel_info");
  Button& btn_arena_info = child("btn_arena_info");
  Button& btn_worldmap_info = child("btn_worldmap_info");
  Button& btn_raid_info = child("btn_raid_info");
  Button& btn_contest_info = child("btn_contest_info");
  Button& btn_practice_info = child("btn_practice_info");
  Button& btn_join_clan = child("wg_dungeon_disable.btn_join_clan");

  // Marks that are updated by the code that shows the screen
  DisplayObject& wg_duel_excl_icon = child("wg_reward_block.wg_duel_excl_icon");
  DisplayObject& wg_reward = child("wg_reward_block.wg_reward");
  DisplayObject& wg_raid_excl_icon = child("wg_raid_excl_icon");
  DisplayObject& wg_wmap_excl_icon = child("wg_wmap_excl_icon");

 private:
  DisplayObject& wg_reward_block_ = child("wg_reward_block");
  TextField& lbl_reward_ = child("wg_reward_block.wg_reward.lbl_reward");
  DisplayObject& wg_duel_disable_ = child("wg_duel_disable");
  DisplayObject& wg_arena_disable_ = child("wg_arena_disable");
  TextField& lbl_rating_required_ = child("wg_arena_disable.lbl_rating_required");
  DisplayObject& wg_dungeon_disable_ = child("wg_dungeon_disable");
  DisplayObject& wg_dungeon_price_ = child("wg_dungeon_price");
  TextField& lbl_price_ = child("wg_dungeon_price.lbl_price");
};

}  // namespace lobby
