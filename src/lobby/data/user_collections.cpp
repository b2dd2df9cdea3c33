// The player's cards, items and decks
#include <algorithm>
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

template <class Item>
static Item* itemIn(const User::ById<Item>& items, std::string_view id) {
  const auto item = items.find(id);
  return item == items.end() ? nullptr : item->second.get();
}

// Renewing the player's items

// Copies all members if the target's class is exactly `Kind`, not one derived from it.
template <class Kind>
static bool copyIfExact(InventoryItem& target, const InventoryItem& source) {
  if (typeid(target) != typeid(Kind)) return false;
  static_cast<Kind&>(target) = static_cast<const Kind&>(source);
  return true;
}

// Copies all members between two items of the same class.
static void copyItem(InventoryItem& target, const InventoryItem& source) {
  const bool isCopied =
      copyIfExact<InventoryUnitCard>(target, source) || copyIfExact<InventorySpellCard>(target, source) ||
      copyIfExact<InventoryWeaponCard>(target, source) || copyIfExact<InventorySpecialCard>(target, source) ||
      copyIfExact<InventoryBuilding>(target, source) || copyIfExact<InventoryBuildingMine>(target, source) ||
      copyIfExact<InventoryTrophy>(target, source) || copyIfExact<InventoryItem>(target, source);
  ASSERT(isCopied, "an item of another kind");
}

// Updates each old item with the values of the new one, and puts it in the new one's place. Old items that
// have no successor of the same class move to `removed_items`.
template <class Item>
static void moveOldItems(User::ById<Item>& old_items, User::ById<Item>& new_items,
                         std::vector<std::unique_ptr<InventoryItem>>& removed_items) {
  for (auto& [id, old_item] : old_items) {
    const auto successor = new_items.find(id);
    if (successor != new_items.end() && typeid(*successor->second) == typeid(*old_item)) {
      copyItem(/*target=*/*old_item, /*source=*/*successor->second);
      successor->second = std::move(old_item);
    } else {
      removed_items.push_back(std::move(old_item));
    }
  }
}

// Moves what has to stay from this player into the newer one, who then replaces this one.
void User::renew(User&& newer) {
  newer.session_ = session_;
  newer.achmask_ = achmask_;

  // Views may point to any item that the player has owned since the login, so none is destroyed. Items that
  // are still owned replace the newer player's, with the new values. The others move to `removed_items_`.
  newer.removed_items_ = std::move(removed_items_);
  moveOldItems(cards_, newer.cards_, newer.removed_items_);
  moveOldItems(inventory_, newer.inventory_, newer.removed_items_);

  // Unsaved decks stay, without the cards that are no longer owned.
  for (std::size_t i = 0; i < numDecks; ++i) {
    if (!deck_presets_[i].altered()) continue;
    newer.deck_presets_[i] = deck_presets_[i];
    for (const auto& [id, copies] : deck_presets_[i].allIds()) {
      const bool isStillOwned = newer.inventoryCard(id);
      if (!isStillOwned) newer.deck_presets_[i].setCardsNumber(id, 0);
    }
  }
  const bool isChoiceUnsaved = curr_deck_index_ != saved_deck_index_;
  if (isChoiceUnsaved) newer.curr_deck_index_ = curr_deck_index_;

  *this = std::move(newer);
}

// Cards
InventoryCard* User::inventoryCard(std::string_view id) const { return itemIn(cards_, id); }

InventoryUnitCard& User::putInventoryUnitCard(const InventoryUnitCardSKU& sku) {
  return putNewCard<InventoryUnitCard>(sku);
}

InventoryUnitCard& User::putInventoryConquestUnitCard(const InventoryUnitCardSKU& sku) {
  InventoryUnitCard& card = putInventoryUnitCard(sku);
  card.fused_skill_level = 1;
  return card;
}

InventorySpecialCard& User::putInventorySpecialCard(const InventorySpecialCardSKU& sku, bool is_black) {
  auto* card = dynamic_cast<InventorySpecialCard*>(inventoryCard(sku.id));
  if (card) {
    ++card->amount;
  } else {
    card = &putNewCard<InventorySpecialCard>(sku);
  }
  card->black |= is_black;
  if (card->black) card->amount = 1;  // a black card isn't used up
  return *card;
}

bool User::decreaseCardAmount(const std::string& id) {
  InventoryCard* card = inventoryCard(id);
  ASSERT(card && card->amount > 0, id.c_str());
  --card->amount;
  if (card->amount > 0) return true;

  // Players only lose special cards, so the decks don't have to be searched for others.
  if (dynamic_cast<InventorySpecialCard*>(card)) {
    for (DeckPreset& deck : deck_presets_) deck.setCardsNumber(id, 0);
  }
  cards_.erase(id);  // views look up a card each time, since it can be used up
  return false;
}

InventoryItem* User::appendConquestCardShards(const std::string& card_id, std::uint32_t amount) {
  InventoryItem& shards = addItem(AllItemsDatabase::ExtractShardId(card_id), amount);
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
    if (dynamic_cast<const InventorySpecialCard*>(card.get())) ids.push_back(id);
  }
  return ids;
}

bool User::hasAnyUpgradedUnits() const {
  return std::ranges::any_of(cards_, [](const auto& entry) {
    return entry.second->level > 0 && dynamic_cast<const InventoryUnitCard*>(entry.second.get());
  });
}

bool User::hasAnyFusedUnits() const {
  return std::ranges::any_of(cards_, [](const auto& entry) { return entry.second->sku().fused; });
}

std::array<std::uint32_t, 3> User::evalClanWarPowers() const {
  std::array<std::uint32_t, 3> powers{};
  for (const auto& [id, card] : cards_) {
    const auto powers_of_card = clanWarPowers(card->sku(), card->level, card->limit_bonus, league_);
    for (std::size_t i = 0; i < powers.size(); ++i) powers[i] += powers_of_card[i];
  }
  return powers;
}

// Other items
InventoryItem* User::inventoryGenericItem(std::string_view id) const { return itemIn(inventory_, id); }

void User::putGenericItem(std::unique_ptr<InventoryItem> item) {
  const std::string& id = item->sku().id;
  inventory_[id] = std::move(item);
}

void User::removeInventoryItem(std::string_view id) {
  const auto item = inventory_.find(id);
  if (item != inventory_.end()) inventory_.erase(item);
}

InventoryItem& User::addItem(const std::string& id, std::uint32_t amount) {
  if (InventoryItem* owned = inventoryGenericItem(id)) {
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
  return item ? item->amount : 0;
}

InventoryBuilding* User::inventoryBuilding(std::string_view id) const {
  auto* building = dynamic_cast<InventoryBuilding*>(inventoryGenericItem(id));
  if (!building) return nullptr;
  const double now = session_->clock.now();
  if (building->upgrading() && now > *building->upgrade_end_time) building->completeUpgrade();
  auto* mine = dynamic_cast<InventoryBuildingMine*>(building);
  if (mine && mine->regenerating() && now > *mine->regen_end_time) mine->completeRegen();
  return building;
}

InventoryBuilding& User::putNewInventoryBuilding(const InventoryBuildingSKU& sku) {
  ASSERT(!inventory_.contains(sku.id), sku.id.c_str());
  std::unique_ptr<InventoryBuilding> building;
  if (runtime::holds(session_->items.mines, sku.id)) {
    const unsigned num_levels = session_->server_vars.buildingRows(sku.id);
    building = std::make_unique<InventoryBuildingMine>(sku, 0, num_levels);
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
  ASSERT(!inventory_.contains(trophy->sku().id), trophy->sku().id.c_str());
  putGenericItem(std::move(trophy));
  ++stats.trophies_got;
}

void User::removeTrophy(const InventoryTrophy& trophy) {
  ASSERT(inventory_.contains(trophy.sku().id), trophy.sku().id.c_str());
  removeInventoryItem(trophy.sku().id);
}

bool User::hasTrophiesReadyToOpen() const {
  return std::ranges::any_of(session_->items.trophies, [&](const std::string& id) {
    const InventoryTrophy* trophy = inventoryTrophy(id);
    if (!trophy) return false;
    const double opens_at = trophy->timer_end_time.value_or(0);  // 0: it can be opened already
    return session_->clock.now() >= opens_at;
  });
}

void User::tutorialStageComplete(const std::string& id) {
  if (!tutorialStagePassed(id)) addItem(id, 1);
}

// Decks
void User::switchCurrentDeck(std::uint32_t index) {
  ASSERT(index < numDecks, std::to_string(index).c_str());
  curr_deck_index_ = index;
  // The first call comes from `init`, with the index that the server has saved.
  if (!saved_deck_index_.has_value()) saved_deck_index_ = index;
}

static std::string deckKey(std::uint32_t index) { return "deck_preset" + std::to_string(index + 1); }

runtime::Record User::serializeDeckPresetsDelta() const {
  runtime::Record delta;
  for (std::uint32_t i = 0; i < numDecks; ++i) {
    if (deck_presets_[i].altered()) delta[deckKey(i)] = deck_presets_[i].serialize();
  }
  if (curr_deck_index_ != saved_deck_index_) delta["curr_deck_preset"] = curr_deck_index_;
  return delta;
}

void User::markDecksSaved(const runtime::Record& sent) {
  // A deck that has changed since the request was sent still counts as unsaved.
  for (std::uint32_t i = 0; i < numDecks; ++i) {
    if (runtime::member(sent, deckKey(i)) == deck_presets_[i].serialize()) deck_presets_[i].markSaved();
  }
  const runtime::Record& index = runtime::member(sent, "curr_deck_preset");
  if (!index.is_null()) saved_deck_index_ = runtime::toUnsigned(index);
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
  return lab ? lab->level() : num_levels;  // without a laboratory, the level after the highest one
}

std::optional<User::FuseRecipe> User::fuseRecipe(const InventoryUnitCardSKU& sku) const {
  const ServerVariables& variables = session_->server_vars;
  const auto found = variables.fusing_recipes.find(sku.id);
  if (found == variables.fusing_recipes.end()) return {};
  const auto& [base_id, special_id] = found->second;
  const bool is_second_fusion = sku.subtier > CardSubtierType::SUBTIER_FUSE1;
  FuseRecipe recipe{.base = base_id,
                    .special = special_id,
                    .base_level = sku.tier > 0 ? sku.tier - 1 : 0,
                    .special_amount = sku.tier * (is_second_fusion ? variables.FUSE2_RESOURCES_MOD : 1),
                    .lab_level = 0,         // set below
                    .specials_owned = {}};  // not set for a black card, which isn't used up

  const InventoryCard* base = inventoryCard(base_id);
  recipe.has_base = base && base->level >= recipe.base_level;

  const auto* special = dynamic_cast<const InventorySpecialCard*>(inventoryCard(special_id));
  const bool is_black = special && special->black;
  const std::uint32_t specials_owned = special ? special->amount : 0;
  if (!is_black) recipe.specials_owned = specials_owned;
  recipe.has_special = is_black || specials_owned >= recipe.special_amount;

  const InventoryBuilding* lab = inventoryBuilding(BuildingType::ALCHEMYLAB);
  recipe.has_lab = lab && canLabFuse(variables, lab->level(), sku.tier);
  recipe.lab_level = labLevelInRecipe(variables, lab, sku.tier);
  return recipe;
}

bool User::fuseRecipeApplicable(const InventoryUnitCardSKU& sku) const {
  const auto recipe = fuseRecipe(sku);
  return recipe && recipe->has_base && recipe->has_special && recipe->has_lab;
}

bool User::hasAnyFuseRecipesApplicable() const {
  const auto canBeFused = [&](const std::string& id) {
    return !inventoryCard(id) && fuseRecipeApplicable(*session_->items.find<InventoryUnitCardSKU>(id));
  };
  // Recipes of second-order fusions have to be found before.
  const auto isKnownAndCanBeFused = [&](const std::string& id) {
    return runtime::holds(fuse2_recipes_, id) && canBeFused(id);
  };
  return std::ranges::any_of(session_->items.fuse1_cards, canBeFused) ||
         std::ranges::any_of(session_->items.fuse2_cards, isKnownAndCanBeFused);
}

// Achievements
bool User::hasUnreceivedAchievements() const {
  for (std::uint32_t bit = 0; bit < AchievementsSet::ACHIEVEMENTS_NUM; ++bit) {
    const bool is_earned = achmask_ >> bit & 1;
    if (is_earned && !inventoryGenericItem(AchievementsSet::rewardOf(bit))) return true;
  }
  return false;
}

}  // namespace lobby
