/*
 * Turns a player's record into item objects in two maps by id, one for cards and one for
 * everything else, and then adds, changes, removes and looks up items there. loadInventory goes
 * through the record's entries, loadItem picks each object's class from its kind in the catalogue,
 * and what everybody owns is added last. Newer data are first read into a temporary owner, whose
 * takeOverItems then puts the former objects back with the new values. The maps hold unique
 * pointers, so an item's address stays valid until the item is erased or another one is put under
 * its id.
 */
#include "lobby/data/item_owner.h"

#include <nlohmann/json.hpp>
#include <typeinfo>

#include "lobby/data/game_session.h"
#include "lobby/data/records.h"
#include "lobby/rules/all_items_database.h"
#include "lobby/rules/enums.h"
#include "lobby/rules/server_variables.h"
#include "lobby/rules/user_keys.h"
#include "runtime/lists.h"

namespace lobby {

using runtime::member, runtime::Record;

// Returns null if there is no item with this id.
template <class Item>
static Item* findItem(const ItemOwner::ById<Item>& items, std::string_view id) {
  // The map compares with std::less<>, so a string_view can be looked up without creating a
  // string.
  const auto item = items.find(id);
  if (item == items.end()) return nullptr;
  return item->second.get();
}

// Adds a card that the player didn't own, and returns it.
template <class Card>
Card& ItemOwner::putNewCard(std::unique_ptr<Card> card) {
  const std::string& id = card->sku().id;
  ASSERT(!cards_.contains(id), id.c_str());
  // The reference must be taken before the move, because `card` is null afterwards. The object
  // itself keeps its address in the map.
  Card& added = *card;
  cards_[id] = std::move(card);
  return added;
}

// Reading the player's record

// Returns a time in an item's entry. Not set if nothing is pending, for which the entry contains 0.
static std::optional<double> pendingTimeIn(const Record& entry, const char* key) {
  // A missing, zero or negative time counts as not pending. So 0 gives an unset time, while 1200
  // is returned as it is.
  const double seconds = numberIn(entry, key).value_or(0);
  const bool is_pending = seconds > 0;
  if (!is_pending) return {};
  return seconds;
}

static std::unique_ptr<InventoryBuilding> readBuilding(const InventoryBuildingSKU& kind, std::uint32_t level,
                                                       const Record& entry,
                                                       const ServerVariables& variables) {
  std::unique_ptr<InventoryBuilding> building;
  // Only the presence of the time matters, not its value. An entry with the time 0 is still a
  // mine, just one without a pending load.
  const bool is_mine = !member(entry, ItemKey::TIMER_END).is_null();  // other buildings have no such time
  if (is_mine) {
    const unsigned num_levels = variables.buildingRows(kind.id);  // determines the number of slots for miners
    auto mine = std::make_unique<InventoryBuildingMine>(kind, num_levels);
    mine->regen_end_time = pendingTimeIn(entry, ItemKey::TIMER_END);
    building = std::move(mine);
  } else {
    building = std::make_unique<InventoryBuilding>(kind);
  }
  building->setLevel(level);
  building->upgrade_end_time = pendingTimeIn(entry, ItemKey::UPGRADE_END);
  return building;
}

static std::unique_ptr<InventoryTrophy> readTrophy(const InventoryTrophySKU& kind, const Record& entry) {
  auto chest = std::make_unique<InventoryTrophy>(kind);
  chest->chest_type = textIn(entry, ItemKey::CHEST).value_or("");
  chest->content_type = textIn(entry, ItemKey::CONTENT).value_or("");
  chest->content_amount = unsignedIn(entry, ItemKey::CONTENT_AMOUNT);
  // Unlike the times of buildings, a 0 is kept here instead of becoming an unset time.
  // hasTrophiesReadyToOpen treats both alike.
  chest->timer_end_time = numberIn(entry, ItemKey::TIMER_END);
  return chest;
}

static std::unique_ptr<InventoryCard> readCard(const InventoryCardSKU& kind, std::uint32_t level,
                                               const Record& entry) {
  // The kind creates the card, so the object's class is only known at run time. The casts below
  // find out which additional fields it has.
  std::unique_ptr<InventoryCard> card = kind.newCard();
  if (auto* special = dynamic_cast<InventorySpecialCard*>(card.get())) {
    special->black = level > 0;  // special cards have no levels, so the field marks black ones
  } else {
    card->setLevel(level);
  }
  if (auto* unit = dynamic_cast<InventoryUnitCard*>(card.get())) {
    unit->fused_skill_level = unsignedIn(entry, ItemKey::SKILL);
  }
  card->limit_bonus = unsignedIn(entry, ItemKey::LIMIT_BONUS);
  return card;
}

void ItemOwner::loadInventory(const Record& inv_items, Faults& faults) {
  const auto is_object_or_missing = [](const Record& value) { return value.is_null() || value.is_object(); };
  const Record& items = member(inv_items, "items");
  // A missing inventory is valid and leaves the player with the default items. A value of another
  // type, such as a list, is a fault.
  const bool is_valid = is_object_or_missing(inv_items) && is_object_or_missing(items);
  if (!is_valid) {
    faults.add("user, inv_items", "of the wrong type");
  } else if (items.is_object()) {
    loadItems(items, faults);
  }
  // Must run after the record's items were loaded. The other way round, putNewCard would fail for
  // each default card that the record contains, since it accepts an id only once.
  addDefaultItems();
}

void ItemOwner::loadItems(const Record& items, Faults& faults) {
  for (const auto& item : items.items()) {
    const std::string& id = item.key();
    const InventorySKU* kind = session_->items.find(id);
    if (kind) {
      // Each item is read in a call of its own, so a broken one is reported under its id and the
      // loop goes on with the others.
      faults.addIfThrows("user, inv_items, " + id, [&] { loadItem(*kind, item.value()); });
    } else {
      // An id that the catalogue doesn't know is only logged and skipped. It isn't a fault, so it
      // doesn't make the record invalid.
      session_->log.once("loadInventory: unknown item '" + id + "' found");
    }
  }
}

// Adds what every player owns, unless the record contained it.
void ItemOwner::addDefaultItems() {
  const Record new_entry = {{ItemKey::AMOUNT, 1}};
  for (const std::string& id : session_->items.default_cards) {
    const bool is_owned = inventoryCard(id);
    if (!is_owned) loadItem(*session_->items.find(id), new_entry);
  }
  const bool has_castle = inventory_.contains(BuildingType::CASTLE);
  if (!has_castle) loadItem(*session_->items.find(BuildingType::CASTLE), new_entry);
}

// Adds an item that the player owns. `entry` is its entry in the player's record.
void ItemOwner::loadItem(const InventorySKU& kind, const Record& entry) {
  const std::uint32_t amount = unsignedIn(entry, ItemKey::AMOUNT);
  const std::uint32_t level = unsignedIn(entry, ItemKey::LEVEL);
  ASSERT(amount > 0, "the amount isn't above 0");
  // Cards go to `cards_` and leave the function here. All other kinds continue below and end up in
  // `inventory_`, so the lookups for one group never find items of the other.
  if (const auto* card_kind = dynamic_cast<const InventoryCardSKU*>(&kind)) {
    InventoryCard& card = putNewCard(readCard(*card_kind, level, entry));
    card.amount = amount;
    return;
  }

  std::unique_ptr<InventoryItem> item;
  if (const auto* building = dynamic_cast<const InventoryBuildingSKU*>(&kind)) {
    item = readBuilding(*building, level, entry, session_->server_vars);
  } else if (const auto* trophy = dynamic_cast<const InventoryTrophySKU*>(&kind)) {
    item = readTrophy(*trophy, entry);
  } else {
    item = std::make_unique<InventoryItem>(kind);
  }
  item->amount = amount;
  putGenericItem(std::move(item));
}

// Renewing the player's items

// Updates each old item with the values of the new one, and puts it in the new one's place, because views may
// point to it. Old items that have no successor of the same class move to `lost_items`.
template <class Item>
static void moveOldItems(ItemOwner::ById<Item>& old_items, ItemOwner::ById<Item>& new_items,
                         std::vector<std::unique_ptr<InventoryItem>>& lost_items) {
  for (auto& [id, old_item] : old_items) {
    Item* new_item = findItem(new_items, id);
    // The classes must be exactly the same, since the values are copied from one object to the
    // other. If a building was a mine but its new entry has no timer, the new object is a plain
    // InventoryBuilding, so the old mine moves to `lost_items` and the new object stays.
    const bool has_successor = new_item && typeid(*new_item) == typeid(*old_item);
    if (has_successor) {
      old_item->assign(*new_item);
      // Destroys the new object, whose values have just been copied. The id already exists in
      // `new_items`, so nothing is inserted. The old map keeps its ids with null pointers, and
      // must not be used for lookups afterwards.
      new_items[id] = std::move(old_item);
    } else {
      lost_items.push_back(std::move(old_item));
    }
  }
}

void ItemOwner::takeOverItems(ItemOwner& former) {
  session_ = former.session_;  // the newer data were read by a temporary one
  // Must come before the calls of moveOldItems, which append to this list. Assigning it later
  // would destroy the items that they have just saved.
  lost_items_ = std::move(former.lost_items_);
  moveOldItems(former.cards_, cards_, lost_items_);
  moveOldItems(former.inventory_, inventory_, lost_items_);
}

// Cards

InventoryCard* ItemOwner::inventoryCard(std::string_view id) const { return findItem(cards_, id); }

// The player must not own the card yet, or putNewCard fails. Unit cards aren't counted up like
// special ones.
InventoryUnitCard& ItemOwner::putInventoryUnitCard(const InventoryUnitCardSKU& sku) {
  return putNewCard(std::make_unique<InventoryUnitCard>(sku));
}

InventoryUnitCard& ItemOwner::putInventoryConquestUnitCard(const InventoryUnitCardSKU& sku) {
  InventoryUnitCard& card = putInventoryUnitCard(sku);
  card.fused_skill_level = 1;  // unlocks the skill
  return card;
}

InventorySpecialCard& ItemOwner::putInventorySpecialCard(const InventorySpecialCardSKU& sku, bool is_black) {
  auto* card = dynamic_cast<InventorySpecialCard*>(inventoryCard(sku.id));
  // A black card stays black, even if a normal copy is added later. With three normal copies,
  // adding a black one first counts to 4, and then the amount is set to 1. A further normal copy
  // makes it 2 for a moment, and then 1 again.
  if (card) {
    ++card->amount;
  } else {
    card = &putNewCard(std::make_unique<InventorySpecialCard>(sku));
  }
  if (is_black) card->black = true;
  if (card->black) card->amount = 1;  // a black card isn't used up
  return *card;
}

bool ItemOwner::removeCopy(const std::string& id) {
  InventoryCard* card = inventoryCard(id);
  ASSERT(card && card->amount > 0, id.c_str());
  --card->amount;
  const bool is_copy_left = card->amount > 0;
  // Destroys the card, so pointers to it are invalid once this function has returned false. With
  // two copies left, the amount becomes 1, the card stays and the result is true.
  if (!is_copy_left) cards_.erase(id);  // views don't keep pointers to cards that can be used up
  return is_copy_left;
}

InventoryItem* ItemOwner::appendConquestCardShards(const std::string& card_id, std::uint32_t amount) {
  const std::string shard_id = AllItemsDatabase::ExtractShardId(card_id);
  InventoryItem& shards = addItem(shard_id, amount);
  // Compares the total, not the amount just added. If 50 shards were required, 45 owned and 5 new
  // ones would complete the card, and so would 10 new ones. As the shards are kept, the total
  // stays above the limit, so a further call for the same card would try to add it again and fail
  // in putNewCard.
  const bool is_complete = shards.amount >= session_->server_vars.CONQUEST_CARD_SHARDS_REQUIRED;
  if (!is_complete) return &shards;

  const auto* card = session_->items.find<InventoryUnitCardSKU>(card_id);
  ASSERT(card, card_id.c_str());
  putInventoryConquestUnitCard(*card);  // the shards stay, but the server gives no more of them
  return nullptr;
}

std::vector<std::string> ItemOwner::missingCards(const std::vector<std::string>& ids) const {
  std::vector<std::string> missing;
  for (const std::string& id : ids) {
    if (!inventoryCard(id)) missing.push_back(id);
  }
  return missing;
}

std::vector<std::string> ItemOwner::inventorySpecialCardIds() const {
  std::vector<std::string> ids;
  for (const auto& [id, card] : cards_) {
    const bool is_special = dynamic_cast<const InventorySpecialCard*>(card.get());
    if (is_special) ids.push_back(id);
  }
  return ids;
}

bool ItemOwner::hasAnyUpgradedUnits() const {
  for (const auto& [id, card] : cards_) {
    const bool is_unit = dynamic_cast<const InventoryUnitCard*>(card.get());
    if (is_unit && card->level() > 0) return true;
  }
  return false;
}

bool ItemOwner::hasAnyFusedUnits() const {
  for (const auto& [id, card] : cards_) {
    if (card->sku().fused) return true;  // never set for other kinds of cards
  }
  return false;
}

// Other items
InventoryItem* ItemOwner::inventoryGenericItem(std::string_view id) const { return findItem(inventory_, id); }

// Replaces and destroys any item that has the same id. Callers that must not lose one check first,
// as addItem and putNewInventoryBuilding do.
void ItemOwner::putGenericItem(std::unique_ptr<InventoryItem> item) {
  const std::string& id = item->sku().id;
  inventory_[id] = std::move(item);
}

void ItemOwner::removeInventoryItem(std::string_view id) {
  const auto item = inventory_.find(id);
  // An unknown id is ignored. The check is needed because erasing end() is undefined.
  if (item != inventory_.end()) inventory_.erase(item);
}

InventoryItem& ItemOwner::addItem(const std::string& id, std::uint32_t amount) {
  InventoryItem* owned = inventoryGenericItem(id);
  if (owned) {
    owned->amount += amount;
    return *owned;
  }

  const InventorySKU* kind = session_->items.find(id);
  ASSERT(kind, id.c_str());
  // Creates a plain item, whatever the kind is. Buildings need putNewInventoryBuilding instead, or
  // inventoryBuilding wouldn't find them.
  auto item = std::make_unique<InventoryItem>(*kind);
  item->amount = amount;
  InventoryItem& added = *item;
  putGenericItem(std::move(item));
  return added;
}

std::uint32_t ItemOwner::amountOf(std::string_view id) const {
  const InventoryItem* item = inventoryGenericItem(id);
  if (!item) return 0;
  return item->amount;
}

InventoryBuilding* ItemOwner::inventoryBuilding(std::string_view id) const {
  // Casting null gives null, so a missing item and one that isn't a building have the same result.
  auto* building = dynamic_cast<InventoryBuilding*>(inventoryGenericItem(id));
  if (!building) return nullptr;
  // Changes the building although this function is const, since only the map's pointers are const
  // here, not the objects behind them.
  building->completeWhatIsDue(session_->clock.now());
  return building;
}

InventoryBuilding& ItemOwner::putNewInventoryBuilding(const InventoryBuildingSKU& sku) {
  ASSERT(!inventory_.contains(sku.id), sku.id.c_str());
  std::unique_ptr<InventoryBuilding> building;
  // There is no entry of a record to look at, so the catalogue's list of mines decides, not a
  // timer as in readBuilding.
  const bool is_mine = runtime::holds(session_->items.mines, sku.id);
  if (is_mine) {
    const unsigned num_levels = session_->server_vars.buildingRows(sku.id);  // determines the number of slots
    building = std::make_unique<InventoryBuildingMine>(sku, num_levels);
  } else {
    building = std::make_unique<InventoryBuilding>(sku);
  }
  InventoryBuilding& added = *building;
  putGenericItem(std::move(building));
  return added;
}

InventoryTrophy* ItemOwner::inventoryTrophy(std::string_view id) const {
  return dynamic_cast<InventoryTrophy*>(inventoryGenericItem(id));
}

void ItemOwner::removeTrophy(const InventoryTrophy& trophy) {
  const std::string& id = trophy.sku().id;  // the slot of the warehouse, such as "tr_1"
  ASSERT(inventory_.contains(id), id.c_str());
  // Destroys the object that `trophy` refers to, so the caller must not use it afterwards.
  removeInventoryItem(id);
}

bool ItemOwner::hasTrophiesReadyToOpen() const {
  for (const std::string& id : session_->items.trophies) {
    const InventoryTrophy* trophy = inventoryTrophy(id);
    if (!trophy) continue;                                       // the slot is empty
    const double opens_at = trophy->timer_end_time.value_or(0);  // not set if it can be opened already
    // A trophy is ready from the very second at which its time ends: with an end at 1200, it is
    // ready at 1200 but not at 1199.
    const bool is_ready = session_->clock.now() >= opens_at;
    if (is_ready) return true;
  }
  return false;
}

void ItemOwner::tutorialStageComplete(const std::string& id) {
  // The item's existence marks the stage as passed. The check keeps the amount at 1 if a stage is
  // reported twice.
  if (!tutorialStagePassed(id)) addItem(id, 1);
}

std::uint32_t ItemOwner::assignedMiners() const {
  std::uint32_t miners = 0;
  for (const std::string& id : session_->items.mines) {
    // Looks up each mine with inventoryBuilding, so loads that are due are completed before the
    // miners are counted. Mines that the player doesn't own are skipped.
    const auto* mine = dynamic_cast<const InventoryBuildingMine*>(inventoryBuilding(id));
    if (mine) miners += mine->assigned_miners();
  }
  return miners;
}

}  // namespace lobby
