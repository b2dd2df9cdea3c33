#include "server/war_team.h"

#include <algorithm>
#include <functional>
#include <nlohmann/json.hpp>

#include "lobby/rules/card_rules.h"
#include "lobby/rules/user_keys.h"
#include "server/bots.h"
#include "server/clan_membership.h"
#include "server/game.h"

using lobby::ItemKey;
using runtime::member, runtime::Record, runtime::toText, runtime::toUnsigned;

namespace server {

// Returns the sums of what the player's cards add to the army, the spells and the weapons.
static Recruit::Powers powersOf(const Player& player) {
  const lobby::AllItemsDatabase& items = player.rules.items;
  Recruit::Powers powers{};
  for (const lobby::CatalogueList* cards : {&items.unit_cards, &items.spell_cards, &items.weapon_cards}) {
    for (const std::string& card : *cards) {
      if (!player.ownsCard(card)) continue;
      const auto* sku = items.find<lobby::InventoryCardSKU>(card);
      const std::uint32_t level = player.itemValue(card, ItemKey::LEVEL);
      const std::uint32_t limitBonus = player.itemValue(card, ItemKey::LIMIT_BONUS);
      const auto added = lobby::clanWarPowers(*sku, level, limitBonus, player.league());
      for (std::size_t i = 0; i < powers.size(); ++i) powers[i] += added[i];
    }
  }
  return powers;
}

void registerForWar(const Player& player, Clan& clan) {
  const Recruit::Powers powers = powersOf(player);
  answerErrorUnless(powers[Recruit::ARMY] > 0, "no_army");
  clan.addRegistration({{"qvuid", player.id}, {"powers", powers}});
}

// Returns how many members are in the team or may still register for the war, but at most `limit`.
static std::size_t countExpectedMembers(Game& game, const WarTeam& team, const Clan& clan,
                                        std::size_t limit) {
  std::size_t expected = team.size();
  for (const auto& [id, entry] : clan.members().items()) {
    if (expected >= limit) return limit;  // large clans needn't look at all their members
    const bool isInTeam = std::ranges::find(team, id, &Recruit::id) != team.end();
    const bool mayRegister = !isInTeam && daysOfAbsence(game, id) < 2;
    if (mayRegister) ++expected;
  }
  return expected;
}

// Adds a bot for each member that the clan lacks to a full team, so that small clans can also fight. Doesn't
// count members who haven't played for two days, unless they are registered.
static void addHiredBots(Game& game, WarTeam& team, const Clan& clan, std::size_t fullSize) {
  const bool hasPlayers = !clan.registrations().empty();
  if (!hasPlayers) return;  // clans of bots only fight with their members
  const std::size_t expectedMembers = countExpectedMembers(game, team, clan, /*limit=*/fullSize);
  for (std::size_t place = expectedMembers + 1; place <= fullSize; ++place) {
    // The clan's tag is part of the id, since the enemy may have hired bots, too.
    const std::string id = botId("hired", clan.tag() + " " + std::to_string(place));
    team.push_back({.id = id, .powers = {}, .isHired = true});
  }
}

// Of equally strong players, those who registered first are chosen.
WarTeam teamOf(Game& game, const Clan& clan, std::size_t fullSize) {
  WarTeam team;
  for (const Record& entry : clan.registrations()) {
    team.push_back({.id = toText(entry["qvuid"]),
                    .powers = entry["powers"].get<Recruit::Powers>(),
                    .missedWars = toUnsigned(member(entry, "missed_wars"))});
  }
  const auto strengthOf = [](const Recruit& recruit) {
    std::uint64_t sum = 0;
    for (const std::uint32_t power : recruit.powers) sum += power;
    return sum;
  };
  // Players who have missed the most wars come first, then the strongest.
  std::ranges::stable_sort(team, std::greater(), strengthOf);
  std::ranges::stable_sort(team, std::greater(), &Recruit::missedWars);
  if (team.size() > fullSize) team.resize(fullSize);

  for (const auto& [id, entry] : clan.members().items()) {
    const bool hasRoom = team.size() < fullSize;
    if (hasRoom && isBot(id)) team.push_back({.id = id, .powers = {}});  // `armBots` sets the powers
  }
  addHiredBots(game, team, clan, fullSize);
  return team;
}

void armBots(Game& game, const std::array<WarTeam*, 2>& teams) {
  Recruit::Powers sumsOfPlayers{};
  std::uint32_t players = 0;
  for (const WarTeam* team : teams) {
    for (const Recruit& recruit : *team) {
      if (isBot(recruit.id)) continue;
      ++players;
      for (std::size_t i = 0; i < sumsOfPlayers.size(); ++i) sumsOfPlayers[i] += recruit.powers[i];
    }
  }

  // Each bot gets a random percentage of the players' average, such as 80 to 100%.
  const Record& percentRange = game.rules.value("rules.clanwar.stand_ins");
  const std::uint32_t least = toUnsigned(percentRange[0]);
  const std::uint32_t most = toUnsigned(percentRange[1]);
  for (WarTeam* team : teams) {
    for (Recruit& recruit : *team) {
      if (!isBot(recruit.id)) continue;
      const std::uint32_t percent = least + game.randomBelow(most - least + 1);
      for (std::size_t i = 0; i < sumsOfPlayers.size(); ++i) {
        const std::uint32_t power = sumsOfPlayers[i] * percent / (100 * players);
        recruit.powers[i] = std::max(power, 1u);
      }
    }
  }
}

}  // namespace server
