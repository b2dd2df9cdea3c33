// Item kinds: what all items of a kind have in common. Pictures and symbols are only given by name: for cards
// and shards, the picture's name is the item's id.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <string>

#include "core/language.h"
#include "lobby/rules/enums.h"

namespace lobby {

class InventoryCard;

struct InventorySKU {
  static constexpr std::uint32_t none = ~0u;

  explicit InventorySKU(std::string id) : id(std::move(id)) {}
  virtual ~InventorySKU() = default;

  std::string id;
  std::string name, description;         // in the player's language; some kinds have no texts
  std::uint32_t purchase_metric = none;  // the analytics event of its purchase
};

// Cards
struct InventoryCardSKU : InventorySKU {
  using InventorySKU::InventorySKU;
  virtual std::uint32_t category() const = 0;                  // a CardCategoryType
  virtual std::unique_ptr<InventoryCard> newCard() const = 0;  // has the lowest level
  bool tierless() const { return tier == 0; }

  std::uint32_t tier = 0;     // 1 to 5; 0 for tierless cards
  std::uint32_t subtier = 0;  // a CardSubtierType
  std::uint32_t limit = 0;    // copies in one deck
  bool fused = false;         // true for all units except the base ones
};

struct InventoryElementalAffectedCardSKU : InventoryCardSKU {
  using InventoryCardSKU::InventoryCardSKU;
  std::uint32_t element_type = 0;  // a CardElementType
};

struct InventoryUnitCardSKU : InventoryElementalAffectedCardSKU {
  using InventoryElementalAffectedCardSKU::InventoryElementalAffectedCardSKU;
  std::uint32_t category() const override { return CardCategoryType::UNIT; }
  std::unique_ptr<InventoryCard> newCard() const override;

  std::array<std::uint32_t, 4> default_corners{};  // top, right, bottom, left; upgrades don't change a 0
  std::string fused_skill_name, fused_skill_desc;
  std::string fused_skill_icon() const { return id + "_skill"; }
  std::string card_shard_id;  // only set for tierless units
};

struct InventoryWeaponCardSKU : InventoryElementalAffectedCardSKU {
  using InventoryElementalAffectedCardSKU::InventoryElementalAffectedCardSKU;
  std::uint32_t category() const override { return CardCategoryType::WEAPON; }
  std::unique_ptr<InventoryCard> newCard() const override;

  std::uint32_t power = 0;
};

struct InventorySpellCardSKU : InventoryElementalAffectedCardSKU {
  using InventoryElementalAffectedCardSKU::InventoryElementalAffectedCardSKU;
  std::uint32_t category() const override { return CardCategoryType::SPELL; }
  std::unique_ptr<InventoryCard> newCard() const override;

  std::uint32_t spell_power = 0;
};

struct InventorySpecialCardSKU : InventoryCardSKU {
  using InventoryCardSKU::InventoryCardSKU;
  std::uint32_t category() const override { return CardCategoryType::SPECIAL; }
  std::unique_ptr<InventoryCard> newCard() const override;
};

// Other kinds with special icons
struct InventoryMilitaryRankSKU : InventorySKU {
  using InventorySKU::InventorySKU;
  std::uint32_t rank = 0;  // 1 to 14
};

struct InventoryFactionCardShardSKU : InventorySKU {
  using InventorySKU::InventorySKU;
  const InventoryUnitCardSKU* unit_sku = nullptr;  // the card that the shards complete
};

struct InventoryTrophySKU : InventorySKU {
  using InventorySKU::InventorySKU;
};

// Kinds whose icon is a single symbol
struct InventoryGenericSKU : InventorySKU {
  using InventorySKU::InventorySKU;
  std::string icon_symbol;
  core::Text title, about;  // name and description in all languages, unless they depend on prices
};

struct InventoryBuildingSKU : InventoryGenericSKU {
  using InventoryGenericSKU::InventoryGenericSKU;
  bool can_enter_into_it = false;
};

struct InventoryBoosterSKU : InventoryGenericSKU {
  using InventoryGenericSKU::InventoryGenericSKU;
};
struct InventoryCatalystSKU : InventoryGenericSKU {
  using InventoryGenericSKU::InventoryGenericSKU;
};
struct InventoryChestSKU : InventoryGenericSKU {
  using InventoryGenericSKU::InventoryGenericSKU;
};
struct InventoryVIPSKU : InventoryGenericSKU {
  using InventoryGenericSKU::InventoryGenericSKU;
};
struct InventoryElixirSKU : InventoryGenericSKU {
  using InventoryGenericSKU::InventoryGenericSKU;
};
struct InventoryRessurectionPotionSKU : InventoryGenericSKU {
  using InventoryGenericSKU::InventoryGenericSKU;
};

}  // namespace lobby
