// The catalogue: every item that a player can own, buy or be given, and the lists by which views and rules
// walk them.
#pragma once

#include <array>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "bridge/card_database.h"
#include "lobby/rules/inventory_sku.h"

namespace core {
class Language;
}

namespace lobby {

struct ServerVariables;

using ItemIds = std::vector<std::string>;

// The cards of one tier
struct CategorizedCardSet {
  const ItemIds& retrieve(std::uint32_t type) const;  // a CardCategoryType

  ItemIds units, weapons, spells, specials;
};

class AllItemsDatabase {
 public:
  static constexpr char SPECIAL_CARD_ID_FOR_TUTORIAL[] = "sp_red_smash",
                        BOOSTER_ID_FOR_TUTORIAL[] = "booster_1";
  static constexpr char TROPHY_CHEST_ID_PREFIX[] = "tr_";

  AllItemsDatabase(std::shared_ptr<const bridge::CardDatabase> cards, const core::Language& language);
  ~AllItemsDatabase();

  // Some names and descriptions tell amounts and prices, so each login writes them anew. Kinds stay as they
  // are.
  void describe(const ServerVariables& variables);
  std::string vipDescription(const ServerVariables& variables) const;

  // None: no such item, or one of another kind
  template <class Kind = InventorySKU>
  const Kind* find(std::string_view id) const {
    const auto item = registry_.find(id);
    return item == registry_.end() ? nullptr : dynamic_cast<const Kind*>(item->second.get());
  }
  std::size_t size() const { return registry_.size(); }

  // Cards
  ItemIds default_cards;  // everybody owns them from the start
  ItemIds unit_cards, spell_cards, weapon_cards, special_cards;
  ItemIds fuse1_cards, fuse2_cards;
  ItemIds goblin_cards, warlock_cards;
  std::array<ItemIds, 4> goblin_cards_by_element;
  std::array<CategorizedCardSet, 6> cards_by_tier;  // 0: tierless
  ItemIds GatherFusedCardIds(std::uint32_t subtier) const;
  static std::string ExtractShardId(std::string_view card_id);  // of a tierless unit

  // What shops sell
  ItemIds boosters, catalysts, chests, vips, elixirs, respotions;
  ItemIds factioncardshards, military_ranks;

  // What stands in the player's kingdom
  ItemIds buildings, mines, trophies;  // a trophy is a place in the warehouse

  const std::shared_ptr<const bridge::CardDatabase> cards_database;

 private:
  void addCards();
  void addTierless(const std::string& id, std::uint32_t element, std::uint32_t subtier,
                   ItemIds AllItemsDatabase::*event);
  void readCardDatabase();
  void addShopItems();
  void addBuildings();
  void addOthers();

  template <class Kind>
  Kind& add(std::string id, std::initializer_list<ItemIds*> lists = {});
  template <class Kind>
  void addTiered(const char* kind, std::string_view colour, const std::array<const char*, 5>& words,
                 ItemIds CategorizedCardSet::*category, ItemIds& all, ItemIds& family,
                 std::uint32_t subtier = 0);
  template <class Kind>
  void addPacks(const std::string& prefix, int count, ItemIds& list, std::uint32_t metric,
                const std::string& symbol);
  template <class Kind = InventorySKU>
  Kind* kind(std::string_view id) {
    return const_cast<Kind*>(find<Kind>(id));
  }

  const core::Language& language_;
  std::map<std::string, std::unique_ptr<InventorySKU>, std::less<>> registry_;
};

}  // namespace lobby
