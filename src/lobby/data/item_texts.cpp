#include "lobby/data/item_texts.h"

#include "core/formats.h"
#include "core/language.h"
#include "lobby/rules/all_items_database.h"
#include "lobby/rules/building_kinds.h"
#include "lobby/rules/enums.h"
#include "lobby/rules/server_variables.h"
#include "platform/static_config.h"
#include "runtime/text.h"

namespace lobby {

using core::Language;
namespace StaticConfig = platform::StaticConfig;

// Sets the texts that contain no price or amount. Those of most goods in the shop do, and are set later.
static void describeGenericItems(AllItemsDatabase& items, const Language& language) {
  items.forEach([&](InventorySKU& item) {
    const auto* generic = dynamic_cast<const InventoryGenericSKU*>(&item);
    if (!generic) return;
    item.name = language.tr(generic->title);
    item.description = language.tr(generic->about);
  });
}

static void describeCards(AllItemsDatabase& items, const Language& language) {
  const auto describe_card = [&](const bridge::CardEntry& card) {
    InventorySKU* item = items.find(card.id);
    if (!item) return;  // players can't own this card
    item->name = language.tr(card.name);
    item->description = language.tr(card.description);
  };
  const bridge::CardDatabase& cards = *items.cards_database;
  for (const bridge::SupportEntry& spell : cards.spells) describe_card(spell);
  for (const bridge::SupportEntry& weapon : cards.weapons) describe_card(weapon);
  for (const bridge::SpecialEntry& special : cards.specials) describe_card(special);
  for (const bridge::UnitEntry& unit : cards.units) {
    describe_card(unit);
    auto* item = items.find<InventoryUnitCardSKU>(unit.id);
    if (!item) continue;
    item->fused_skill_name = language.tr(unit.skillName);
    item->fused_skill_desc = language.tr(unit.skillText);
  }
}

// Returns what an item of the shop contains, such as the number of catalysts or of VIP days.
static std::uint32_t amountIn(const std::string& id, const ServerVariables& variables) {
  const auto found = variables.pack_amounts.find(id);
  if (found == variables.pack_amounts.end()) return 0;
  return found->second;
}

// Such as "2 hours" or "90 minutes"
static std::string durationInWords(std::uint32_t minutes, const Language& language) {
  const bool is_whole_hours = minutes % 60 == 0;
  if (is_whole_hours) {
    return language.trCount(minutes / 60, {"час", "часа", "часов"}, {"hour", "hours", "hours"});
  }
  return language.trCount(minutes, {"минуту", "минуты", "минут"}, {"minute", "minutes", "minutes"});
}

// Sets the descriptions of buildings that contain numbers: those of the mines and of the clan hall.
static void describeBuildings(AllItemsDatabase& items, const Language& language,
                              const ServerVariables& variables) {
  for (const std::string& id : items.mines) {
    constexpr unsigned first_level = 0;
    const core::Text& resource_name = BuildingKind::of(id).effect;  // for mines, this is only a word: "coins"
    const std::string resource = runtime::capitalized(language.tr(resource_name));
    const std::int32_t yield = variables.buildingValue(id, first_level);
    const std::int32_t minutes = variables.buildingValue(id, first_level, ServerVariables::MINE_MINUTES);
    const std::string duration = durationInWords(minutes, language);
    items.find(id)->description = language.tr("%1: %2 за %3. Хранит одну порцию.",
                                              "%1: %2 in %3. Holds one load.", {resource, yield, duration});
  }

  const std::string search_price = core::FormatVerbalPrice(
      language, CurrencyType::CURRENCY_COINS, variables.CLAN_SEARCH_PRICE, core::GrammaticalCase::accusative);
  const BuildingKind& clan_hall = BuildingKind::of(BuildingType::CLANHALL);
  // "Create a clan, or find one for 100 coins"
  items.find(BuildingType::CLANHALL)->description = language.tr(clan_hall.tagline, {search_price});
}

static void describeBoosters(AllItemsDatabase& items, const Language& language,
                             const ServerVariables& variables) {
  items.find("booster_1")->name = language.tr("Малый Бустер", "Small Booster");
  items.find("booster_2")->name = language.tr("Средний Бустер", "Medium Booster");
  items.find("booster_3")->name = language.tr("Огромный Бустер", "Giant Booster");
  for (const std::string& id : items.boosters) {
    const auto found = variables.boosters.find(id);
    const Booster booster = found == variables.boosters.end() ? Booster() : found->second;
    std::vector<std::string> special_cards;
    for (const std::string& card_id : booster.cards) {
      const InventorySKU* card = items.find(card_id);
      if (card) special_cards.push_back(runtime::capitalized(card->name));
    }
    const std::string count = language.trCount(
        booster.amount, {"случайной карты", "случайных карт", "случайных карт"}, {"card", "cards", "cards"});
    items.find(id)->description =
        language.tr("Набор из %1. Может содержать: %2.", "A set of %1. Can contain: %2.",
                    {count, runtime::join(special_cards, ", ")});
  }
}

static void describeCatalysts(AllItemsDatabase& items, const Language& language,
                              const ServerVariables& variables) {
  for (const std::string& id : items.catalysts) {
    const std::uint32_t amount = amountIn(id, variables);
    InventorySKU& item = *items.find(id);
    item.name = language.trCount(amount, {"штука", "штуки", "штук"}, {"item", "items", "items"});
    item.description = language.tr(
        "Упаковка из %1 магических катализаторов. Увеличивает шанс успешного апгрейда параметров карт в "
        "Кузнице и Арсенале на %2%.",
        "A pack of %1 magic catalysts. They raise the chance of card upgrades by %2% in the Forge and "
        "Arsenal.",
        {amount, variables.CATALYST_EFFECT});
  }
}

static void describeCoinChests(AllItemsDatabase& items, const Language& language,
                               const ServerVariables& variables) {
  for (const std::string& id : items.chests) {
    const std::string coins =
        core::FormatVerbalPrice(language, CurrencyType::CURRENCY_COINS, amountIn(id, variables),
                                core::GrammaticalCase::nominative);  // such as "5 000 coins"
    InventorySKU& item = *items.find(id);
    item.name = core::OnTwoLines(coins);
    item.description = language.tr("%1 в сундуке, который кто-то закопал и так и не нашел.",
                                   "%1 in a chest that somebody buried and never found again.", {coins});
  }
}

static void describeVipAccounts(AllItemsDatabase& items, const Language& language,
                                const ServerVariables& variables) {
  for (const std::string& id : items.vips) {
    const std::string days =
        language.trCount(amountIn(id, variables), {"день", "дня", "дней"}, {"day", "days", "days"});
    InventorySKU& item = *items.find(id);
    item.name = days;
    item.description = language.tr("Продлевает VIP-аккаунт на %1.\n%2", "Extends your VIP account by %1.\n%2",
                                   {days, vipDescription(language, variables)});
  }
}

// Describes elixirs, which contain exploration points, and potions, which contain revival points.
static void describeElixirsAndPotions(AllItemsDatabase& items, const Language& language,
                                      const ServerVariables& variables) {
  constexpr core::Plural points_in_russian{"очко", "очка", "очков"};
  for (const std::string& id : items.elixirs) {
    constexpr core::Plural exploration_points{"exploration point", "exploration points",
                                              "exploration points"};
    const std::uint32_t amount = amountIn(id, variables);
    const std::string points = language.trCount(amount, points_in_russian, exploration_points);
    InventorySKU& item = *items.find(id);
    item.name =
        language.trCount(amount, {"очко исслед.", "очка исслед.", "очков исслед."}, exploration_points);
    item.description = language.tr("Флакон живительного эликсира, дарующего %1 исследования.",
                                   "A bottle of invigorating elixir granting %1.", {points});
  }
  for (const std::string& id : items.respotions) {
    const std::uint32_t amount = amountIn(id, variables);
    const std::string points = language.trCount(
        amount, points_in_russian, {"boss revival point", "boss revival points", "boss revival points"});
    InventorySKU& item = *items.find(id);
    item.name = language.trCount(amount, {"очко воскреш.", "очка воскреш.", "очков воскреш."},
                                 {"revival pt.", "revival pts.", "revival pts."});
    item.description = language.tr("Бутыль с мутной зловонной жидкостью, дающей %1 воскрешения боссов.",
                                   "A bottle of murky, foul-smelling liquid granting %1.", {points});
  }
}

static void describeCardShards(AllItemsDatabase& items, const Language& language,
                               const ServerVariables& variables) {
  for (const std::string& id : items.factioncardshards) {
    InventorySKU& item = *items.find(id);
    item.name = language.tr("ОСКОЛОК\nКАРТЫ", "CARD\nSHARD");
    item.description = language.tr("Соберите %1 осколков фракционной карты, чтобы восстановить ее.",
                                   "Collect %1 shards of a Faction Card to restore it.",
                                   {variables.CONQUEST_CARD_SHARDS_REQUIRED});
  }
}

// Describes the package that takes the player to the highest league.
static void describeRatingPackage(AllItemsDatabase& items, const Language& language,
                                  const ServerVariables& variables) {
  const std::vector<std::uint32_t>& thresholds = variables.league_thresholds;
  const std::uint32_t rating = thresholds.empty() ? 0 : thresholds.back();
  const std::string_view league = language.tr(LeagueType::names[LeagueType::TOP_LEAGUE]);
  items.find(StaticConfig::RATINGPACK_ID)->description =
      language.tr("Мгновенно поднимает ваш рейтинг до %1 и переводит в наивысшую лигу «%2»!",
                  "Instantly raises your rating to %1 and takes you to the %2 League!", {rating, league});
}

static void describeMilitaryRanks(AllItemsDatabase& items, const Language& language,
                                  const ServerVariables& variables) {
  for (const std::string& id : items.military_ranks) {
    auto& item = *items.find<InventoryMilitaryRankSKU>(id);
    const std::string_view rank = language.tr(MilitaryRankType::names[item.rank]);
    const std::uint32_t bonus = variables.military_rank_softcurrency_mod[item.rank];  // percent
    item.name = language.tr("звание\n%1", "rank\n%1", {rank});
    item.description = language.tr("Звание «%1» позволит увеличить весь доход в монетах на %2%.",
                                   "The rank '%1' increases all income in coins by %2%.",
                                   {runtime::capitalized(rank), bonus});
  }
}

void describeItems(AllItemsDatabase& items, const Language& language, const ServerVariables& variables) {
  describeGenericItems(items, language);  // first, since it also resets the texts of buildings and goods
  describeCards(items, language);         // before the boosters, whose descriptions contain names of cards
  describeBuildings(items, language, variables);
  describeBoosters(items, language, variables);
  describeCatalysts(items, language, variables);
  describeCoinChests(items, language, variables);
  describeVipAccounts(items, language, variables);
  describeElixirsAndPotions(items, language, variables);
  describeCardShards(items, language, variables);
  describeRatingPackage(items, language, variables);
  describeMilitaryRanks(items, language, variables);
}

std::string vipDescription(const Language& language, const ServerVariables& variables) {
  const std::int32_t duel_bonus = variables.vip_params.victory_rating_mod;  // percent
  return language.tr(
      "1. Доход в монетах +50%;\n2. Награды за дуэли +%1%;\n3. Рейды и исследования +100%;\n4. Создание "
      "клана и управление им.",
      "1. +50% income in coins;\n2. Duel rewards +%1%;\n3. Raids and exploration +100%;\n4. Clan creation "
      "and management.",
      {duel_bonus});
}

}  // namespace lobby
