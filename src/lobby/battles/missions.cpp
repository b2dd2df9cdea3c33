#include "lobby/battles/missions.h"

#include "bridge/battle_kinds.h"
#include "lobby/battles/battle_cards.h"
#include "lobby/data/game_session.h"
#include "lobby/lessons/long_lesson.h"
#include "platform/static_config.h"
#include "runtime/log.h"

namespace lobby {

static const struct {
  const char* deck;
  std::vector<std::string> hand;
  const char* boss_deck;
  std::vector<std::string> boss_hand;
  std::uint32_t boss_hp, boss_rating;
  const char *board, *map_setting;
  double stupid_move_chance;
} missions[] = {
    {.deck = "c_blue_sprite:8;c_yellow_imp:8;c_red_musketer:8;c_green_driad:8",
     .hand = {"c_blue_sprite", "c_yellow_imp", "c_red_musketer", "c_green_driad", "c_yellow_imp",
              "c_blue_sprite"},
     .boss_deck = "c_blue_sprite:8;c_yellow_imp:8;c_red_musketer:8;c_green_driad:8",
     .boss_hand = {"c_blue_sprite", "c_yellow_imp", "c_red_musketer", "c_green_driad", "c_yellow_imp",
                   "c_blue_sprite"},
     .boss_hp = 2,
     .boss_rating = 10,
     .board = "tutorial",
     .map_setting = "water",
     .stupid_move_chance = 0.7},
    {.deck =
         "c_blue_sprite:5;c_red_musketer:5;c_green_driad:5;c_yellow_imp:5;w_green_needler:3;w_blue_wand:3;"
         "w_yellow_catpaw:3;w_red_hatchet:3",
     .hand = {"c_blue_sprite", "c_yellow_imp", "c_red_musketer", "c_green_driad", "c_yellow_imp",
              "c_blue_sprite"},
     .boss_deck =
         "c_blue_sprite:5;c_red_musketer:5;c_green_driad:5;c_yellow_imp:5;w_green_needler:3;w_blue_wand:3;"
         "w_yellow_catpaw:3;w_red_hatchet:3",
     .boss_hand = {"c_blue_sprite", "c_yellow_imp", "c_red_musketer", "c_green_driad", "w_blue_wand",
                   "w_green_needler"},
     .boss_hp = 2,
     .boss_rating = 20,
     .board = "mode_boss",
     .map_setting = "air",
     .stupid_move_chance = 0.6},
    {.deck =
         "sp_red_smash:1;w_red_hatchet:2;c_blue_sprite:5;d_yellow_spark:1;w_green_needler:2;w_blue_wand:1;"
         "w_yellow_catpaw:1;c_yellow_imp:5;d_green_vines:1;c_red_musketer:5;c_green_driad:5;d_red_arrow:2;"
         "d_blue_cascade:2",
     .hand = {"d_green_vines", "c_yellow_imp", "c_red_musketer", "c_green_driad", "c_yellow_imp",
              "sp_red_smash"},
     .boss_deck =
         "w_red_hatchet:2;c_blue_sprite:5;d_yellow_spark:1;w_green_needler:2;w_blue_wand:1;w_yellow_catpaw:1;"
         "c_yellow_imp:5;d_green_vines:1;c_red_musketer:5;c_green_driad:5;d_red_arrow:2;d_blue_cascade:2",
     .boss_hand = {"d_green_vines", "c_yellow_imp", "w_yellow_catpaw", "c_green_driad", "c_yellow_imp",
                   "d_red_arrow"},
     .boss_hp = 3,
     .boss_rating = 30,
     .board = "mode_boss",
     .map_setting = "fire",
     .stupid_move_chance = 0.5},
};
static_assert(std::size(missions) == NUM_MISSIONS);

// Returns the battle of a mission. The long lesson has three of them.
BattleData missionBattle(const GameSession& session, unsigned mission_idx) {
  ASSERT(mission_idx < NUM_MISSIONS, "there are three missions");
  const auto& row = missions[mission_idx];
  BattleData data = battleAgainstComputer(BattleKind::BOSSDUEL, session);
  data.turn_timeout = 1800;  // seconds
  data.board = row.board;
  data.setting = row.map_setting;
  data.stupid_move_chance = row.stupid_move_chance;

  auto& [player, boss] = data.players;
  player.hp = 6;
  player.deck = row.deck;
  player.hand = row.hand;
  // The mission decides which cards the player has. Their levels are those of the player's own cards.
  DeckPreset deck(session.items);
  deck.deserialize(row.deck);
  player.card_levels = extract_server_grinds(session, deck);

  boss.id = "mission";
  // The address is computed from this text, so a player always sees the same picture.
  boss.avatar = platform::StaticConfig::GenerateDefaultAvatarUrl(player.id + "Mission");
  boss.rating = row.boss_rating;
  boss.hp = row.boss_hp;
  boss.deck = row.boss_deck;
  boss.hand = row.boss_hand;
  return data;
}

}  // namespace lobby
