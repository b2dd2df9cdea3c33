#include "battle/card_info.h"

#include <map>

#include "runtime/text.h"

namespace battle {

namespace {

const std::map<std::string, const char*, std::less<>> elementOfColour{
    {"red", Element::FIRE}, {"blue", Element::WATER}, {"green", Element::EARTH}, {"yellow", Element::AIR}};

// Reads what all kinds of cards have in common. The id begins with the card's kind, and for most cards the
// colour of its element, such as "c_red_pirate".
CardInfo readCard(const bridge::CardEntry& entry, std::size_t textIndex) {
  CardInfo card;
  card.name = entry.id;  // `card.id` is the card's kind, and `card.type` the name of this kind
  card.limit = entry.limit;
  card.title = entry.name[textIndex];
  card.description = entry.description[textIndex];

  const auto partsOfID = runtime::split(entry.id, "_");
  const std::string& kind = partsOfID[0];
  if (kind == "c") {
    card.id = CardInfo::ID_FIGHTER, card.type = CardInfo::TYPE_FIGHTER;
  } else if (kind == "d") {
    card.id = CardInfo::ID_DEBUFF, card.type = CardInfo::TYPE_DEBUFF;
  } else if (kind == "sp") {
    card.id = CardInfo::ID_SPECIAL, card.type = CardInfo::TYPE_SPECIAL;
  } else {
    card.id = CardInfo::ID_WEAPON, card.type = CardInfo::TYPE_WEAPON;
  }
  if (card.id != CardInfo::ID_SPECIAL && partsOfID.size() > 1) {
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
  for (const auto& entry : database.spells) add(entry, CARDS_DEBUFFS).params[0] = entry.power;
  for (const auto& entry : database.specials) {
    CardInfo& card = add(entry, CARDS_SPECIALS);
    card.params[0] = entry.limit;
    card.targetID = entry.targetKind;
    card.allowedTeam = entry.allowedSide;
  }
  for (const auto& entry : database.weapons) add(entry, CARDS_WEAPONS).params[0] = entry.power;
}

}  // namespace battle
