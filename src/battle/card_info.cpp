#include "battle/card_info.h"

#include <map>

#include "runtime/text.h"

namespace battle {

namespace {

constexpr const char* nameOfKind[CardInfo::NUM_KINDS] = {CardInfo::TYPE_FIGHTER, CardInfo::TYPE_DEBUFF,
                                                         CardInfo::TYPE_SPECIAL, CardInfo::TYPE_WEAPON};
const std::map<std::string, const char*, std::less<>> elementOfColour{
    {"red", Element::FIRE}, {"blue", Element::WATER}, {"green", Element::EARTH}, {"yellow", Element::AIR}};

CardInfo::Kind kindOfPrefix(const std::string& prefix) {
  if (prefix == "c") return CardInfo::ID_FIGHTER;
  if (prefix == "d") return CardInfo::ID_DEBUFF;
  return prefix == "sp" ? CardInfo::ID_SPECIAL : CardInfo::ID_WEAPON;
}

// Reads what all kinds of cards have in common. A card's id contains its kind and, except for specials, the
// colour of its element: "c_red_pirate" is a fighter of the element fire.
CardInfo readCard(const bridge::CardEntry& entry, std::size_t textIndex) {
  CardInfo card;
  card.name = entry.id;  // not to be confused with `card.id`, which is the card's kind
  card.limit = entry.limit;
  card.title = entry.name[textIndex];
  card.description = entry.description[textIndex];

  const auto partsOfID = runtime::split(entry.id, "_");
  const CardInfo::Kind kind = kindOfPrefix(partsOfID[0]);
  card.id = kind;
  card.type = nameOfKind[kind];
  if (kind != CardInfo::ID_SPECIAL && partsOfID.size() > 1) {
    const auto element = elementOfColour.find(partsOfID[1]);
    if (element != elementOfColour.end()) card.element = element->second;
  }
  return card;
}

}  // namespace

std::string CardInfo::word() const {
  const auto partsOfID = runtime::split(name, "_");
  return partsOfID.size() > 2 ? partsOfID[2] : "";
}

const CardInfo* Cards::find(const std::string& id) const {
  const auto entry = CARDS_LIST.find(id);
  return entry == CARDS_LIST.end() ? nullptr : entry->second;
}

void Cards::FillCardsList(const bridge::CardDatabase& database, unsigned language) {
  // In the database, each text is stored in Russian and English, in this order.
  const std::size_t textIndex = language == 0 ? 1 : 0;
  CARDS_LIST.clear();
  CARDS_UNITS.clear(), CARDS_DEBUFFS.clear(), CARDS_SPECIALS.clear(), CARDS_WEAPONS.clear();
  records_.clear();
  // Adding a record mustn't move the others, because the lists contain pointers to them.
  records_.reserve(database.units.size() + database.spells.size() + database.specials.size() +
                   database.weapons.size());

  const auto add = [&](const bridge::CardEntry& entry, std::vector<const CardInfo*>& list) -> CardInfo& {
    CardInfo& card = records_.emplace_back(readCard(entry, textIndex));
    list.push_back(&card);
    CARDS_LIST[card.name] = &card;
    return card;
  };
  for (const auto& entry : database.units) {
    CardInfo& card = add(entry, CARDS_UNITS);
    card.params = entry.corners;
    card.skillName = entry.skillName[textIndex];
    card.skillText = entry.skillText[textIndex];
  }
  // Spells (debuffs), weapons and specials have one value in params[0]: their power, or a special's limit.
  for (const auto& spell : database.spells) add(spell, CARDS_DEBUFFS).params[0] = spell.power;
  for (const auto& entry : database.specials) {
    CardInfo& card = add(entry, CARDS_SPECIALS);
    card.params[0] = entry.limit;
    card.targetID = entry.targetKind;
    card.allowedTeam = entry.allowedSide;
  }
  for (const auto& weapon : database.weapons) add(weapon, CARDS_WEAPONS).params[0] = weapon.power;
}

}  // namespace battle
