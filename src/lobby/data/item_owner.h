// The cards and other items that a player owns. Views point to them. So when the server sends newer data,
// each item stays at its address and gets the new values. Items that aren't in the newer data are kept, too,
// until the session ends. Only items that the player uses up are destroyed at once.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "lobby/rules/faults.h"
#include "lobby/rules/inventory_item.h"
#include "runtime/record.h"

namespace lobby {

class GameSession;

class ItemOwner {
 public:
  template <class Item>
  using ById = std::map<std::string, std::unique_ptr<Item>, std::less<>>;

  // Uses the session's clock, catalogue and prices.
  explicit ItemOwner(const GameSession& session) : session_(&session) {}

  // Cards
  const ById<InventoryCard>& cards() const { return cards_; }
  InventoryCard* inventoryCard(std::string_view id) const;  // null if the player doesn't own it
  std::vector<std::string> missingCards(
      const std::vector<std::string>& ids) const;  // those that aren't owned
  InventoryUnitCard& putInventoryUnitCard(const InventoryUnitCardSKU& sku);
  // Adds a unit that the player has won or bought. Its skill is already unlocked.
  InventoryUnitCard& putInventoryConquestUnitCard(const InventoryUnitCardSKU& sku);
  // Adds one copy of a special card. A black card isn't used up in duels, so one copy of it is enough.
  InventorySpecialCard& putInventorySpecialCard(const InventorySpecialCardSKU& sku, bool is_black = false);
  // Adds shards of a tierless unit. If the player now has enough for the card, adds the card and returns
  // null. Otherwise returns all shards that the player owns.
  InventoryItem* appendConquestCardShards(const std::string& card_id, std::uint32_t amount);
  std::vector<std::string> inventorySpecialCardIds() const;
  bool hasAnyUpgradedUnits() const;
  bool hasAnyFusedUnits() const;

  // Other items
  const ById<InventoryItem>& inventory() const { return inventory_; }
  InventoryItem* inventoryGenericItem(std::string_view id) const;
  void putGenericItem(std::unique_ptr<InventoryItem> item);
  InventoryItem& addItem(const std::string& id, std::uint32_t amount);  // returns all items of this kind
  void removeInventoryItem(std::string_view id);  // destroys it, so no view may point to it
  // Null if the player doesn't own the building. No timer completes upgrades and the loads of mines. Instead,
  // this function completes those whose time is over, so that callers always get the building's present
  // state.
  InventoryBuilding* inventoryBuilding(std::string_view id) const;
  InventoryBuilding& putNewInventoryBuilding(const InventoryBuildingSKU& sku);
  std::uint32_t assignedMiners() const;  // those who work in the player's mines
  InventoryTrophy* inventoryTrophy(std::string_view id) const;
  void removeTrophy(const InventoryTrophy& trophy);
  bool hasTrophiesReadyToOpen() const;
  bool tutorialStagePassed(std::string_view id) const { return inventoryGenericItem(id); }
  void tutorialStageComplete(const std::string& id);

 protected:
  // Reads the items of the player's record, and adds those that everybody owns. Broken items are added to
  // `faults`.
  void loadInventory(const runtime::Record& inv_items, Faults& faults);
  bool removeCopy(const std::string& card);           // returns false if no copy is left
  std::uint32_t amountOf(std::string_view id) const;  // of an item that isn't a card
  // Called for newer data of the same player, which are about to replace the former ones. Takes over the
  // former items, and gives them the new values.
  void takeOverItems(ItemOwner& former);
  const GameSession& session() const { return *session_; }

 private:
  void loadItems(const runtime::Record& items, Faults& faults);
  void addDefaultItems();
  void loadItem(const InventorySKU& kind, const runtime::Record& entry);
  template <class Card>
  Card& putNewCard(std::unique_ptr<Card> card);

  const GameSession* session_;
  ById<InventoryCard> cards_;
  ById<InventoryItem> inventory_;
  // Items that were missing in newer data. Views may still point to them.
  std::vector<std::unique_ptr<InventoryItem>> lost_items_;
};

}  // namespace lobby
