#include "lobby/data/item_texts.h"

#include <algorithm>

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

static void setFixedTexts(AllItemsDatabase& items, const Language& language) {
  items.forEach([&](InventorySKU& item) {
    const auto* generic = dynamic_cast<const InventoryGenericSKU*>(&item);
    if (!generic) return;
    item.name = language.tr(generic->title);
    item.description = language.tr(generic->about);
  });
  const auto describeCard = [&](const bridge::CardEntry& card) {
    auto* item = items.find(card.id);
    if (!item) return;
    item->name = language.tr(card.name);
    item->description = language.tr(card.description);
  };
  const bridge::CardDatabase& cards = *items.cards_database;
  std::ranges::for_each(cards.spells, describeCard);
  std::ranges::for_each(cards.weapons, describeCard);
  std::ranges::for_each(cards.specials, describeCard);
  for (const bridge::UnitEntry& card : cards.units) {
    describeCard(card);
    if (auto* unit = items.find<InventoryUnitCardSKU>(card.id)) {
      unit->fused_skill_name = language.tr(card.skillName);
      unit->fused_skill_desc = language.tr(card.skillText);
    }
  }
  items.find("booster_1")->name = language.tr("Малый Бустер", "Small Booster");
  items.find("booster_2")->name = language.tr("Средний Бустер", "Medium Booster");
  items.find("booster_3")->name = language.tr("Огромный Бустер", "Giant Booster");
  for (const std::string& id : items.factioncardshards)
    items.find(id)->name = language.tr("ОСКОЛОК\nКАРТЫ", "CARD\nSHARD");
  for (const std::string& id : items.military_ranks) {
    auto* item = items.find<InventoryMilitaryRankSKU>(id);
    item->name = language.tr("звание\n%1", "rank\n%1", {language.tr(MilitaryRankType::names[item->rank])});
  }
}

void describeItems(AllItemsDatabase& items, const Language& language, const ServerVariables& variables) {
  setFixedTexts(items, language);
  const auto amount = [&](const std::string& id) {
    const auto pack = variables.pack_amounts.find(id);
    return pack == variables.pack_amounts.end() ? 0 : pack->second;
  };
  const auto duration = [&language](std::uint32_t minutes) {
    return minutes % 60 == 0
               ? language.trCount(minutes / 60, {"час", "часа", "часов"}, {"hour", "hours", "hours"})
               : language.trCount(minutes, {"минуту", "минуты", "минут"}, {"minute", "minutes", "minutes"});
  };

  for (const std::string& id : items.mines) {
    constexpr unsigned first_level = 0;
    const std::string resource = runtime::capitalized(language.tr(BuildingKind::of(id).effect));
    const std::int32_t yield = variables.buildingValue(id, first_level);
    const std::int32_t minutes = variables.buildingValue(id, first_level, ServerVariables::MINE_MINUTES);
    items.find(id)->description =
        language.tr("%1: %2 за %3. Хранит одну порцию.", "%1: %2 in %3. Holds one load.",
                    {resource, yield, duration(minutes)});
  }
  items.find(BuildingType::CLANHALL)->description =
      language.tr(BuildingKind::of(BuildingType::CLANHALL).tagline,
                  {core::FormatVerbalPrice(language, CurrencyType::CURRENCY_COINS,
                                           variables.CLAN_SEARCH_PRICE, core::GrammaticalCase::accusative)});
  for (const std::string& id : items.boosters) {
    const auto found = variables.boosters.find(id);
    const Booster booster = found == variables.boosters.end() ? Booster() : found->second;
    std::vector<std::string> names;
    for (const std::string& card : booster.cards) {
      if (const InventorySKU* special = items.find(card))
        names.push_back(runtime::capitalized(special->name));
    }
    const std::string count = language.trCount(
        booster.amount, {"случайной карты", "случайных карт", "случайных карт"}, {"card", "cards", "cards"});
    items.find(id)->description =
        language.tr("Набор из %1. Может содержать: %2.", "A set of %1. Can contain: %2.",
                    {count, runtime::join(names, ", ")});
  }
  for (const std::string& id : items.catalysts) {
    items.find(id)->name =
        language.trCount(amount(id), {"штука", "штуки", "штук"}, {"item", "items", "items"});
    items.find(id)->description = language.tr(
        "Упаковка из %1 магических катализаторов. Увеличивает шанс успешного апгрейда параметров карт в "
        "Кузнице и Арсенале на %2%.",
        "A pack of %1 magic catalysts. They raise the chance of card upgrades by %2% in the Forge and "
        "Arsenal.",
        {amount(id), variables.CATALYST_EFFECT});
  }
  for (const std::string& id : items.chests) {
    const std::string coins = core::FormatVerbalPrice(language, CurrencyType::CURRENCY_COINS, amount(id),
                                                      core::GrammaticalCase::nominative);
    items.find(id)->name = core::OnTwoLines(coins);
    items.find(id)->description =
        language.tr("%1 в сундуке, который кто-то закопал и так и не нашел.",
                    "%1 in a chest that somebody buried and never found again.", {coins});
  }
  for (const std::string& id : items.vips) {
    const std::string days = language.trCount(amount(id), {"день", "дня", "дней"}, {"day", "days", "days"});
    items.find(id)->name = days;
    items.find(id)->description =
        language.tr("Продлевает VIP-аккаунт на %1.\n%2", "Extends your VIP account by %1.\n%2",
                    {days, vipDescription(language, variables)});
  }
  for (const std::string& id : items.elixirs) {
    items.find(id)->name =
        language.trCount(amount(id), {"очко исслед.", "очка исслед.", "очков исслед."},
                         {"exploration point", "exploration points", "exploration points"});
    items.find(id)->description =
        language.tr("Флакон живительного эликсира, дарующего %1 исследования.",
                    "A bottle of invigorating elixir granting %1.",
                    {language.trCount(amount(id), {"очко", "очка", "очков"},
                                      {"exploration point", "exploration points", "exploration points"})});
  }
  for (const std::string& id : items.respotions) {
    items.find(id)->name = language.trCount(amount(id), {"очко воскреш.", "очка воскреш.", "очков воскреш."},
                                            {"revival pt.", "revival pts.", "revival pts."});
    items.find(id)->description =
        language.tr("Бутыль с мутной зловонной жидкостью, дающей %1 воскрешения боссов.",
                    "A bottle of murky, foul-smelling liquid granting %1.",
                    {language.trCount(amount(id), {"очко", "очка", "очков"},
                                      {"boss revival point", "boss revival points", "boss revival points"})});
  }

  for (const std::string& id : items.factioncardshards) {
    items.find(id)->description = language.tr(
        "Соберите %1 осколков фракционной карты, чтобы восстановить ее.",
        "Collect %1 shards of a Faction Card to restore it.", {variables.CONQUEST_CARD_SHARDS_REQUIRED});
  }
  const auto& thresholds = variables.league_thresholds;
  items.find(StaticConfig::RATINGPACK_ID)->description = language.tr(
      "Мгновенно поднимает ваш рейтинг до %1 и переводит в наивысшую лигу «%2»!",
      "Instantly raises your rating to %1 and takes you to the %2 League!",
      {thresholds.empty() ? 0 : thresholds.back(), language.tr(LeagueType::names[LeagueType::TOP_LEAGUE])});
  for (const std::string& id : items.military_ranks) {
    auto* item = items.find<InventoryMilitaryRankSKU>(id);
    item->description = language.tr("Звание «%1» позволит увеличить весь доход в монетах на %2%.",
                                    "The rank '%1' increases all income in coins by %2%.",
                                    {runtime::capitalized(language.tr(MilitaryRankType::names[item->rank])),
                                     variables.military_rank_softcurrency_mod[item->rank]});
  }
}

std::string vipDescription(const Language& language, const ServerVariables& variables) {
  return language.tr(
      "1. Доход в монетах +50%;\n2. Награды за дуэли +%1%;\n3. Рейды и исследования +100%;\n4. Создание "
      "клана и управление им.",
      "1. +50% income in coins;\n2. Duel rewards +%1%;\n3. Raids and exploration +100%;\n4. Clan creation "
      "and management.",
      {variables.vip_params.victory_rating_mod});
}

}  // namespace lobby
