// One set of functions for each resource, named as the lobby's features call it. Coins are the soft currency,
// emeralds the hard one. "Free" stands for: not bought with money.
#pragma once

#include <cstdint>

#include "lobby/data/resource_owner.h"
#include "lobby/rules/enums.h"

namespace lobby {

// Forwards each call to ResourceOwner with a fixed ResourceType, so that features needn't pass one
// themselves. It has no state of its own: the balances, the statistics and the reports of gains
// are handled by the base class. Coins and emeralds keep earned and bought amounts apart and can
// be spent with a decrease function. The other resources have only an increase and an adjust
// function here, so their totals go down through adjust.
class NamedResources : public ResourceOwner {
 public:
  using ResourceOwner::ResourceOwner;

  // Earned and bought coins together, capped at the largest 32-bit number instead of wrapping
  // around.
  std::uint32_t softCurrency() const { return total(ResourceType::COINS); }
  // Besides the balance, this raises the statistics and reports the gain, for resources that are
  // set up for it.
  void increaseFreeSoftCurrency(std::uint32_t amount) { increase(ResourceType::COINS, amount); }
  // Touches neither the statistics nor the reports, but marks the player as an owner of bought
  // resources.
  void increasePaidSoftCurrency(std::uint32_t amount) { increasePaid(ResourceType::COINS, amount); }
  // Stops at zero without an error, so compare the price with the total first. With 30 earned and
  // 20 bought, a decrease by 40 leaves 0 and 10.
  void decreaseSoftCurrency(std::uint32_t amount) { decrease(ResourceType::COINS, amount); }
  // Takes the new total, not a difference. If the player has 50, a total of 80 adds 30 as earned,
  // and a total of 45 takes away 5.
  void adjustSoftCurrency(std::uint32_t total) { adjust(ResourceType::COINS, total); }

  std::uint32_t hardCurrency() const { return total(ResourceType::EMERALDS); }
  void increaseFreeHardCurrency(std::uint32_t amount) { increase(ResourceType::EMERALDS, amount); }
  void increasePaidHardCurrency(std::uint32_t amount) { increasePaid(ResourceType::EMERALDS, amount); }
  void decreaseHardCurrency(std::uint32_t amount) { decrease(ResourceType::EMERALDS, amount); }
  void adjustHardCurrency(std::uint32_t total) { adjust(ResourceType::EMERALDS, total); }

  std::uint32_t catalysts() const { return total(ResourceType::CATALYSTS); }
  void increaseCatalysts(std::uint32_t amount) { increase(ResourceType::CATALYSTS, amount); }
  void adjustCatalysts(std::uint32_t total) { adjust(ResourceType::CATALYSTS, total); }

  std::uint32_t tomes() const { return total(ResourceType::TOMES); }
  void increaseTomes(std::uint32_t amount) { increase(ResourceType::TOMES, amount); }
  void adjustTomes(std::uint32_t total) { adjust(ResourceType::TOMES, total); }

  std::uint32_t scrolls() const { return total(ResourceType::SCROLLS); }
  void increaseScrolls(std::uint32_t amount) { increase(ResourceType::SCROLLS, amount); }
  void adjustScrolls(std::uint32_t total) { adjust(ResourceType::SCROLLS, total); }

  std::uint32_t runes() const { return total(ResourceType::RUNES); }
  void increaseRunes(std::uint32_t amount) { increase(ResourceType::RUNES, amount); }
  void adjustRunes(std::uint32_t total) { adjust(ResourceType::RUNES, total); }

  std::uint32_t honor() const { return total(ResourceType::HONOR); }
  void increaseHonor(std::uint32_t amount) { increase(ResourceType::HONOR, amount); }
  void adjustHonor(std::uint32_t total) { adjust(ResourceType::HONOR, total); }

  std::uint32_t miners() const { return total(ResourceType::MINERS); }
  void increaseMiners(std::uint32_t amount) { increase(ResourceType::MINERS, amount); }
  void adjustMiners(std::uint32_t total) { adjust(ResourceType::MINERS, total); }

  std::uint32_t chestkeys() const { return total(ResourceType::CHESTKEYS); }
  void increaseChestkeys(std::uint32_t amount) { increase(ResourceType::CHESTKEYS, amount); }
  void adjustChestkeys(std::uint32_t total) { adjust(ResourceType::CHESTKEYS, total); }
};

}  // namespace lobby
