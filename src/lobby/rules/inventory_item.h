// What a player or a clan owns: the item's kind, the amount, and the state of this item.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "lobby/rules/inventory_sku.h"

namespace lobby {

class InventoryItem {
 public:
  explicit InventoryItem(const InventorySKU& sku) : sku_(&sku) {}
  virtual ~InventoryItem() = default;
  const InventorySKU& sku() const { return *sku_; }
  virtual void assign(const InventoryItem& other) { *this = other; }  // copies an item of the same class

  std::uint32_t amount = 1;

 private:
  const InventorySKU* sku_;
};

// Each class of items is derived from `Base` by way of this one, so that assign() copies all of its members,
// and sku() returns the class of its kinds:
//   class InventoryTrophy : public ItemOf<InventoryTrophy, InventoryItem, InventoryTrophySKU>
template <class Item, class Base, class Kind>
class ItemOf : public Base {
 public:
  explicit ItemOf(const Kind& sku) : Base(sku) {}
  const Kind& sku() const { return static_cast<const Kind&>(Base::sku()); }
  void assign(const InventoryItem& other) override {
    static_cast<Item&>(*this) = dynamic_cast<const Item&>(other);
  }
};

// Cards. Levels count from 0.
class InventoryCard : public ItemOf<InventoryCard, InventoryItem, InventoryCardSKU> {
 public:
  using ItemOf::ItemOf;
  std::uint32_t level() const { return level_; }
  virtual void setLevel(std::uint32_t level) { level_ = level; }
  // Higher for better cards
  virtual double rankValue() const { return static_cast<double>(level_) * level_; }

  std::uint32_t limit_bonus = 0;  // additional copies allowed in a deck, beyond the kind's limit

 private:
  std::uint32_t level_ = 0;
};

class InventoryUnitCard : public ItemOf<InventoryUnitCard, InventoryCard, InventoryUnitCardSKU> {
 public:
  using ItemOf::ItemOf;
  void setLevel(std::uint32_t level) override;   // also raises all corners that aren't 0 by default
  std::array<std::uint32_t, 4> corners() const;  // with what the level adds
  std::uint32_t cornersPower() const;            // the sum of the corners
  double rankValue() const override;

  std::array<std::uint32_t, 4> corners_grind{};  // what the level adds to each corner
  std::uint32_t fused_skill_level = 0;           // 0: the skill is locked
};

class InventorySpellCard : public ItemOf<InventorySpellCard, InventoryCard, InventorySpellCardSKU> {
 public:
  using ItemOf::ItemOf;
  std::uint32_t power() const { return sku().spell_power + level(); }
};

class InventoryWeaponCard : public ItemOf<InventoryWeaponCard, InventoryCard, InventoryWeaponCardSKU> {
 public:
  using ItemOf::ItemOf;
  std::uint32_t power() const { return sku().power + level(); }
};

class InventorySpecialCard : public ItemOf<InventorySpecialCard, InventoryCard, InventorySpecialCardSKU> {
 public:
  using ItemOf::ItemOf;
  bool black = false;  // black cards aren't used up in duels
};

// Buildings
class InventoryBuilding : public ItemOf<InventoryBuilding, InventoryItem, InventoryBuildingSKU> {
 public:
  using ItemOf::ItemOf;

  std::uint32_t level() const { return level_; }  // from 0
  void setLevel(std::uint32_t level) { level_ = level; }
  std::uint32_t next_upgrade_tier() const { return level_; }  // the row of the next upgrade's price
  bool upgrading() const { return upgrade_end_time.has_value(); }
  void startUpgrade(double end_time);
  void completeUpgrade();
  virtual void completeWhatIsDue(double now);  // upgrades and loads whose time is over

  std::optional<double> upgrade_end_time;  // on the game clock
  bool upgrade_complete = false;           // true until a view has shown the new level

 private:
  std::uint32_t level_ = 0;
};

class InventoryBuildingMine : public ItemOf<InventoryBuildingMine, InventoryBuilding, InventoryBuildingSKU> {
 public:
  static constexpr std::string_view EMPTY = "", MINER = "m";

  // `num_tiers` is the number of the mine's levels. Each adds slots for miners, but all exist from the start.
  InventoryBuildingMine(const InventoryBuildingSKU& sku, std::size_t num_tiers);

  // The content is EMPTY, MINER or a friend's user id.
  void assignSlot(std::size_t index, std::string content);
  // Write and read the slots as a text such as "m;-;12345;", in which "-" is an empty slot. Entries beyond
  // the last slot are ignored.
  std::string serialize() const;
  void deserialize(std::string_view serialized_slots);
  unsigned assigned_miners() const;
  unsigned occupied_slots() const;

  bool regenerating() const { return regen_end_time.has_value(); }
  void startRegen(double end_time);
  void completeRegen();
  void completeWhatIsDue(double now) override;
  bool canCollectResources() const { return !regenerating() && !upgrading(); }

  std::vector<std::string> slots;
  std::optional<double> regen_end_time;  // on the game clock
  bool regen_complete = false;           // true until a view has shown that the load is ready
};

class InventoryTrophy : public ItemOf<InventoryTrophy, InventoryItem, InventoryTrophySKU> {
 public:
  static constexpr char CONTENT_COINS[] = "coins", CONTENT_MINERS[] = "miners",
                        CONTENT_CATALYST[] = "catalysts", CONTENT_SPECIALCARD[] = "specialcards";
  using ItemOf::ItemOf;

  std::string chest_type;  // a TrophyChestType
  std::string content_type;
  std::uint32_t content_amount = 0;
  std::optional<double> timer_end_time;  // on the game clock; not set if the chest can be opened
};

}  // namespace lobby
