// The catalogue of all items that a player can own, buy or be given, with lists of them for views and rules.
// Their names and descriptions are set by lobby/data/item_texts.h.
#pragma once

#include <array>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "bridge/card_database.h"
#include "lobby/rules/inventory_sku.h"

namespace lobby {

struct BuildingKind;
using ItemIds = std::vector<std::string>;

// One of the catalogue's lists. Only the catalogue itself can add to it.
class CatalogueList {
 public:
  using value_type = std::string;
  using const_iterator = ItemIds::const_iterator;

  const_iterator begin() const { return ids_.begin(); }
  const_iterator end() const { return ids_.end(); }
  std::size_t size() const { return ids_.size(); }
  const std::string& operator[](std::size_t index) const { return ids_[index]; }
  const std::string& front() const { return ids_.front(); }
  const std::string& back() const { return ids_.back(); }
  operator const ItemIds&() const { return ids_; }

 private:
  friend class AllItemsDatabase;
  void push_back(const std::string& id) { ids_.push_back(id); }

  ItemIds ids_;
};

// The cards of one tier
struct CategorizedCardSet {
  const ItemIds& retrieve(std::uint32_t type) const;  // a CardCategoryType

  CatalogueList units, weapons, spells, specials;
};

class AllItemsDatabase {
 public:
  static constexpr char SPECIAL_CARD_ID_FOR_TUTORIAL[] = "sp_red_smash",
                        BOOSTER_ID_FOR_TUTORIAL[] = "booster_1";
  static constexpr char TROPHY_CHEST_ID_PREFIX[] = "tr_";

  explicit AllItemsDatabase(std::shared_ptr<const bridge::CardDatabase> cards);

  // Null if the id is unknown or belongs to another kind of item
  template <class Kind = InventorySKU>
  Kind* find(std::string_view id) {
    return dynamic_cast<Kind*>(findItem(id));
  }
  template <class Kind = InventorySKU>
  const Kind* find(std::string_view id) const {
    return dynamic_cast<const Kind*>(findItem(id));
  }
  std::size_t size() const { return registry_.size(); }
  template <class Call>
  void forEach(Call call) {
    for (const auto& [id, item] : registry_) call(*item);
  }

  // Cards
  CatalogueList default_cards;  // every player owns these from the start
  CatalogueList unit_cards, spell_cards, weapon_cards, special_cards;
  CatalogueList fuse1_cards, fuse2_cards;
  CatalogueList goblin_cards, warlock_cards;
  std::array<CatalogueList, 4> goblin_cards_by_element;
  std::array<CategorizedCardSet, 6> cards_by_tier;              // index 0 contains the tierless cards
  ItemIds GatherFusedCardIds(std::uint32_t subtier) const;      // a CardSubtierType
  static std::string ExtractShardId(std::string_view card_id);  // the id of a tierless unit's shards

  // What shops sell
  CatalogueList boosters, catalysts, chests, vips, elixirs, respotions;
  CatalogueList factioncardshards, military_ranks;

  // Buildings and trophies
  CatalogueList buildings, mines, trophies;  // `trophies` are the warehouse's slots for chests
  CatalogueList allowed_buildings;           // what players can build
  CatalogueList allowed_clan_buildings;      // what clan leaders can build
  CatalogueList required_clan_buildings_for_citadel_upgrade;

  const std::shared_ptr<const bridge::CardDatabase> cards_database;

 private:
  InventorySKU* findItem(std::string_view id) const;

  using TierWords = std::array<const char*, 5>;  // by tier, such as "monk" in "c_red_monk"
  void addCards();
  void addUnits(const std::string& colour, const TierWords& words, std::uint32_t subtier,
                CatalogueList& family);
  template <class Kind>
  void addSupportCards(const std::string& id_prefix, const TierWords& words, CatalogueList& list,
                       CatalogueList CategorizedCardSet::*list_of_tier);
  void addTierlessUnit(const std::string& id, std::uint32_t subtier, std::string_view event);
  void readCardDatabase();
  void addShopItems();
  void addBuildings();
  void addToBuildingLists(const std::string& id, const BuildingKind& kind);
  void addItemsWithoutNames();
  void addGenericItems();
  void addMilitaryRanks();

  template <class Kind>
  Kind& add(const std::string& id);
  template <class Kind>
  Kind& addCard(const std::string& id, std::uint32_t tier);
  template <class Kind>
  void addPacks(const std::string& id_prefix, CatalogueList& list, std::uint32_t first_metric,
                const std::string& symbol_prefix, int count = 3);

  std::map<std::string, std::unique_ptr<InventorySKU>, std::less<>> registry_;
};

}  // namespace lobby
