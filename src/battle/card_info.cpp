#include "battle/card_info.h"

#include <map>
#include <utility>

#include "battle/game.h"
#include "runtime/text.h"

namespace battle {

namespace {

constexpr const char* nameOfKind[CardInfo::NUM_KINDS] = {CardInfo::TYPE_FIGHTER, CardInfo::TYPE_DEBUFF,
                                                         CardInfo::TYPE_SPECIAL, CardInfo::TYPE_WEAPON};
const std::map<std::string, const char*, std::less<>> elementOfColour{
    {"red", Element::FIRE}, {"blue", Element::WATER}, {"green", Element::EARTH}, {"yellow", Element::AIR}};

// Names of cards begin with one of these prefixes, such as "c" in "c_red_pirate".
CardInfo::Kind kindOfPrefix(const std::string& prefix) {
  if (prefix == "c") return CardInfo::ID_FIGHTER;
  if (prefix == "d") return CardInfo::ID_DEBUFF;
  if (prefix == "sp") return CardInfo::ID_SPECIAL;
  return CardInfo::ID_WEAPON;  // "w", and the placeholder "empty"
}

// Reads what all kinds of cards have in common. A card's name contains its kind and, except for specials, the
// colour of its element: "c_red_pirate" is a fighter of the element fire. `textIndex` chooses the language.
CardInfo readCard(const bridge::CardEntry& entry, std::size_t textIndex) {
  CardInfo card;
  card.name = entry.id;
  card.limit = entry.limit;
  card.title = entry.name[textIndex];
  card.description = entry.description[textIndex];

  const std::vector<std::string> partsOfName = runtime::split(card.name, "_");
  card.kind = kindOfPrefix(partsOfName[0]);
  const bool hasColour = partsOfName.size() > 1;  // the placeholder "empty" has none
  if (card.kind != CardInfo::ID_SPECIAL && hasColour) {
    const auto element = elementOfColour.find(partsOfName[1]);
    if (element != elementOfColour.end()) card.element = element->second;
  }
  return card;
}

// Spells and weapons
CardInfo readSupportCard(const bridge::SupportEntry& entry, std::size_t textIndex) {
  CardInfo card = readCard(entry, textIndex);
  card.params[0] = entry.power;
  return card;
}

}  // namespace

const char* CardInfo::type() const { return nameOfKind[kind]; }

std::string CardInfo::word() const {
  const std::vector<std::string> partsOfName = runtime::split(name, "_");
  if (partsOfName.size() < 3) return "";
  return partsOfName[2];
}

const CardInfo* Cards::find(const std::string& name) const {
  const auto entry = CARDS_LIST.find(name);
  return entry == CARDS_LIST.end() ? nullptr : entry->second;
}

void Cards::FillCardsList(const bridge::CardDatabase& database, unsigned language) {
  *this = {};                                                        // forgets the cards of an earlier call
  const std::size_t textIndex = language == Game::LANG_ENG ? 1 : 0;  // each text is in Russian and in English
  for (const bridge::UnitEntry& entry : database.units) {
    CardInfo unit = readCard(entry, textIndex);
    unit.params = entry.corners;
    unit.skillName = entry.skillName[textIndex];
    unit.skillText = entry.skillText[textIndex];
    Add(std::move(unit), CARDS_UNITS);
  }
  for (const bridge::SupportEntry& entry : database.spells) {
    Add(readSupportCard(entry, textIndex), CARDS_DEBUFFS);
  }
  for (const bridge::SpecialEntry& entry : database.specials) {
    CardInfo special = readCard(entry, textIndex);
    special.params[0] = entry.limit;  // specials have no power
    special.targetID = entry.targetKind;
    special.allowedTeam = entry.allowedSide;
    Add(std::move(special), CARDS_SPECIALS);
  }
  for (const bridge::SupportEntry& entry : database.weapons) {
    Add(readSupportCard(entry, textIndex), CARDS_WEAPONS);
  }
}

void Cards::Add(CardInfo card, std::vector<const CardInfo*>& cardsOfKind) {
  const CardInfo& record = records_.emplace_back(std::move(card));
  cardsOfKind.push_back(&record);
  CARDS_LIST[record.name] = &record;
}

}  // namespace battle
