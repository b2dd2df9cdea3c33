#include "lobby/rules/all_items_database.h"

#include <algorithm>

#include "bridge/tiered_cards.h"
#include "lobby/rules/achievements_set.h"
#include "lobby/rules/building_kinds.h"
#include "lobby/rules/enums.h"
#include "lobby/rules/tutorial_stages.h"
#include "platform/metric.h"
#include "platform/static_config.h"
#include "runtime/log.h"
#include "runtime/text.h"

namespace lobby {

using core::Text;
using platform::Metric;
namespace StaticConfig = platform::StaticConfig;

namespace {

constexpr const char* colours[] = {"red", "blue", "green", "yellow"};  // the elements' colours in card ids
static_assert(std::size(colours) == CardElementType::MAX_ELEMENTS);

// Units without a tier. An id's second word is the element's colour, the third one names the shards.
struct TierlessUnit {
  const char* id;
  std::uint32_t subtier;
  std::string_view event = {};  // the WeeklyEventType in which it can be won
};
constexpr TierlessUnit tierless_units[] = {
    {"c_red_scorpio", CardSubtierType::SUBTIER_BOSS},
    {"c_blue_gryphon", CardSubtierType::SUBTIER_BOSS},
    {"c_green_medusa", CardSubtierType::SUBTIER_BOSS},
    {"c_yellow_wyvern", CardSubtierType::SUBTIER_BOSS},
    {"c_red_spidy", CardSubtierType::SUBTIER_PORTAL},
    {"c_blue_mermaid", CardSubtierType::SUBTIER_PORTAL},
    {"c_green_troll", CardSubtierType::SUBTIER_PORTAL},
    {"c_yellow_shadow", CardSubtierType::SUBTIER_PORTAL},
    {"c_red_executor", CardSubtierType::SUBTIER_FACTION},
    {"c_blue_octopus", CardSubtierType::SUBTIER_FACTION},
    {"c_green_crock", CardSubtierType::SUBTIER_FACTION},
    {"c_yellow_mercenary", CardSubtierType::SUBTIER_FACTION},
    {"c_red_robo", CardSubtierType::SUBTIER_LOYALTY},
    {"c_blue_miner", CardSubtierType::SUBTIER_LOYALTY},
    {"c_green_hulk", CardSubtierType::SUBTIER_LOYALTY},
    {"c_yellow_historian", CardSubtierType::SUBTIER_LOYALTY},
    {"c_red_hammerite", CardSubtierType::SUBTIER_EVENT, WeeklyEventType::GOBLINS},
    {"c_blue_construct", CardSubtierType::SUBTIER_EVENT, WeeklyEventType::GOBLINS},
    {"c_green_chupa", CardSubtierType::SUBTIER_EVENT, WeeklyEventType::GOBLINS},
    {"c_yellow_cowgirl", CardSubtierType::SUBTIER_EVENT, WeeklyEventType::GOBLINS},
    {"c_red_general", CardSubtierType::SUBTIER_EVENT, WeeklyEventType::WARLOCK},
    {"c_blue_frost", CardSubtierType::SUBTIER_EVENT, WeeklyEventType::WARLOCK},
    {"c_green_nymph", CardSubtierType::SUBTIER_EVENT, WeeklyEventType::WARLOCK},
    {"c_yellow_warlock", CardSubtierType::SUBTIER_EVENT, WeeklyEventType::WARLOCK},
};

constexpr const char* special_card_ids[] = {
    "sp_red_banish",       "sp_red_smash",      "sp_red_berserk",      "sp_green_toxin",
    "sp_blue_mirror",      "sp_green_voodoo",   "sp_yellow_evaporate", "sp_yellow_cloack",
    "sp_yellow_deathcall", "sp_blue_frozen",    "sp_blue_horizon",     "sp_blue_clone",
    "sp_blue_antimagic",   "sp_green_offering", "sp_red_suicide",      "sp_yellow_sacrifice"};

// Goods with a text and a symbol: packages, and the heroes of the dungeon
struct GenericItem {
  const char* id;
  Text title, about;
  const char* symbol;
  std::uint32_t metric = InventorySKU::none;  // of its purchase
};
constexpr GenericItem generic_items[] = {
    {StaticConfig::RATINGPACK_ID, {"Пакет Рейтинга", "Rating Package"}, {}, "asset_mc_shop_icon_rating"},
    {StaticConfig::FUSE1PACK_ID,
     {"Карты Слияния #1", "Fusion Cards #1"},
     {"Дает сразу все 20 карт слияния первого порядка вместе с их умениями. Каждая станет доступной, когда "
      "вы перейдете в ее лигу.",
      "Grants all 20 fusion cards of the first order at once, skills included. Each becomes available when "
      "you reach its league."},
     "asset_mc_shop_icon_fusepack1"},
    {StaticConfig::FUSE2PACK_ID,
     {"Карты Слияния #2", "Fusion Cards #2"},
     {"Дает сразу все 20 карт слияния второго порядка вместе с их умениями. Каждая станет доступной, когда "
      "вы перейдете в ее лигу.",
      "Grants all 20 fusion cards of the second order at once, skills included. Each becomes available when "
      "you reach its league."},
     "asset_mc_shop_icon_fusepack2"},
    {"dhero_fire",
     {"Рыцарь", "Knight"},
     {"Закованный в латы боец ближнего боя, который выдерживает тяжелые удары. Умеет блокировать атаки.",
      "An armored melee hero who withstands heavy damage. Can block attacks."},
     "mc_shop_icon_dhero_fire",
     Metric::CLANSHOPPURCHASE_DHERO},
    {"dhero_air",
     {"Убийца", "Assassin"},
     {"Подвижный боец ближнего боя, который проходит две ячейки за ход. Наносит огромный критический урон.",
      "A mobile melee hero who moves two cells a turn. Deals high critical damage."},
     "mc_shop_icon_dhero_air",
     Metric::CLANSHOPPURCHASE_DHERO},
    {"dhero_water",
     {"Маг", "Mage"},
     {"Бьет издали и сразу по площади. Телепортируется в любую точку комнаты и замораживает врагов.",
      "A ranged hero whose spells hit a whole area. Teleports anywhere in the chamber and freezes enemies."},
     "mc_shop_icon_dhero_water",
     Metric::CLANSHOPPURCHASE_DHERO},
    {"dhero_earth",
     {"Лучник", "Ranger"},
     {"Меткий стрелок, который достает врага издалека. Оглушает выстрелами и травит ядом.",
      "A sharpshooter who reaches far. Stuns with shots and uses poison."},
     "mc_shop_icon_dhero_earth",
     Metric::CLANSHOPPURCHASE_DHERO},
};

// Returns a card's CardElementType, which follows from the colour in its id, such as "c_red_monk".
std::uint32_t elementOf(const std::string& card_id) {
  const std::string colour = runtime::split(card_id, "_").at(1);
  const auto found = std::ranges::find(colours, colour);
  ASSERT(found != std::end(colours), ("no element's colour: " + card_id).c_str());
  const auto element = found - std::begin(colours);  // the colours are in the order of the elements
  return static_cast<std::uint32_t>(element);
}

}  // namespace

const ItemIds& CategorizedCardSet::retrieve(std::uint32_t type) const {
  if (type == CardCategoryType::UNIT) return units;
  if (type == CardCategoryType::WEAPON) return weapons;
  if (type == CardCategoryType::SPELL) return spells;
  ASSERT(type == CardCategoryType::SPECIAL);
  return specials;
}

AllItemsDatabase::AllItemsDatabase(std::shared_ptr<const bridge::CardDatabase> cards)
    : cards_database(std::move(cards)) {
  addCards();
  readCardDatabase();
  addShopItems();
  addBuildings();
  addItemsWithoutNames();
  addGenericItems();
  addMilitaryRanks();
}

InventorySKU* AllItemsDatabase::findItem(std::string_view id) const {
  const auto item = registry_.find(id);
  if (item == registry_.end()) return nullptr;
  return item->second.get();
}

// Adds an item to the catalogue. `Kind` is its class, such as InventoryTrophySKU.
template <class Kind>
Kind& AllItemsDatabase::add(const std::string& id) {
  auto item = std::make_unique<Kind>(id);
  Kind& added = *item;
  registry_[id] = std::move(item);
  return added;
}

// Adds a card that belongs to one of the elements. Its id contains the element's colour.
template <class Kind>
Kind& AllItemsDatabase::addCard(const std::string& id, std::uint32_t tier) {
  Kind& card = add<Kind>(id);
  card.tier = tier;
  card.element_type = elementOf(id);
  return card;
}

// Adds all cards. Units, spells and weapons have separate loops, because `default_cards` contains them in
// this order.
void AllItemsDatabase::addCards() {
  for (const bridge::TieredCards& cards : bridge::tieredCards) {
    addUnits(cards.colour, cards.units, CardSubtierType::NO_SUBTIER, default_cards);
    addUnits(cards.colour, cards.fusedOnce, CardSubtierType::SUBTIER_FUSE1, fuse1_cards);
    addUnits(cards.colour, cards.fusedTwice, CardSubtierType::SUBTIER_FUSE2, fuse2_cards);
  }
  for (const TierlessUnit& unit : tierless_units) addTierlessUnit(unit.id, unit.subtier, unit.event);

  for (const bridge::TieredCards& cards : bridge::tieredCards) {
    const std::string prefix = "d_" + std::string(cards.colour) + "_";
    addSupportCards<InventorySpellCardSKU>(prefix, cards.spells, spell_cards, &CategorizedCardSet::spells);
  }
  for (const bridge::TieredCards& cards : bridge::tieredCards) {
    const std::string prefix = "w_" + std::string(cards.colour) + "_";
    addSupportCards<InventoryWeaponCardSKU>(prefix, cards.weapons, weapon_cards,
                                            &CategorizedCardSet::weapons);
  }

  CategorizedCardSet& tierless_cards = cards_by_tier[0];
  for (const char* id : special_card_ids) {
    add<InventorySpecialCardSKU>(id);
    special_cards.push_back(id);
    tierless_cards.specials.push_back(id);
  }
}

// Adds one unit for each tier, and appends their ids to `family`, such as `fuse1_cards`. `words` are the last
// words of the ids.
void AllItemsDatabase::addUnits(const std::string& colour, const TierWords& words, std::uint32_t subtier,
                                CatalogueList& family) {
  for (std::uint32_t tier = 1; tier <= words.size(); ++tier) {
    const std::string id = "c_" + colour + "_" + words[tier - 1];  // such as "c_red_monk"
    auto& unit = addCard<InventoryUnitCardSKU>(id, tier);
    unit.subtier = subtier;
    unit.fused = subtier != CardSubtierType::NO_SUBTIER;

    family.push_back(id);
    unit_cards.push_back(id);
    cards_by_tier[tier].units.push_back(id);
  }
}

// Adds one spell or weapon for each tier. `words` are the last words of their ids. The ids are also added to
// `list` and to one of the lists of their tier.
template <class Kind>
void AllItemsDatabase::addSupportCards(const std::string& id_prefix, const TierWords& words,
                                       CatalogueList& list, CatalogueList CategorizedCardSet::*list_of_tier) {
  for (std::uint32_t tier = 1; tier <= words.size(); ++tier) {
    const std::string id = id_prefix + words[tier - 1];  // such as "d_red_arrow"
    addCard<Kind>(id, tier);
    default_cards.push_back(id);
    list.push_back(id);
    (cards_by_tier[tier].*list_of_tier).push_back(id);
  }
}

// Adds a unit without a tier, and its shards. Players get the unit once they have collected enough of them.
// `event` is the WeeklyEventType in which the unit can be won, or empty.
void AllItemsDatabase::addTierlessUnit(const std::string& id, std::uint32_t subtier, std::string_view event) {
  auto& unit = addCard<InventoryUnitCardSKU>(id, /*tier=*/0);
  unit.subtier = subtier;
  unit.fused = true;  // like all units that players don't own from the start
  unit.card_shard_id = ExtractShardId(id);

  unit_cards.push_back(id);
  cards_by_tier[0].units.push_back(id);
  if (event == WeeklyEventType::WARLOCK) warlock_cards.push_back(id);
  if (event == WeeklyEventType::GOBLINS) {
    goblin_cards.push_back(id);
    goblin_cards_by_element[unit.element_type].push_back(id);  // each goblin gives cards of its own element
  }

  const bool are_shards_for_sale = subtier == CardSubtierType::SUBTIER_FACTION;
  if (are_shards_for_sale) {
    auto& shards = add<InventoryFactionCardShardSKU>(unit.card_shard_id);
    shards.unit_sku = &unit;
    factioncardshards.push_back(shards.id);
  } else {
    add<InventorySKU>(unit.card_shard_id);
  }
}

// Reads the cards' values from the card database. It also contains cards that players can't own, which aren't
// in this catalogue and are skipped.
void AllItemsDatabase::readCardDatabase() {
  for (const bridge::UnitEntry& entry : cards_database->units) {
    auto* card = find<InventoryUnitCardSKU>(entry.id);
    if (!card) continue;
    card->limit = entry.limit;
    std::ranges::copy(entry.corners, card->default_corners.begin());
  }
  for (const bridge::SupportEntry& entry : cards_database->spells) {
    auto* card = find<InventorySpellCardSKU>(entry.id);
    if (!card) continue;
    card->limit = entry.limit;
    card->spell_power = entry.power;
  }
  for (const bridge::SupportEntry& entry : cards_database->weapons) {
    auto* card = find<InventoryWeaponCardSKU>(entry.id);
    if (!card) continue;
    card->limit = entry.limit;
    card->power = entry.power;
  }
  for (const bridge::SpecialEntry& entry : cards_database->specials) {
    auto* card = find<InventorySpecialCardSKU>(entry.id);
    if (!card) continue;
    card->limit = entry.limit;
  }
}

// Adds the sizes in which the shop sells something, such as "booster_1" to "booster_3". Their purchase
// metrics have consecutive ids.
template <class Kind>
void AllItemsDatabase::addPacks(const std::string& id_prefix, CatalogueList& list, std::uint32_t first_metric,
                                const std::string& symbol_prefix, int count) {
  for (int i = 0; i < count; ++i) {
    const std::string number = std::to_string(i + 1);
    const std::string id = id_prefix + number;
    Kind& pack = add<Kind>(id);
    pack.purchase_metric = first_metric + i;
    pack.icon_symbol = symbol_prefix + number;
    list.push_back(id);
  }
}

// Adds "booster_1" to "booster_3" with the icons "asset_mc_shop_icon_booster1" to "...3", and so on. The
// metric is that of the first pack.
void AllItemsDatabase::addShopItems() {
  const std::string shop = "asset_mc_shop_icon_";
  const std::string clanshop = "asset_mc_clanshop_icon_";
  addPacks<InventoryBoosterSKU>("booster_", boosters, Metric::SHOPPURCHASE_BOOSTER1, shop + "booster");
  addPacks<InventoryCatalystSKU>("catalyst_", catalysts, Metric::SHOPPURCHASE_CATALYST1, shop + "catalyst");
  addPacks<InventoryChestSKU>("chest_", chests, Metric::SHOPPURCHASE_CHEST1, shop + "chest");
  addPacks<InventoryVIPSKU>("vip_", vips, Metric::SHOPPURCHASE_VIP1, shop + "vip", /*count=*/1);
  // The icons of elixirs have another "_" before the number, as in "asset_mc_shop_icon_elixir_1".
  addPacks<InventoryElixirSKU>("elixir_", elixirs, Metric::SHOPPURCHASE_ELIXIR1, shop + "elixir_");
  addPacks<InventoryRessurectionPotionSKU>("respotion_", respotions, Metric::SHOPPURCHASE_RESPOTION1,
                                           clanshop + "respotion");
}

// Adds all buildings, and the warehouse's slots for trophy chests.
void AllItemsDatabase::addBuildings() {
  for (int slot = 1; slot <= StaticConfig::MAX_TROPHY_CHEST_SLOTS; ++slot) {
    const std::string id = TROPHY_CHEST_ID_PREFIX + std::to_string(slot);
    add<InventoryTrophySKU>(id);
    trophies.push_back(id);
  }
  for (const BuildingKind& kind : BuildingKind::all) {
    const std::string id(kind.id);
    auto& building = add<InventoryBuildingSKU>(id);
    building.title = kind.name;
    building.about = kind.tagline;
    building.icon_symbol = kind.symbol;
    building.can_enter_into_it = kind.is(BuildingKind::HAS_SCREEN);
    addToBuildingLists(id, kind);
  }
}

// Adds a building to all lists that its traits belong to.
void AllItemsDatabase::addToBuildingLists(const std::string& id, const BuildingKind& kind) {
  buildings.push_back(id);
  if (kind.isMine()) mines.push_back(id);
  if (kind.is(BuildingKind::NEEDED_FOR_CITADEL)) required_clan_buildings_for_citadel_upgrade.push_back(id);

  if (!kind.is(BuildingKind::FOR_SALE)) return;
  if (kind.is(BuildingKind::CLAN)) {
    allowed_clan_buildings.push_back(id);
  } else {
    allowed_buildings.push_back(id);
  }
}

// Adds items that have no name. Most of them only record what the player has done or bought.
void AllItemsDatabase::addItemsWithoutNames() {
  // Completed or skipped lessons
  for (const TutorialStages::Stage& lesson : TutorialStages::ALL_STAGES) add<InventorySKU>(lesson.id);

  // Achievements whose rewards have been collected
  for (std::uint32_t row = 0; row < AchievementsSet::row_titles.size(); ++row) {
    for (std::uint32_t column = 0; column < AchievementsSet::COLUMNS; ++column) {
      add<InventorySKU>(AchievementsSet::rewardAt(row, column));
    }
  }

  for (const char* id :
       {StaticConfig::STARTER_PACK_SKU_ID, StaticConfig::WAREHOUSE_SLOT_ID, StaticConfig::PORTAL_SEAL2_ID,
        StaticConfig::PORTAL_SEAL3_ID, StaticConfig::REFPROG_PRIZE_ID, StaticConfig::MILITARY_RANK_ID}) {
    add<InventorySKU>(id);
  }
}

// Adds packages of the shop and the heroes of the dungeon, which are listed above.
void AllItemsDatabase::addGenericItems() {
  for (const GenericItem& entry : generic_items) {
    auto& item = add<InventoryGenericSKU>(entry.id);
    item.title = entry.title;
    item.about = entry.about;
    item.icon_symbol = entry.symbol;
    item.purchase_metric = entry.metric;
  }
}

// Adds the ranks that the clan shop sells, such as "mrank_1". They only describe the goods. With each rank
// that players buy, they get one more item MILITARY_RANK_ID.
void AllItemsDatabase::addMilitaryRanks() {
  for (std::uint32_t rank = 1; rank < MilitaryRankType::NUM_RANKS; ++rank) {
    const std::string id = StaticConfig::MILITARY_RANK_ID + std::string("_") + std::to_string(rank);
    auto& item = add<InventoryMilitaryRankSKU>(id);
    item.rank = rank;
    military_ranks.push_back(id);
  }
}

ItemIds AllItemsDatabase::GatherFusedCardIds(std::uint32_t subtier) const {
  ItemIds ids;
  for (const std::string& id : unit_cards) {
    const auto* card = find<InventoryUnitCardSKU>(id);
    if (card->fused && card->subtier == subtier) ids.push_back(id);
  }
  return ids;
}

std::string AllItemsDatabase::ExtractShardId(std::string_view card_id) {
  const std::vector<std::string> words = runtime::split(card_id, "_");  // such as "c", "yellow", "wyvern"
  ASSERT(words.size() > 2, std::string(card_id).c_str());
  return "shrd_" + words[2];
}

}  // namespace lobby
