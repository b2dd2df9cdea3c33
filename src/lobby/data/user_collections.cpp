// The player's cards, items and decks
#include <nlohmann/json.hpp>
#include <typeinfo>

#include "core/game_clock.h"
#include "lobby/data/game_session.h"
#include "lobby/data/user.h"
#include "lobby/rules/achievements_set.h"
#include "lobby/rules/all_items_database.h"
#include "lobby/rules/card_rules.h"
#include "lobby/rules/enums.h"
#include "lobby/rules/server_variables.h"
#include "runtime/lists.h"

namespace lobby {

// Returns null if there is no item with this id.
template <class Item>
static Item* findItem(const User::ById<Item>& items, std::string_view id) {
  const auto item = items.find(id);
  if (item == items.end()) return nullptr;
  return item->second.get();
}

// Renewing the player's items

// Copies all members if the target's class is exactly `Kind`, not one derived from it. Otherwise returns
// false.
template <class Kind>
static bool copyIfExact(InventoryItem& target, const InventoryItem& source) {
  const bool is_exact = typeid(target) == typeid(Kind);
  if (!is_exact) return false;
  static_cast<Kind&>(target) = static_cast<const Kind&>(source);
  return true;
}

// Copies all members between two items of the same class. Only the call for this class does something.
static void copyItem(InventoryItem& target, const InventoryItem& source) {
  if (copyIfExact<InventoryUnitCard>(target, source)) return;
  if (copyIfExact<InventorySpellCard>(target, source)) return;
  if (copyIfExact<InventoryWeaponCard>(target, source)) return;
  if (copyIfExact<InventorySpecialCard>(target, source)) return;
  if (copyIfExact<InventoryBuilding>(target, source)) return;
  if (copyIfExact<InventoryBuildingMine>(target, source)) return;
  if (copyIfExact<InventoryTrophy>(target, source)) return;
  const bool is_plain_item = copyIfExact<InventoryItem>(target, source);
  ASSERT(is_plain_item, "an item of another kind");
}

// Updates each old item with the values of the new one, and puts it in the new one's place, because views may
// point to it. Old items that have no successor of the same class move to `removed_items`.
template <class Item>
static void moveOldItems(User::ById<Item>& old_items, User::ById<Item>& new_items,
                         std::vector<std::unique_ptr<InventoryItem>>& removed_items) {
  for (auto& [id, old_item] : old_items) {
    Item* new_item = findItem(new_items, id);
    const bool has_successor = new_item && typeid(*new_item) == typeid(*old_item);
    if (has_successor) {
      copyItem(/*target=*/*old_item, /*source=*/*new_item);
      new_items[id] = std::move(old_item);
    } else {
      removed_items.push_back(std::move(old_item));
    }
  }
}

// Moves into `newer` what has to stay of this player. Then `newer` replaces this player.
void User::renew(User&& newer) {
  newer.session_ = session_;
  newer.achmask_ = achmask_;

  // Views may point to any item that the player has owned since the login, so none is destroyed. Items that
  // are still owned replace the newer player's, with the new values. The others move to `removed_items_`.
  newer.removed_items_ = std::move(removed_items_);
  moveOldItems(cards_, newer.cards_, newer.removed_items_);
  moveOldItems(inventory_, newer.inventory_, newer.removed_items_);

  for (std::size_t i = 0; i < num_decks; ++i) {
    const bool is_deck_unsaved = deck_presets_[i].altered();
    if (is_deck_unsaved) newer.keepUnsavedDeck(i, deck_presets_[i]);
  }
  const bool is_choice_unsaved = curr_deck_index_ != saved_deck_index_;
  if (is_choice_unsaved) newer.curr_deck_index_ = curr_deck_index_;

  *this = std::move(newer);
}

// Replaces a deck by an unsaved one, without the cards that are no longer owned.
void User::keepUnsavedDeck(std::size_t index, const DeckPreset& unsaved) {
  DeckPreset& deck = deck_presets_[index];
  deck = unsaved;
  for (const auto& [id, copies] : unsaved.allIds()) {
    const bool is_still_owned = inventoryCard(id);
    if (!is_still_owned) deck.setCardsNumber(id, 0);
  }
}

// Cards
InventoryCard* User::inventoryCard(std::string_view id) const { return findItem(cards_, id); }

InventoryUnitCard& User::putInventoryUnitCard(const InventoryUnitCardSKU& sku) {
  return putNewCard<InventoryUnitCard>(sku);
}

InventoryUnitCard& User::putInventoryConquestUnitCard(const InventoryUnitCardSKU& sku) {
  InventoryUnitCard& card = putInventoryUnitCard(sku);
  card.fused_skill_level = 1;  // unlocks the skill
  return card;
}

InventorySpecialCard& User::putInventorySpecialCard(const InventorySpecialCardSKU& sku, bool is_black) {
  auto* card = dynamic_cast<InventorySpecialCard*>(inventoryCard(sku.id));
  if (card) {
    ++card->amount;
  } else {
    card = &putNewCard<InventorySpecialCard>(sku);
  }
  if (is_black) card->black = true;
  if (card->black) card->amount = 1;  // a black card isn't used up
  return *card;
}

bool User::decreaseCardAmount(const std::string& id) {
  InventoryCard* card = inventoryCard(id);
  ASSERT(card && card->amount > 0, id.c_str());
  --card->amount;
  const bool is_copy_left = card->amount > 0;
  if (is_copy_left) return true;

  // Decks must not contain special cards that the player no longer owns.
  const bool is_special = dynamic_cast<InventorySpecialCard*>(card);
  if (is_special) {
    for (DeckPreset& deck : deck_presets_) deck.setCardsNumber(id, 0);
  }
  cards_.erase(id);  // views don't keep pointers to cards that can be used up
  return false;
}

InventoryItem* User::appendConquestCardShards(const std::string& card_id, std::uint32_t amount) {
  const std::string shard_id = AllItemsDatabase::ExtractShardId(card_id);
  InventoryItem& shards = addItem(shard_id, amount);
  const bool is_complete = shards.amount >= session_->server_vars.CONQUEST_CARD_SHARDS_REQUIRED;
  if (!is_complete) return &shards;

  const auto* card = session_->items.find<InventoryUnitCardSKU>(card_id);
  ASSERT(card, card_id.c_str());
  putInventoryConquestUnitCard(*card);  // the shards stay, but the server gives no more of them
  return nullptr;
}

std::vector<std::string> User::inventorySpecialCardIds() const {
  std::vector<std::string> ids;
  for (const auto& [id, card] : cards_) {
    const bool is_special = dynamic_cast<const InventorySpecialCard*>(card.get());
    if (is_special) ids.push_back(id);
  }
  return ids;
}

bool User::hasAnyUpgradedUnits() const {
  for (const auto& [id, card] : cards_) {
    const bool is_unit = dynamic_cast<const InventoryUnitCard*>(card.get());
    if (is_unit && card->level > 0) return true;
  }
  return false;
}

bool User::hasAnyFusedUnits() const {
  for (const auto& [id, card] : cards_) {
    if (card->sku().fused) return true;  // never set for other kinds of cards
  }
  return false;
}

std::array<std::uint32_t, 3> User::evalClanWarPowers() const {
  std::array<std::uint32_t, 3> powers{};  // units, spells, weapons
  for (const auto& [id, card] : cards_) {
    const auto powers_of_card = clanWarPowers(card->sku(), card->level, card->limit_bonus, league_);
    for (std::size_t i = 0; i < powers.size(); ++i) powers[i] += powers_of_card[i];
  }
  return powers;
}

// Other items
InventoryItem* User::inventoryGenericItem(std::string_view id) const { return findItem(inventory_, id); }

void User::putGenericItem(std::unique_ptr<InventoryItem> item) {
  const std::string& id = item->sku().id;
  inventory_[id] = std::move(item);
}

void User::removeInventoryItem(std::string_view id) {
  const auto item = inventory_.find(id);
  if (item != inventory_.end()) inventory_.erase(item);
}

InventoryItem& User::addItem(const std::string& id, std::uint32_t amount) {
  InventoryItem* owned = inventoryGenericItem(id);
  if (owned) {
    owned->amount += amount;
    return *owned;
  }

  const InventorySKU* kind = session_->items.find(id);
  ASSERT(kind, id.c_str());
  auto item = std::make_unique<InventoryItem>(*kind);
  item->amount = amount;
  InventoryItem& added = *item;
  putGenericItem(std::move(item));
  return added;
}

std::uint32_t User::amountOf(std::string_view id) const {
  const InventoryItem* item = inventoryGenericItem(id);
  if (!item) return 0;
  return item->amount;
}

InventoryBuilding* User::inventoryBuilding(std::string_view id) const {
  auto* building = dynamic_cast<InventoryBuilding*>(inventoryGenericItem(id));
  if (!building) return nullptr;

  const double now = session_->clock.now();
  const bool is_upgrade_due = building->upgrading() && now > *building->upgrade_end_time;
  if (is_upgrade_due) building->completeUpgrade();

  auto* mine = dynamic_cast<InventoryBuildingMine*>(building);  // null for other buildings
  const bool is_load_due = mine && mine->regenerating() && now > *mine->regen_end_time;
  if (is_load_due) mine->completeRegen();
  return building;
}

InventoryBuilding& User::putNewInventoryBuilding(const InventoryBuildingSKU& sku) {
  ASSERT(!inventory_.contains(sku.id), sku.id.c_str());
  std::unique_ptr<InventoryBuilding> building;
  const bool is_mine = runtime::holds(session_->items.mines, sku.id);
  if (is_mine) {
    constexpr std::uint32_t first_level = 0;
    const unsigned num_levels = session_->server_vars.buildingRows(sku.id);  // determines the number of slots
    building = std::make_unique<InventoryBuildingMine>(sku, first_level, num_levels);
  } else {
    building = std::make_unique<InventoryBuilding>(sku);
  }
  InventoryBuilding& added = *building;
  putGenericItem(std::move(building));
  return added;
}

InventoryTrophy* User::inventoryTrophy(std::string_view id) const {
  return dynamic_cast<InventoryTrophy*>(inventoryGenericItem(id));
}

void User::putTrophy(std::unique_ptr<InventoryTrophy> trophy) {
  const std::string& id = trophy->sku().id;  // the slot of the warehouse, such as "tr_1"
  ASSERT(!inventory_.contains(id), id.c_str());
  putGenericItem(std::move(trophy));
  ++stats.trophies_got;
}

void User::removeTrophy(const InventoryTrophy& trophy) {
  const std::string& id = trophy.sku().id;  // the slot of the warehouse, such as "tr_1"
  ASSERT(inventory_.contains(id), id.c_str());
  removeInventoryItem(id);
}

bool User::hasTrophiesReadyToOpen() const {
  for (const std::string& id : session_->items.trophies) {
    const InventoryTrophy* trophy = inventoryTrophy(id);
    if (!trophy) continue;                                       // the slot is empty
    const double opens_at = trophy->timer_end_time.value_or(0);  // not set if it can be opened already
    const bool is_ready = session_->clock.now() >= opens_at;
    if (is_ready) return true;
  }
  return false;
}

void User::tutorialStageComplete(const std::string& id) {
  if (!tutorialStagePassed(id)) addItem(id, 1);
}

// Decks

void User::switchCurrentDeck(std::uint32_t index) {
  ASSERT(index < num_decks, std::to_string(index).c_str());
  curr_deck_index_ = index;
  // The first call comes from `init`, with the index that the server has saved.
  if (!saved_deck_index_.has_value()) saved_deck_index_ = index;
}

// The name of a deck in "deck.save"
static std::string deckKey(std::uint32_t index) { return "deck_preset" + std::to_string(index + 1); }

runtime::Record User::serializeDeckPresetsDelta() const {
  runtime::Record delta;
  for (std::uint32_t i = 0; i < num_decks; ++i) {
    const DeckPreset& deck = deck_presets_[i];
    if (deck.altered()) delta[deckKey(i)] = deck.serialize();
  }
  const bool is_choice_unsaved = curr_deck_index_ != saved_deck_index_;
  if (is_choice_unsaved) delta["curr_deck_preset"] = curr_deck_index_;
  return delta;
}

void User::markDecksSaved(const runtime::Record& sent) {
  for (std::uint32_t i = 0; i < num_decks; ++i) {
    DeckPreset& deck = deck_presets_[i];
    const runtime::Record& sent_deck = runtime::member(sent, deckKey(i));
    // A deck that has changed since the request was sent still counts as unsaved.
    const bool is_unchanged = sent_deck == deck.serialize();
    if (is_unchanged) deck.markSaved();
  }
  const runtime::Record& sent_index = runtime::member(sent, "curr_deck_preset");
  if (!sent_index.is_null()) saved_deck_index_ = runtime::toUnsigned(sent_index);
}

// Fusing
static bool canLabFuse(const ServerVariables& variables, std::uint32_t lab_level, std::uint32_t tier) {
  const std::int32_t highest_tier = variables.buildingValue(BuildingType::ALCHEMYLAB, lab_level);
  return static_cast<std::int32_t>(tier) <= highest_tier;
}

// The level of the laboratory that a recipe shows: the lowest one that can fuse the tier. If there is none,
// the recipe shows the player's own laboratory, greyed out.
static std::uint32_t labLevelInRecipe(const ServerVariables& variables, const InventoryBuilding* lab,
                                      std::uint32_t tier) {
  const std::uint32_t num_levels = variables.buildingRows(BuildingType::ALCHEMYLAB);
  for (std::uint32_t level = 0; level < num_levels; ++level) {
    if (canLabFuse(variables, level, tier)) return level;
  }
  if (lab) return lab->level();
  return num_levels;  // without a laboratory, the level after the highest one
}

// Sets whether the player owns enough copies of the recipe's special card. `owned` is null if there are none.
static void checkSpecialCard(User::FuseRecipe& recipe, const InventorySpecialCard* owned) {
  const bool is_black = owned && owned->black;
  if (is_black) {
    recipe.has_special = true;  // a black card isn't used up, so one copy is enough
    return;
  }
  const std::uint32_t copies = owned ? owned->amount : 0;
  recipe.specials_owned = copies;
  recipe.has_special = copies >= recipe.special_amount;
}

std::optional<User::FuseRecipe> User::fuseRecipe(const InventoryUnitCardSKU& sku) const {
  const ServerVariables& variables = session_->server_vars;
  const auto found = variables.fusing_recipes.find(sku.id);
  if (found == variables.fusing_recipes.end()) return {};
  FuseRecipe recipe{};
  recipe.base = found->second[0];     // the id of a unit
  recipe.special = found->second[1];  // the id of a special card

  // The higher the tier, the higher the level that the base unit needs: 0 for tier 1, 1 for tier 2 and so on.
  recipe.base_level = sku.tier > 0 ? sku.tier - 1 : 0;
  const InventoryCard* base = inventoryCard(recipe.base);
  recipe.has_base = base && base->level >= recipe.base_level;

  // A fusion uses up one special card for each tier. Units that are fused for the second time need more.
  recipe.special_amount = sku.tier;
  const bool is_second_fusion = sku.subtier > CardSubtierType::SUBTIER_FUSE1;
  if (is_second_fusion) recipe.special_amount = sku.tier * variables.FUSE2_RESOURCES_MOD;
  const InventoryCard* special = inventoryCard(recipe.special);
  checkSpecialCard(recipe, dynamic_cast<const InventorySpecialCard*>(special));

  // The laboratory's level determines the highest tier that it can fuse.
  const InventoryBuilding* lab = inventoryBuilding(BuildingType::ALCHEMYLAB);
  recipe.has_lab = lab && canLabFuse(variables, lab->level(), sku.tier);
  recipe.lab_level = labLevelInRecipe(variables, lab, sku.tier);
  return recipe;
}

bool User::fuseRecipeApplicable(const InventoryUnitCardSKU& sku) const {
  const std::optional<FuseRecipe> recipe = fuseRecipe(sku);
  if (!recipe) return false;
  return recipe->has_base && recipe->has_special && recipe->has_lab;
}

bool User::hasAnyFuseRecipesApplicable() const {
  const auto can_be_fused = [&](const std::string& id) {
    const bool is_owned = inventoryCard(id);
    if (is_owned) return false;
    const auto* unit = session_->items.find<InventoryUnitCardSKU>(id);
    return fuseRecipeApplicable(*unit);
  };
  for (const std::string& id : session_->items.fuse1_cards) {
    if (can_be_fused(id)) return true;
  }
  for (const std::string& id : session_->items.fuse2_cards) {
    const bool is_recipe_known = runtime::holds(fuse2_recipes_, id);  // players have to find these recipes
    if (is_recipe_known && can_be_fused(id)) return true;
  }
  return false;
}

// Achievements

bool User::hasUnreceivedAchievements() const {
  for (std::uint32_t bit = 0; bit < AchievementsSet::ACHIEVEMENTS_NUM; ++bit) {
    const std::uint32_t mask_of_achievement = 1u << bit;
    const bool is_earned = achmask_ & mask_of_achievement;
    if (!is_earned) continue;
    // Players own an item for each reward that they have collected.
    const bool is_collected = inventoryGenericItem(AchievementsSet::rewardOf(bit));
    if (!is_collected) return true;
  }
  return false;
}

}  // namespace lobby
