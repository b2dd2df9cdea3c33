#include "lobby/battles/boss_fight.h"

#include <algorithm>
#include <span>

#include "bridge/battle_kinds.h"
#include "lobby/battles/battle_cards.h"
#include "lobby/battles/battle_host.h"
#include "lobby/battles/boss_deck.h"
#include "lobby/client.h"
#include "lobby/rules/enums.h"

namespace lobby {

namespace {

struct BossTier {
  std::uint32_t health;
  std::span<const std::string_view> boards;
  BossDeck::Limits cards;
  std::int32_t ressurected_level;  // level of all cards of a resurrected boss
};

constexpr std::string_view near[]{"mode_boss1"}, between[]{"mode_boss1", "mode_boss2"},
    far[]{"mode_boss3", "mode_boss4"};

// From the weakest bosses to the strongest ones
constexpr std::array<BossTier, 10> boss_tiers{{
    {.health = 2, .boards = near, .cards = {.league = 0, .levels = {0, 0}}, .ressurected_level = 1},
    {.health = 2,
     .boards = near,
     .cards = {.league = 1, .levels = {0, 1}, .num_specials = 1, .special_variants = "red_smash"},
     .ressurected_level = 2},
    {.health = 3,
     .boards = between,
     .cards = {.league = 1, .levels = {1, 2}, .num_specials = 2, .special_variants = "red_smash green_toxin"},
     .ressurected_level = 2},
    {.health = 3,
     .boards = between,
     .cards = {.league = 2,
               .levels = {1, 3},
               .num_specials = 2,
               .special_variants = "red_smash green_toxin yellow_cloack"},
     .ressurected_level = 3},
    {.health = 3,
     .boards = far,
     .cards = {.league = 2,
               .levels = {2, 4},
               .num_specials = 3,
               .special_variants = "red_smash green_toxin yellow_cloack red_berserk"},
     .ressurected_level = 4},
    {.health = 4,
     .boards = far,
     .cards = {.league = 3,
               .levels = {3, 4},
               .fused_units = true,
               .num_specials = 3,
               .special_variants = "blue_frozen green_offering blue_antimagic green_voodoo green_toxin"},
     .ressurected_level = 4},
    {.health = 5,
     .boards = far,
     .cards = {.league = 3,
               .levels = {3, 5},
               .fused_units = true,
               .num_specials = 3,
               .special_variants =
                   "blue_frozen green_offering blue_clone red_banish green_voodoo blue_antimagic"},
     .ressurected_level = 5},
    {.health = 6,
     .boards = far,
     .cards =
         {.league = 4,
          .levels = {4, 5},
          .fused_units = true,
          .num_specials = 3,
          .special_variants =
              "blue_frozen green_offering blue_clone red_banish red_suicide yellow_evaporate red_berserk"},
     .ressurected_level = 6},
    {.health = 7,
     .boards = far,
     .cards = {.league = 4,
               .levels = {5, 6},
               .fused_units = true,
               .num_specials = 3,
               .special_variants =
                   "yellow_sacrifice yellow_deathcall green_voodoo red_banish blue_frozen yellow_evaporate "
                   "green_offering red_suicide"},
     .ressurected_level = 7},
    {.health = 8,
     .boards = far,
     .cards =
         {.league = 4,
          .levels = {6, 7},
          .fused_units = true,
          .num_specials = 3,
          .special_variants =
              "red_banish red_smash red_berserk green_toxin blue_mirror green_voodoo yellow_evaporate "
              "yellow_cloack yellow_deathcall blue_frozen blue_horizon blue_clone blue_antimagic green_offering "
              "red_suicide yellow_sacrifice"},
     .ressurected_level = 8},
}};

constexpr std::array<std::uint32_t, LeagueType::NUM_LEAGUES> health_by_league{3, 4, 4, 5, 5};
static_assert(health_by_league.back() > 0);

}  // namespace

// Returns a battle against this boss, whose cards and health depend on the boss's power, 0 to 1. `chance`
// draws what differs in each fight: who begins, the map, the boss's golden cards and both hands.
BattleData bossFight(GameSession& session, const Boss& boss, runtime::PRNG& chance) {
  const std::size_t strongest_tier = boss_tiers.size() - 1;
  const auto tier_index = static_cast<std::size_t>(boss.power * strongest_tier);
  const BossTier& tier = boss_tiers.at(tier_index);

  BattleData data = battleAgainstComputer(BattleKind::BOSSDUEL, session);
  data.first_turn_player_index = chance.Inclusive(1);  // 0 or 1
  const std::uint32_t board_index = chance.Exclusive(static_cast<std::uint32_t>(tier.boards.size()));
  data.board = tier.boards[board_index];
  data.setting = boss.map_setting;
  data.stupid_move_chance = 0.3 * (1 - boss.power);  // the strongest boss, with power 1, makes no mistakes

  // Draws the card levels and the boss's rating. These are the same in each fight, because the seed is.
  runtime::PRNG same_in_each_fight(/*seed=*/1);
  BossDeck::Limits limits = tier.cards;
  if (boss.ressurected) limits.levels = {tier.ressurected_level, tier.ressurected_level};
  const BossDeck cards(session.items, limits, /*level_chance=*/same_in_each_fight, chance);

  addOwnDeck(data, session, chance);
  auto& [player, enemy] = data.players;
  player.hp = health_by_league.at(session.user.league());
  if (session.user.hasBonusHP()) ++player.hp;  // one additional health point, for this fight only

  enemy.id = boss.id;
  enemy.name = boss.name;
  enemy.avatar = platform::StaticConfig::GenerateBossAvatarUrl(boss.id);
  const auto min_rating = static_cast<std::int32_t>(1000 * boss.power);
  const auto max_rating = static_cast<std::int32_t>(1000 + 5000 * boss.power);
  enemy.rating = static_cast<std::uint32_t>(same_in_each_fight.InclusiveRange(min_rating, max_rating));

  constexpr std::uint32_t max_hp = 8;
  enemy.hp = tier.health;
  if (boss.ressurected) enemy.hp = std::min(2 * tier.health, max_hp);

  enemy.deck = cards.deck().serialize();
  enemy.card_levels = cards.levels();
  enemy.hand = form_hand(cards.deck(), chance);
  return data;
}

void launchBossFight(Client& client, const Boss& boss, std::function<void(bool)> on_result) {
  client.track.CustomEvent(platform::Metric::VISIT_BOSSFIGHT);
  runtime::PRNG chance = runtime::PRNG::seededBy(*client.application.clock);
  const BattleData fight = bossFight(*client.session, boss, chance);
  const auto report_result = [on_result = std::move(on_result)](const BattleEnd& end) {
    const bool victory = end.victory && !end.retreat;
    on_result(victory);
  };
  client.battles.bootstrapGameplayModule(fight, report_result);
}

}  // namespace lobby
