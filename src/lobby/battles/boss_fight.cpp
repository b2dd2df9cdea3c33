/*
 * Turns a boss of the map into the data of a battle and starts it. The boss's power picks a row of
 * a table, which sets its health, boards and card limits; a revived boss gets one fixed card level
 * and at most double the health. Two random generators take part: one with a fixed seed repeats
 * the card levels and the rating in each fight, the other draws what may differ. The player's deck
 * and health come from the session, and the outcome goes back to the caller as a single yes or no.
 */
#include "lobby/battles/boss_fight.h"

#include <algorithm>
#include <array>
#include <iterator>
#include <vector>

#include "bridge/battle_kinds.h"
#include "lobby/battles/battle_cards.h"
#include "lobby/battles/battle_host.h"
#include "lobby/battles/boss_deck.h"
#include "lobby/client.h"
#include "lobby/rules/enums.h"
#include "runtime/log.h"

namespace lobby {

namespace {

// How strong the bosses are at a certain distance from the castle
struct BossTier {
  std::uint32_t health;
  std::vector<std::string> boards;  // one of them is chosen at random
  // Used unchanged for a boss that wasn't revived; otherwise only the levels are replaced.
  BossDeckLimits cards;
  std::int32_t revived_level;  // level of all cards if the boss has been revived
};

}  // namespace

// From the weakest bosses to the strongest ones
static const BossTier boss_tiers[] = {
    {.health = 2, .boards = {"mode_boss1"}, .cards = {.league = 0, .levels = {0, 0}}, .revived_level = 1},
    {.health = 2,
     .boards = {"mode_boss1"},
     .cards = {.league = 1, .levels = {0, 1}, .num_golden_cards = 1, .golden_cards = {"sp_red_smash"}},
     .revived_level = 2},
    {.health = 3,
     .boards = {"mode_boss1", "mode_boss2"},
     .cards = {.league = 1,
               .levels = {1, 2},
               .num_golden_cards = 2,
               .golden_cards = {"sp_red_smash", "sp_green_toxin"}},
     .revived_level = 2},
    {.health = 3,
     .boards = {"mode_boss1", "mode_boss2"},
     .cards = {.league = 2,
               .levels = {1, 3},
               .num_golden_cards = 2,
               .golden_cards = {"sp_red_smash", "sp_green_toxin", "sp_yellow_cloack"}},
     .revived_level = 3},
    {.health = 3,
     .boards = {"mode_boss3", "mode_boss4"},
     .cards = {.league = 2,
               .levels = {2, 4},
               .num_golden_cards = 3,
               .golden_cards = {"sp_red_smash", "sp_green_toxin", "sp_yellow_cloack", "sp_red_berserk"}},
     .revived_level = 4},
    {.health = 4,
     .boards = {"mode_boss3", "mode_boss4"},
     .cards = {.league = 3,
               .levels = {3, 4},
               .fused_units = true,
               .num_golden_cards = 3,
               .golden_cards = {"sp_blue_frozen", "sp_green_offering", "sp_blue_antimagic", "sp_green_voodoo",
                                "sp_green_toxin"}},
     .revived_level = 4},
    {.health = 5,
     .boards = {"mode_boss3", "mode_boss4"},
     .cards = {.league = 3,
               .levels = {3, 5},
               .fused_units = true,
               .num_golden_cards = 3,
               .golden_cards = {"sp_blue_frozen", "sp_green_offering", "sp_blue_clone", "sp_red_banish",
                                "sp_green_voodoo", "sp_blue_antimagic"}},
     .revived_level = 5},
    {.health = 6,
     .boards = {"mode_boss3", "mode_boss4"},
     .cards = {.league = 4,
               .levels = {4, 5},
               .fused_units = true,
               .num_golden_cards = 3,
               .golden_cards = {"sp_blue_frozen", "sp_green_offering", "sp_blue_clone", "sp_red_banish",
                                "sp_red_suicide", "sp_yellow_evaporate", "sp_red_berserk"}},
     .revived_level = 6},
    {.health = 7,
     .boards = {"mode_boss3", "mode_boss4"},
     .cards = {.league = 4,
               .levels = {5, 6},
               .fused_units = true,
               .num_golden_cards = 3,
               .golden_cards = {"sp_yellow_sacrifice", "sp_yellow_deathcall", "sp_green_voodoo",
                                "sp_red_banish", "sp_blue_frozen", "sp_yellow_evaporate", "sp_green_offering",
                                "sp_red_suicide"}},
     .revived_level = 7},
    {.health = 8,
     .boards = {"mode_boss3", "mode_boss4"},
     .cards = {.league = 4,
               .levels = {6, 7},
               .fused_units = true,
               .num_golden_cards = 3,
               .golden_cards = {"sp_red_banish", "sp_red_smash", "sp_red_berserk", "sp_green_toxin",
                                "sp_blue_mirror", "sp_green_voodoo", "sp_yellow_evaporate",
                                "sp_yellow_cloack", "sp_yellow_deathcall", "sp_blue_frozen",
                                "sp_blue_horizon", "sp_blue_clone", "sp_blue_antimagic", "sp_green_offering",
                                "sp_red_suicide", "sp_yellow_sacrifice"}},
     .revived_level = 8},
};

static constexpr std::array players_health{3u, 4u, 4u, 5u, 5u};  // by league
// A league without a health value stops the build, because the table is read by league.
static_assert(players_health.size() == LeagueType::NUM_LEAGUES);

// Returns the tier for a power from 0 to 1. Only the strongest boss of all, with power 1, has the last one.
static const BossTier& tierOf(double power) {
  const std::size_t last = std::size(boss_tiers) - 1;
  // The cast rounds down, so each tier but the last covers a ninth of the range. With ten tiers, a
  // power of 0.5 gives 0.5 * 9 = 4.5 and thus index 4, the tier with health 3 and levels 2 to 4.
  const auto index = static_cast<std::size_t>(power * static_cast<double>(last));
  ASSERT(index <= last, "the power of bosses is at most 1");
  return boss_tiers[index];
}

// Sets all but the hand.
static void describeBoss(BattleData::Player& enemy, const Boss& boss, const BossDeck& deck,
                         runtime::PRNG& rating_chance) {
  enemy.id = boss.id;
  enemy.name = boss.name;
  enemy.avatar = platform::StaticConfig::GenerateBossAvatarUrl(boss.id);
  // From 0 to 1000 for the weakest boss, and from 1000 to 6000 for the strongest one
  const auto min_rating = static_cast<std::int32_t>(1000 * boss.power);
  // A power of 0.5 gives a rating between 500 and 3500. The upper bound stays at least 1000 above
  // the lower one, so the range is never empty.
  const auto max_rating = static_cast<std::int32_t>(1000 + 5000 * boss.power);
  enemy.rating = static_cast<std::uint32_t>(rating_chance.InclusiveRange(min_rating, max_rating));

  const std::uint32_t health = tierOf(boss.power).health;
  constexpr std::uint32_t max_health_of_revived = 8;
  // A health of 3 becomes 6, while 5 would become 10 and is held at 8. The strongest boss already
  // has 8, so its revival only raises the levels of its cards.
  enemy.hp = boss.ressurected ? std::min(2 * health, max_health_of_revived) : health;
  enemy.deck = deck.cards.serialize();
  enemy.card_levels = deck.levels;
}

BattleData bossFight(GameSession& session, const Boss& boss, runtime::PRNG& chance) {
  const BossTier& tier = tierOf(boss.power);
  BattleData data = battleAgainstComputer(BattleKind::BOSSDUEL, session);
  data.first_turn_player_index = chance.Inclusive(1);  // 0 or 1
  // `chance` is shared by several steps in a fixed order. A new draw between them changes
  // everything that is drawn afterwards from the same seed.
  const std::uint32_t board_index = chance.Exclusive(static_cast<std::uint32_t>(tier.boards.size()));
  data.board = tier.boards[board_index];
  data.setting = boss.map_setting;
  // Falls from 0.3 beside the castle to 0; a power of 0.5 gives 0.15.
  data.stupid_move_chance = 0.3 * (1 - boss.power);  // the strongest boss makes no mistakes

  // A copy, because the tiers serve all fights, and a revival changes the limits of this one only.
  BossDeckLimits limits = tier.cards;
  // Equal bounds leave a single level. At a power of 0.5, the range from 2 to 4 becomes 4 for each
  // card.
  if (boss.ressurected) limits.levels = {tier.revived_level, tier.revived_level};
  runtime::PRNG same_in_each_fight(/*seed=*/1);  // for the levels of the boss's cards and the boss's rating
  // The deck takes its levels from the fixed seed before describeBoss() draws the rating. Swapping
  // the two steps would change both.
  const BossDeck boss_deck = bossDeck(session.items, limits, /*level_chance=*/same_in_each_fight, chance);

  addOwnDeck(data, session, chance);
  // These are references, so the lines below write into `data` itself. The first player is the
  // user, and the second one is the boss.
  auto& [player, enemy] = data.players;
  player.hp = players_health.at(session.user.league());
  // This only reads the bonus; BossRewards::take() uses it up after a victory.
  if (session.user.hasBonusHP()) ++player.hp;  // the bonus lasts until a duel or a victory over a boss

  describeBoss(enemy, boss, boss_deck, /*rating_chance=*/same_in_each_fight);
  // Comes from `chance` and not from the fixed seed, so that a boss can open each fight with other
  // cards.
  enemy.hand = form_hand(boss_deck.cards, chance);
  return data;
}

void launchBossFight(Client& client, const Boss& boss, std::function<void(bool)> on_result) {
  client.track.CustomEvent(platform::Metric::VISIT_BOSSFIGHT);
  // Seeded by the clock, so that two fights against the same boss can differ.
  runtime::PRNG chance = runtime::PRNG::seededBy(*client.application.clock);
  const BattleData fight = bossFight(*client.session, boss, chance);
  // The callback is moved into the lambda, which may outlive this call.
  const auto report_result = [on_result = std::move(on_result)](const BattleEnd& end) {
    const bool victory = end.victory && !end.retreat;
    on_result(victory);
  };
  client.battles.bootstrapGameplayModule(fight, report_result);
}

}  // namespace lobby
