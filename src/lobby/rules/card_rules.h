// What it takes to make a card stronger, and what that is good for. The lobby shows these figures, the game
// server insists on them.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

namespace lobby {

struct InventoryCardSKU;
struct ServerVariables;

// The building in which such a card is upgraded: the smith's for units, else the arsenal
const char* workshopOf(const InventoryCardSKU& kind);

// Levels count from 0; no building: none.
std::uint32_t supportCardMaxLevel(std::uint32_t tier);
std::uint32_t cardMaxLevel(const ServerVariables& variables, const InventoryCardSKU& kind);
std::uint32_t altarMaxLevel(const ServerVariables& variables);  // of units, with the altar's help
bool upgradeAvailable(const ServerVariables& variables, const InventoryCardSKU& kind, std::uint32_t level,
                      std::optional<std::uint32_t> building);

// One attempt to raise a card by one level
struct CardUpgrade {
  std::uint32_t price = 0;             // coins for units, else scrolls; 0: it isn't possible
  std::uint32_t chance = 0;            // percent
  std::uint32_t downgrade_chance = 0;  // percent of the failed ones, without VIP and catalysts
  std::uint32_t catalysts = 1;         // that a catalysed attempt takes
};
CardUpgrade cardUpgrade(const ServerVariables& variables, const InventoryCardSKU& kind, std::uint32_t level,
                        std::optional<std::uint32_t> building);
std::uint32_t catalysedChance(const ServerVariables& variables, std::uint32_t chance,
                              std::uint32_t clan_bonus);

std::uint32_t raiseLimitPrice(const InventoryCardSKU& kind);                                // runes
std::uint32_t fusingPrice(const ServerVariables& variables, const InventoryCardSKU& kind);  // coins

// What a card adds to its owner's powers in clan wars, if his league admits its tier: units, spells, weapons
std::array<std::uint32_t, 3> clanWarPowers(const InventoryCardSKU& kind, std::uint32_t level,
                                           std::uint32_t limit_bonus, std::uint32_t league);

}  // namespace lobby
