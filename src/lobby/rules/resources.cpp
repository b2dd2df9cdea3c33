/*
 * Describes each resource in one constant table and answers lookups by scanning it from the top.
 * Other code can walk through the same rows by means of a span, and what the lookups return points
 * into this static table, so it stays valid for the whole run. A second table only supplies
 * pictures for further rewards. The search for a picture therefore goes through both tables, while
 * the search for a resource knows just the first. Nothing is modified at run time, so the calls
 * need no order.
 */
#include "lobby/rules/resources.h"

#include "lobby/rules/enums.h"
#include "runtime/log.h"

namespace lobby {

// Fields that a row leaves out take their defaults from Resource: for catalysts, free_key becomes
// "catalysts" too and bought_key stays null. A row without a caption, such as that of the miners,
// makes isInInventory() return false. The fields must be in the order of their declaration, or the
// table doesn't compile. English repeats its plural to fill the same three forms as Russian.
static constexpr Resource rows[] = {
    {.name = ResourceType::COINS,
     .icon = "icon_coin",
     .total_key = "softcurrency",
     .free_key = "free_soft_currency",
     .bought_key = "paid_soft_currency",
     .earned = {{"softcurrency_earned", &PlayerStats::softcurrency_earned}},
     .ru = {"монеты", "монет", "монет"},
     .en = {"coin", "coins", "coins"}},
    {.name = ResourceType::EMERALDS,
     .icon = "icon_emerald",
     .total_key = "hardcurrency",
     .free_key = "free_hard_currency",
     .bought_key = "paid_hard_currency",
     .earned = {{"hardcurrency_earned", &PlayerStats::hardcurrency_earned}},
     .ru = {"изумруда", "изумрудов", "изумрудов"},
     .en = {"emerald", "emeralds", "emeralds"}},
    {.name = ResourceType::CATALYSTS,
     .icon = "icon_catalyst",
     .total_key = "catalysts",
     .earned = {{"catalysts_earned", &PlayerStats::catalysts_earned}},
     .ru = {"катализатора", "катализаторов", "катализаторов"},
     .en = {"catalyst", "catalysts", "catalysts"},
     .caption = {"КАТАЛИЗАТОРЫ", "CATALYSTS"},
     .help = {"Катализаторы используются для увеличения шанса апгрейда карт в Кузнице и Арсенале.",
              "Catalysts are used to increase the chance of card upgrades in the Forge and Arsenal."}},
    {.name = ResourceType::CHESTKEYS,
     .icon = "icon_key",
     .total_key = "chestkeys",
     .earned = {{"chestkeys_earned", &PlayerStats::chestkeys_earned}},
     .ru = {"ключа", "ключей", "ключей"},
     .en = {"key", "keys", "keys"},
     .caption = {"КЛЮЧИ", "TROPHY KEYS"},
     .help = {"Ключи используются для открытия ларцов на складе трофеев.",
              "Trophy keys are used to unlock trophy chests in your Trophy Room."},
     .in_analytics = false},
    {.name = ResourceType::SCROLLS,
     .icon = "icon_scroll",
     .total_key = "scrolls",
     .earned = {{"scrolls_earned", &PlayerStats::scrolls_earned}},
     .ru = {"свитка", "свитков", "свитков"},
     .en = {"scroll", "scrolls", "scrolls"},
     .caption = {"ДРЕВНИЕ СВИТКИ", "ANCIENT SCROLLS"},
     .help =
         {"Свитки используются для апгрейда карт заклятий и оружия, а также для обмена на товары из "
          "Библиотеки.",
          "Ancient scrolls are used to upgrade weapon and spell cards. You can also trade them for goods in "
          "the Library."},
     .notifies_client = false},
    {.name = ResourceType::HONOR,
     .icon = "icon_honor",
     .total_key = "honor",
     .earned = {{"honor_earned", &PlayerStats::honor_earned}},
     .ru = {"очка чести", "очков чести", "очков чести"},
     .en = {"honor point", "honor points", "honor points"},
     .caption = {"ОЧКИ ЧЕСТИ", "HONOR"},
     .help = {"Очки чести можно заработать в своем клане, участвуя в войнах, делая пожертвования и побеждая "
              "воскрешенных боссов.",
              "You earn honor points by donating to the clan treasury, fighting in clan wars and beating "
              "revived bosses."}},
    {.name = ResourceType::TOMES,
     .icon = "icon_tome",
     .total_key = "tomes",
     .earned = {{"tomes_acquired", &PlayerStats::tomes_acquired}},
     .ru = {"книги", "книг", "книг"},
     .en = {"tome", "tomes", "tomes"},
     .caption = {"КНИГИ ЗНАНИЙ", "KNOWLEDGE TOMES"},
     .help = {"Книги используются для разблокировки спецумений карт бойцов.",
              "Knowledge tomes are used to unlock special skills of unit cards."},
     .notifies_client = false},
    {.name = ResourceType::RUNES,
     .icon = "icon_rune",
     .total_key = "runes",
     .earned = {{"runes_earned", &PlayerStats::runes_earned}},
     .ru = {"руны", "рун", "рун"},
     .en = {"rune", "runes", "runes"},
     .caption = {"МАГИЧЕСКИЕ РУНЫ", "MAGIC RUNES"},
     .help = {"Руны позволяют увеличить индивидуальный лимит карты в редакторе колоды.",
              "Magic runes are used to raise the limit of a card in the Deck Editor."},
     .notifies_client = false},
    {.name = ResourceType::MINERS,
     .icon = "icon_miner",
     .total_key = "miners",
     .earned = {{"miners_acquired", &PlayerStats::miners_acquired}},
     .ru = {"шахтера", "шахтеров", "шахтеров"},
     .en = {"miner", "miners", "miners"}},
};
// Refers to the rows without copying them, so loops over it see them in the order of the table.
const std::span<const Resource> resources = rows;

// What players can win besides the resources. The amounts are stored elsewhere.
struct OtherReward {
  std::string_view type;  // a ResourceType
  const char* icon;
};
// Searched after `rows`, and only for pictures. These types have no balance keys or texts here.
static constexpr OtherReward other_rewards[] = {{ResourceType::SPECIALCARDS, "icon_specialcard"},
                                                {ResourceType::HEARTS, "icon_heart"},
                                                {ResourceType::EXPLORATIONPOINTS, "icon_expts"},
                                                {ResourceType::LOTTERYTICKETS, "icon_lottery"},
                                                {ResourceType::RAIDS, "icon_raid"}};

// The match is exact and the first one wins, so a new row must not use a name that is another
// row's key. "hardcurrency" finds the emeralds by their total; "paid_hard_currency" finds nothing,
// as the keys for the bought part aren't compared.
const Resource* findResource(std::string_view name_or_key) {
  for (const Resource& resource : rows) {
    if (resource.name == name_or_key || resource.total_key == name_or_key) return &resource;
  }
  return nullptr;
}

const Resource& resourceOf(std::string_view name_or_key) {
  const Resource* resource = findResource(name_or_key);
  // A string_view needn't end with a null character, so the message needs a real string. The check
  // must come before the dereference below.
  ASSERT(resource, std::string(name_or_key).c_str());
  return *resource;
}

// Compares only names, unlike findResource: the key "hardcurrency" gives null here.
const char* resourceIcon(std::string_view type) {
  for (const Resource& resource : rows) {
    if (resource.name == type) return resource.icon;
  }
  for (const OtherReward& reward : other_rewards) {
    if (reward.type == type) return reward.icon;
  }
  // Callers have to check for this before they use the result as text.
  return nullptr;
}

}  // namespace lobby
