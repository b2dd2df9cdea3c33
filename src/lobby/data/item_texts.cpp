/*
 * Writes the names and descriptions that players see into the catalogue's items, in the current
 * language and with the prices and amounts of the server's variables. describeItems creates a
 * short-lived ItemTexts, whose setAll handles one kind of item after another. Later steps
 * overwrite or use what earlier ones have set, so their order matters. The results are finished
 * strings, so they only follow a change of the language or the variables if describeItems is
 * called again.
 */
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

using core::Plural;
using core::Text;

namespace {

// Describes the items of one catalogue, one kind after another.
class ItemTexts {
 public:
  // Keeps references only, so all three objects must outlive this one.
  ItemTexts(AllItemsDatabase& items, const core::Language& language, const ServerVariables& variables)
      : items_(items), language_(language), variables_(variables) {}

  void setAll() {
    setFixedTexts();  // first, since it also resets the texts of buildings and goods
    setCards();       // before the boosters, whose descriptions contain names of cards
    setMines();
    setClanHall();
    setBoosters();
    setCatalysts();
    setCoinChests();
    setVipAccounts();
    setElixirs();
    setRevivalPotions();
    setCardShards();
    setRatingPackage();
    setMilitaryRanks();
  }

 private:
  // Sets the texts that contain no price or amount. Those of most goods in the shop do, and are set later.
  void setFixedTexts() {
    items_.forEach([this](InventorySKU& item) {
      // Other kinds, such as cards, have no `title` and `about`. Their texts come from the steps
      // that follow.
      const auto* generic = dynamic_cast<const InventoryGenericSKU*>(&item);
      if (!generic) return;
      item.name = language_.tr(generic->title);
      item.description = language_.tr(generic->about);
    });
  }

  void setCards() {
    const bridge::CardDatabase& cards = *items_.cards_database;
    for (const bridge::SupportEntry& spell : cards.spells) setCard(spell);
    for (const bridge::SupportEntry& weapon : cards.weapons) setCard(weapon);
    for (const bridge::SpecialEntry& special : cards.specials) setCard(special);
    for (const bridge::UnitEntry& unit : cards.units) {
      setCard(unit);
      // The texts of the skill belong to the unit's own class, so the item is looked up again with
      // its type. Units that aren't in the catalogue are skipped here, as in setCard.
      auto* item = items_.find<InventoryUnitCardSKU>(unit.id);
      if (!item) continue;
      item->fused_skill_name = language_.tr(unit.skillName);
      item->fused_skill_desc = language_.tr(unit.skillText);
    }
  }

  void setCard(const bridge::CardEntry& card) {
    InventorySKU* item = items_.find(card.id);
    if (!item) return;  // players can't own this card
    item->name = language_.tr(card.name);
    item->description = language_.tr(card.description);
  }

  void setMines() {
    // In each Text, the Russian version comes first and the English one second. Both must use the
    // same placeholders, since they are filled from one list of values.
    constexpr Text first_load{"%1: %2 за %3. Хранит одну порцию.", "%1: %2 in %3. Holds one load."};
    for (const std::string& id : items_.mines) {
      constexpr unsigned first_level = 0;
      const Text& resource_name = BuildingKind::of(id).mine.resource_name;  // such as "coins"
      const std::string resource = runtime::capitalized(language_.tr(resource_name));
      // The description always shows the yield and time of level 0, even if the player's own mine
      // has a higher level.
      const std::int32_t yield = variables_.buildingValue(id, first_level);
      const std::int32_t minutes = variables_.buildingValue(id, first_level, ServerVariables::MINE_MINUTES);
      // If the resource is "coins", the yield 100 and the time 120 minutes, the English text is
      // "Coins: 100 in 2 hours. Holds one load." The ids must exist in the catalogue, because the
      // result of find is used unchecked.
      items_.find(id)->description = language_.tr(first_load, {resource, yield, durationInWords(minutes)});
    }
  }

  // Such as "2 hours" or "90 minutes"
  std::string durationInWords(std::uint32_t minutes) const {
    // Russian needs three forms, as for 1, 2 and 5. The minutes are in the accusative ("минуту"),
    // because the duration follows "за" in the description of mines.
    constexpr Plural hours_ru{"час", "часа", "часов"}, hours_en{"hour", "hours", "hours"};
    constexpr Plural minutes_ru{"минуту", "минуты", "минут"}, minutes_en{"minute", "minutes", "minutes"};
    // Only whole hours are given in hours: 120 becomes "2 hours", but 90 stays "90 minutes", so
    // nothing is rounded.
    const bool is_whole_hours = minutes % 60 == 0;
    if (is_whole_hours) return language_.trCount(minutes / 60, hours_ru, hours_en);
    return language_.trCount(minutes, minutes_ru, minutes_en);
  }

  // "Find a clan for 100 coins, or create one with a VIP account"
  void setClanHall() {
    const std::string search_price =
        core::FormatVerbalPrice(language_, CurrencyType::CURRENCY_COINS, variables_.CLAN_SEARCH_PRICE,
                                core::GrammaticalCase::accusative);
    const BuildingKind& clan_hall = BuildingKind::of(BuildingType::CLANHALL);
    // Replaces the description that setFixedTexts has set, which is why this step must come later.
    items_.find(BuildingType::CLANHALL)->description = language_.tr(clan_hall.tagline, {search_price});
  }

  void setBoosters() {
    items_.find("booster_1")->name = language_.tr("Малый Бустер", "Small Booster");
    items_.find("booster_2")->name = language_.tr("Средний Бустер", "Medium Booster");
    items_.find("booster_3")->name = language_.tr("Огромный Бустер", "Giant Booster");

    constexpr Text contents{"Набор из %1. Может содержать: %2.", "A set of %1. Can contain: %2."};
    // These are genitive forms, since they follow "Набор из". In this case, the forms for 2 and
    // for 5 are the same.
    constexpr Plural cards_ru{"случайной карты", "случайных карт", "случайных карт"},
        cards_en{"card", "cards", "cards"};
    for (const std::string& id : items_.boosters) {
      const auto found = variables_.boosters.find(id);
      // A booster that the server's variables don't contain is described with the values of a
      // default Booster, so it is neither skipped nor an error.
      const Booster booster = found == variables_.boosters.end() ? Booster() : found->second;
      std::vector<std::string> special_cards;
      for (const std::string& card_id : booster.cards) {
        const InventorySKU* card = items_.find(card_id);
        // The card's name is already translated, because setCards ran before. Ids that the
        // catalogue doesn't know are left out of the list.
        if (card) special_cards.push_back(runtime::capitalized(card->name));
      }
      const std::string cards = language_.trCount(booster.amount, cards_ru, cards_en);
      // With 3 cards and two possible special cards named "fire" and "ice", the English text is "A
      // set of 3 cards. Can contain: Fire, Ice."
      items_.find(id)->description = language_.tr(contents, {cards, runtime::join(special_cards, ", ")});
    }
  }

  void setCatalysts() {
    constexpr Plural pieces_ru{"штука", "штуки", "штук"}, pieces_en{"item", "items", "items"};
    // In `%2%`, the placeholder is `%2`, and the last character is the percent sign that players
    // see. With an effect of 15, the text says "by 15%".
    constexpr Text use{
        "Упаковка из %1 магических катализаторов. Увеличивает шанс успешного апгрейда параметров карт в "
        "Кузнице и Арсенале на %2%.",
        "A pack of %1 magic catalysts. They raise the chance of card upgrades by %2% in the Forge and "
        "Arsenal."};
    for (const std::string& id : items_.catalysts) {
      const std::uint32_t amount = amountIn(id);
      InventorySKU& item = *items_.find(id);
      item.name = language_.trCount(amount, pieces_ru, pieces_en);
      item.description = language_.tr(use, {amount, variables_.CATALYST_EFFECT});
    }
  }

  void setCoinChests() {
    constexpr Text origin{"%1 в сундуке, который кто-то закопал и так и не нашел.",
                          "%1 in a chest that somebody buried and never found again."};
    for (const std::string& id : items_.chests) {
      // The nominative fits both uses: the price stands alone as the name, and it begins the
      // Russian description.
      const std::string coins =
          core::FormatVerbalPrice(language_, CurrencyType::CURRENCY_COINS, amountIn(id),
                                  core::GrammaticalCase::nominative);  // such as "5 000 coins"
      InventorySKU& item = *items_.find(id);
      item.name = coins;
      item.description = language_.tr(origin, {coins});
    }
  }

  void setVipAccounts() {
    constexpr Plural days_ru{"день", "дня", "дней"}, days_en{"day", "days", "days"};
    constexpr Text extension{"Продлевает VIP-аккаунт на %1.\n%2", "Extends your VIP account by %1.\n%2"};
    for (const std::string& id : items_.vips) {
      const std::string days = language_.trCount(amountIn(id), days_ru, days_en);
      InventorySKU& item = *items_.find(id);
      item.name = days;
      // The list of benefits is the same for all packages. Only the number of days differs.
      item.description = language_.tr(extension, {days, vipDescription(language_, variables_)});
    }
  }

  void setElixirs() {
    constexpr Plural short_ru{"очко исслед.", "очка исслед.", "очков исслед."},
        points_en{"exploration point", "exploration points", "exploration points"};
    constexpr Text effect{"Флакон живительного эликсира, дарующего %1 исследования.",
                          "A bottle of invigorating elixir granting %1."};
    // `ru` isn't given, so it keeps its default, the plain word for points. The Russian effect
    // itself says what they are for. With 5 points, the name is "5 очков исслед.", and the
    // description contains "5 очков исследования".
    setBottles(items_.elixirs, {.short_ru = short_ru, .short_en = points_en, .en = points_en}, effect);
  }

  void setRevivalPotions() {
    constexpr Plural short_ru{"очко воскреш.", "очка воскреш.", "очков воскреш."},
        short_en{"revival pt.", "revival pts.", "revival pts."},
        points_en{"boss revival point", "boss revival points", "boss revival points"};
    constexpr Text effect{"Бутыль с мутной зловонной жидкостью, дающей %1 воскрешения боссов.",
                          "A bottle of murky, foul-smelling liquid granting %1."};
    setBottles(items_.respotions, {.short_ru = short_ru, .short_en = short_en, .en = points_en}, effect);
  }

  // What bottles contain. Names use the short forms. In Russian texts, the kind of the points follows later.
  struct Points {
    Plural short_ru, short_en;
    // The default fits every kind of bottle, as long as the Russian `effect` names the kind of the
    // points right after %1.
    Plural ru = {"очко", "очка", "очков"}, en;
  };
  // `effect` contains %1 for the number of points.
  void setBottles(const ItemIds& ids, const Points& points, const Text& effect) {
    for (const std::string& id : ids) {
      const std::uint32_t amount = amountIn(id);
      InventorySKU& item = *items_.find(id);
      item.name = language_.trCount(amount, points.short_ru, points.short_en);
      item.description = language_.tr(effect, {language_.trCount(amount, points.ru, points.en)});
    }
  }

  void setCardShards() {
    constexpr Text use{"Соберите %1 осколков фракционной карты, чтобы восстановить ее.",
                       "Collect %1 shards of a Faction Card to restore it."};
    for (const std::string& id : items_.factioncardshards) {
      InventorySKU& item = *items_.find(id);
      item.name = language_.tr("Осколок карты", "Card Shard");
      // The same variable decides in ItemOwner::appendConquestCardShards when the card is
      // complete, so the text and the rule agree.
      item.description = language_.tr(use, {variables_.CONQUEST_CARD_SHARDS_REQUIRED});
    }
  }

  // Describes the package that takes the player to the highest league.
  void setRatingPackage() {
    constexpr Text effect{"Мгновенно поднимает ваш рейтинг до %1 и переводит в наивысшую лигу «%2»!",
                          "Instantly raises your rating to %1 and takes you to the %2 League!"};
    const std::vector<std::uint32_t>& thresholds = variables_.league_thresholds;
    // Takes the last threshold as the highest, so the list must be in ascending order. Without any
    // thresholds, the text shows a rating of 0, since calling back() on an empty vector is
    // undefined.
    const std::uint32_t highest_threshold = thresholds.empty() ? 0 : thresholds.back();
    const std::string rating = core::FormatPrice(highest_threshold);  // such as "2 500"
    const std::string_view league = language_.tr(LeagueType::names[LeagueType::TOP_LEAGUE]);
    // Only the description is set here; the name stays as it is.
    InventorySKU& package = *items_.find(platform::StaticConfig::RATINGPACK_ID);
    package.description = language_.tr(effect, {rating, league});
  }

  void setMilitaryRanks() {
    constexpr Text effect{"Звание «%1» позволит увеличить весь доход в монетах на %2%.",
                          "The rank '%1' increases all income in coins by %2%."};
    for (const std::string& id : items_.military_ranks) {
      auto& item = *items_.find<InventoryMilitaryRankSKU>(id);
      // The item's rank is the index for both its name and its bonus. The two lists must therefore
      // have the same order and an entry for each rank in the catalogue.
      const std::string_view rank_name = language_.tr(MilitaryRankType::names[item.rank]);
      const std::string rank = runtime::capitalized(rank_name);
      const std::uint32_t bonus = variables_.military_rank_softcurrency_mod[item.rank];  // percent
      item.name = language_.tr("Звание: %1", "Rank: %1", {rank});
      item.description = language_.tr(effect, {rank, bonus});
    }
  }

  // Returns what an item of the shop contains, such as the number of catalysts or of VIP days.
  std::uint32_t amountIn(const std::string& id) const {
    // Uses find, since operator[] can't be called on a const map. An item without an amount is
    // described with 0, such as "0 items", instead of causing an error.
    const auto found = variables_.pack_amounts.find(id);
    if (found == variables_.pack_amounts.end()) return 0;
    return found->second;
  }

  AllItemsDatabase& items_;
  const core::Language& language_;
  const ServerVariables& variables_;
};

}  // namespace

void describeItems(AllItemsDatabase& items, const core::Language& language,
                   const ServerVariables& variables) {
  // The temporary object is gone after this statement; only the changed items remain.
  ItemTexts(items, language, variables).setAll();
}

std::string vipDescription(const core::Language& language, const ServerVariables& variables) {
  // All values are percentages.
  const std::int32_t more_coins = ServerVariables::VIP_INCOME_BONUS;
  // The bonus for duels comes from the server and can differ between login records, while the one
  // for coins is a constant of the program.
  const std::int32_t more_for_duels = variables.vip_params.victory_rating_mod;
  // Twice as many attempts are 100% more: 10 would become 20.
  constexpr std::int32_t more_attempts = 100;  // the server's variables are only valid if VIP doubles them
  return language.tr(
      "1. Доход в монетах +%1%;\n2. Награды за дуэли +%2%;\n3. Рейды и исследования +%3%;\n4. Создание "
      "клана и управление им.",
      "1. +%1% income in coins;\n2. Duel rewards +%2%;\n3. Raids and exploration +%3%;\n4. Clan creation "
      "and management.",
      {more_coins, more_for_duels, more_attempts});
}

}  // namespace lobby
