// The rules of using, upgrading and fusing cards, and their powers in clan wars. The lobby shows these
// values, and the game server enforces them.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

namespace lobby {

struct InventoryCardSKU;
struct ServerVariables;

// The highest tier of cards that players of this league can use
std::uint32_t highestTierIn(std::uint32_t league);

// The building that upgrades such a card: the smith for units, the arsenal for other cards
const char* workshopOf(const InventoryCardSKU& card);

// Levels count from 0. `workshop_level` isn't set if the player doesn't have the card's workshop.
std::uint32_t supportCardMaxLevel(std::uint32_t tier);
std::uint32_t cardMaxLevel(const ServerVariables& variables, const InventoryCardSKU& card);
std::uint32_t altarMaxLevel(const ServerVariables& variables);  // highest level for units raised at the altar
// Whether the card has a higher level, and the player's workshop can upgrade cards of its tier.
bool upgradeAvailable(const ServerVariables& variables, const InventoryCardSKU& card, std::uint32_t level,
                      std::optional<std::uint32_t> workshop_level);

// One attempt to raise a card by one level
struct CardUpgrade {
  std::uint32_t price = 0;   // coins for units, scrolls for other cards; 0 if no upgrade is possible
  std::uint32_t chance = 0;  // percent
  // Percentage of failures that lower the card's level. With VIP or catalysts, no failure does.
  std::uint32_t downgrade_chance = 0;
  std::uint32_t catalysts = 1;  // needed for an attempt with catalysts
};
// Returns the price and the chances of raising the card from `level` to the next one.
CardUpgrade cardUpgrade(const ServerVariables& variables, const InventoryCardSKU& card, std::uint32_t level,
                        std::optional<std::uint32_t> workshop_level);
// The chance of an attempt with catalysts, in percent. `clan_bonus` is the effect of the clan's obelisk.
std::uint32_t catalysedChance(const ServerVariables& variables, std::uint32_t chance,
                              std::uint32_t clan_bonus);

// Runes for the right to put one more copy of the card into each deck. Tierless units have no such price.
std::uint32_t raiseLimitPrice(const InventoryCardSKU& card);
std::uint32_t fusingPrice(const ServerVariables& variables, const InventoryCardSKU& card);  // coins

// In clan wars, players have three powers: units, spells and weapons. Returns what a card adds to each of
// them. All are 0 if the card's tier is too high for the player's league.
std::array<std::uint32_t, 3> clanWarPowers(const InventoryCardSKU& card, std::uint32_t level,
                                           std::uint32_t limit_bonus, std::uint32_t league);

}  // namespace lobby
