#include "lobby/battles/boss_fight.h"

#include <algorithm>
#include <span>

#include "bridge/battle_kinds.h"
#include "lobby/battles/battle_host.h"
#include "lobby/client.h"
#include "lobby/rules/enums.h"
#include "runtime/text.h"

namespace lobby {

namespace {

struct Tier {
  std::uint32_t health;
  std::uint32_t cards_league;  // cards are from the tiers 1 to cards_league + 1
  std::int32_t min_level, max_level;
  bool fused_units;
  std::span<const std::string_view> maps;
  std::int32_t ressurected_level;  // level of all cards of a resurrected boss
  int specials;                    // number of cards from special_variants
  const char* special_variants;
};

constexpr std::string_view near[]{"mode_boss1"}, between[]{"mode_boss1", "mode_boss2"},
    far[]{"mode_boss3", "mode_boss4"};

constexpr std::array<Tier, 10> boss_tiers{{
    // health, league, levels, fused units, maps, level if resurrected, specials
    {2, 0, 0, 0, false, near, 1, 0, ""},
    {2, 1, 0, 1, false, near, 2, 1, "red_smash"},
    {3, 1, 1, 2, false, between, 2, 2, "red_smash green_toxin"},
    {3, 2, 1, 3, false, between, 3, 2, "red_smash green_toxin yellow_cloack"},
    {3, 2, 2, 4, false, far, 4, 3, "red_smash green_toxin yellow_cloack red_berserk"},
    {4, 3, 3, 4, true, far, 4, 3, "blue_frozen green_offering blue_antimagic green_voodoo green_toxin"},
    {5, 3, 3, 5, true, far, 5, 3,
     "blue_frozen green_offering blue_clone red_banish green_voodoo blue_antimagic"},
    {6, 4, 4, 5, true, far, 6, 3,
     "blue_frozen green_offering blue_clone red_banish red_suicide yellow_evaporate red_berserk"},
    {7, 4, 5, 6, true, far, 7, 3,
     "yellow_sacrifice yellow_deathcall green_voodoo red_banish blue_frozen yellow_evaporate green_offering "
     "red_suicide"},
    {8, 4, 6, 7, true, far, 8, 3,
     "red_banish red_smash red_berserk green_toxin blue_mirror green_voodoo yellow_evaporate yellow_cloack "
     "yellow_deathcall blue_frozen blue_horizon blue_clone blue_antimagic green_offering red_suicide "
     "yellow_sacrifice"},
}};

constexpr std::array<std::uint32_t, LeagueType::NUM_LEAGUES> health_by_league{3, 4, 4, 5, 5};
static_assert(health_by_league.back() > 0);

// Builds a boss's deck. `level_chance` determines the levels of the cards.
class BossDeck {
 public:
  // All cards of a resurrected boss have the same level.
  BossDeck(const AllItemsDatabase& items, const Tier& tier, bool ressurected, runtime::PRNG& level_chance)
      : deck(items),
        items_(items),
        tier_(tier),
        min_level_(ressurected ? tier.ressurected_level : tier.min_level),
        max_level_(ressurected ? tier.ressurected_level : tier.max_level),
        level_chance_(level_chance) {}

  // Adds the strongest units, weapons and spells of this tier.
  void takeBestCards() {
    constexpr std::size_t num_weapons = 6, num_spells = DeckPreset::MAX_SUPPORT_CARDS - num_weapons;
    takeBest<InventoryUnitCard, InventoryUnitCardSKU>(CardCategoryType::UNIT, DeckPreset::MAX_UNIT_CARDS);
    takeBest<InventoryWeaponCard, InventoryWeaponCardSKU>(CardCategoryType::WEAPON, num_weapons);
    takeBest<InventorySpellCard, InventorySpellCardSKU>(CardCategoryType::SPELL, num_spells);
  }

  // Adds some of the tier's golden cards, chosen at random.
  void takeSpecials(runtime::PRNG& chance) {
    std::vector<std::string> variants = runtime::split(tier_.special_variants, " ");
    for (int i = 0; i < tier_.specials; ++i) {
      const std::string variant = takeRandomCard(variants, chance);  // such as "red_smash"
      deck.appendCard("sp_" + variant, 1);
    }
  }

  DeckPreset deck;
  DeckPreset::Cards card_levels;

 private:
  struct Candidate {
    const std::string* id;
    std::uint32_t level;
    double strength;
  };

  // Adds the strongest cards of a category to the deck. For the type arguments, see `candidatesOf`.
  template <class LeveledCard, class CardKind>
  void takeBest(std::uint32_t category, std::size_t amount) {
    std::vector<Candidate> candidates = candidatesOf<LeveledCard, CardKind>(category);
    std::ranges::stable_sort(candidates, std::greater(), &Candidate::strength);  // the strongest come first
    if (candidates.size() > amount) candidates.resize(amount);
    for (const Candidate& card : candidates) {
      deck.appendCard(*card.id, 1);
      if (card.level > 0) card_levels[*card.id] = card.level;
    }
  }

  // Returns all cards of a category that the boss may have, each as often as a deck may contain it. For
  // spells, LeveledCard is InventorySpellCard, and CardKind is InventorySpellCardSKU, its catalogue entry.
  template <class LeveledCard, class CardKind>
  std::vector<Candidate> candidatesOf(std::uint32_t category) {
    std::vector<Candidate> candidates;
    const std::uint32_t best_tier = tier_.cards_league + 1;  // league 0 can use the cards of tier 1
    for (std::uint32_t tier = best_tier; tier >= 1; --tier) {
      for (const std::string& id : items_.cards_by_tier[tier].retrieve(category)) {
        // `level_chance_` draws the same numbers in each fight, so each card always has the same level. A
        // number is also drawn for cards that are skipped below, because the next cards depend on the order.
        const auto level = static_cast<std::uint32_t>(level_chance_.InclusiveRange(min_level_, max_level_));
        const auto* kind = items_.find<CardKind>(id);
        if (kind->fused && !tier_.fused_units) continue;
        LeveledCard card(*kind);
        card.setLevel(level);
        const Candidate candidate{&id, level, /*strength=*/card.rankValue()};
        const std::uint32_t copies = kind->limit;
        candidates.insert(candidates.end(), copies, candidate);
      }
    }
    return candidates;
  }

  const AllItemsDatabase& items_;
  const Tier& tier_;
  const std::int32_t min_level_, max_level_;
  runtime::PRNG& level_chance_;
};

}  // namespace

// Returns a battle against this boss, whose cards and health depend on the boss's power, 0 to 1. `chance`
// draws what differs in each fight: who begins, the map, the boss's golden cards and both hands.
BattleData bossFight(GameSession& session, const Boss& boss, runtime::PRNG& chance) {
  const std::size_t strongest_tier = boss_tiers.size() - 1;
  const auto tier_index = static_cast<std::size_t>(boss.power * strongest_tier);
  const Tier& tier = boss_tiers.at(tier_index);

  BattleData data = battleAgainstComputer(BattleKind::BOSSDUEL, session);
  data.first_turn_player_index = chance.Inclusive(1);  // 0 or 1
  const std::uint32_t map_index = chance.Exclusive(static_cast<std::uint32_t>(tier.maps.size()));
  data.board = tier.maps[map_index];
  data.setting = boss.map_setting;
  data.stupid_move_chance = 0.3 * (1 - boss.power);  // the strongest boss, with power 1, makes no mistakes

  // Draws the card levels and the boss's rating. These are the same in each fight, because the seed is.
  runtime::PRNG same_in_each_fight(/*seed=*/1);
  BossDeck cards(session.items, tier, boss.ressurected, same_in_each_fight);
  cards.takeBestCards();
  cards.takeSpecials(chance);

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

  enemy.deck = cards.deck.serialize();
  enemy.card_levels = cards.card_levels;
  enemy.hand = form_hand(cards.deck, chance);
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
