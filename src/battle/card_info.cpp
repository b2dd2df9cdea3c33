#include "battle/card_info.h"

#include <map>

#include "battle/game.h"
#include "runtime/text.h"

namespace battle {

namespace {

constexpr const char* nameOfKind[CardInfo::NUM_KINDS] = {CardInfo::TYPE_FIGHTER, CardInfo::TYPE_DEBUFF,
                                                         CardInfo::TYPE_SPECIAL, CardInfo::TYPE_WEAPON};
const std::map<std::string, const char*, std::less<>> elementOfColour{
    {"red", Element::FIRE}, {"blue", Element::WATER}, {"green", Element::EARTH}, {"yellow", Element::AIR}};

// Card ids begin with one of these prefixes, such as "c" in "c_red_pirate".
CardInfo::Kind kindOfPrefix(const std::string& prefix) {
  if (prefix == "c") return CardInfo::ID_FIGHTER;
  if (prefix == "d") return CardInfo::ID_DEBUFF;
  if (prefix == "sp") return CardInfo::ID_SPECIAL;
  return CardInfo::ID_WEAPON;  // "w", and the placeholder "empty"
}

// Reads what all kinds of cards have in common. A card's id contains its kind and, except for specials, the
// colour of its element: "c_red_pirate" is a fighter of the element fire. `textIndex` chooses the language.
CardInfo readCard(const bridge::CardEntry& entry, std::size_t textIndex) {
  CardInfo card;
  card.name = entry.id;  // not to be confused with `card.id`, which is the card's kind
  card.limit = entry.limit;
  card.title = entry.name[textIndex];
  card.description = entry.description[textIndex];

  const std::vector<std::string> partsOfID = runtime::split(entry.id, "_");
  const CardInfo::Kind kind = kindOfPrefix(partsOfID[0]);
  card.id = kind;
  card.type = nameOfKind[kind];

  const bool hasColour = partsOfID.size() > 1;  // the placeholder "empty" has none
  if (kind != CardInfo::ID_SPECIAL && hasColour) {
    const auto element = elementOfColour.find(partsOfID[1]);
    if (element != elementOfColour.end()) card.element = element->second;
  }
  return card;
}

}  // namespace

std::string CardInfo::word() const {
  const std::vector<std::string> partsOfID = runtime::split(name, "_");
  if (partsOfID.size() < 3) return "";
  return partsOfID[2];
}

const CardInfo* Cards::find(const std::string& id) const {
  const auto entry = CARDS_LIST.find(id);
  return entry == CARDS_LIST.end() ? nullptr : entry->second;
}

// Converts the database's entries to `CardInfo`, with their texts in the battle's language.
void Cards::FillCardsList(const bridge::CardDatabase& database, unsigned language) {
  CARDS_LIST.clear();
  CARDS_UNITS.clear();
  CARDS_DEBUFFS.clear();
  CARDS_SPECIALS.clear();
  CARDS_WEAPONS.clear();
  records_.clear();
  // Adding a record mustn't move the others, because the lists contain pointers to them.
  const std::size_t numCards =
      database.units.size() + database.spells.size() + database.specials.size() + database.weapons.size();
  records_.reserve(numCards);

  const auto add = [&](const CardInfo& card, std::vector<const CardInfo*>& cardsOfKind) {
    const CardInfo& record = records_.emplace_back(card);
    cardsOfKind.push_back(&record);
    CARDS_LIST[record.name] = &record;
  };
  const bool isEnglish = language == Game::LANG_ENG;
  const std::size_t textIndex = isEnglish ? 1 : 0;  // each entry has its texts in Russian and English
  for (const bridge::UnitEntry& entry : database.units) {
    CardInfo unit = readCard(entry, textIndex);
    unit.params = entry.corners;
    unit.skillName = entry.skillName[textIndex];
    unit.skillText = entry.skillText[textIndex];
    add(unit, CARDS_UNITS);
  }
  for (const bridge::SupportEntry& entry : database.spells) {
    CardInfo spell = readCard(entry, textIndex);
    spell.params[0] = entry.power;
    add(spell, CARDS_DEBUFFS);
  }
  for (const bridge::SpecialEntry& entry : database.specials) {
    CardInfo special = readCard(entry, textIndex);
    special.params[0] = entry.limit;  // specials have no power
    special.targetID = entry.targetKind;
    special.allowedTeam = entry.allowedSide;
    add(special, CARDS_SPECIALS);
  }
  for (const bridge::SupportEntry& entry : database.weapons) {
    CardInfo weapon = readCard(entry, textIndex);
    weapon.params[0] = entry.power;
    add(weapon, CARDS_WEAPONS);
  }
}

}  // namespace battle
