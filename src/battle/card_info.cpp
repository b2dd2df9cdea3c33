#include "battle/card_info.h"

#include <map>

#include "runtime/text.h"

namespace battle {

namespace {

const std::map<std::string, const char*, std::less<>> elementOfColour{
    {"red", Element::FIRE}, {"blue", Element::WATER}, {"green", Element::EARTH}, {"yellow", Element::AIR}};

}  // namespace

std::string CardInfo::word() const {
  const auto pieces = runtime::split(name, "_");
  return pieces.size() > 2 ? pieces[2] : "";
}

const CardInfo* Cards::find(const std::string& id) const {
  const auto entry = CARDS_LIST.find(id);
  return entry == CARDS_LIST.end() ? nullptr : entry->second;
}

void Cards::FillCardsList(const bridge::CardDatabase& database, unsigned language) {
  // In the database, each text is stored in Russian and English, in this order.
  const std::size_t text = language == 0 ? 1 : 0;
  records_.clear();
  CARDS_LIST.clear();
  records_.reserve(database.units.size() + database.spells.size() + database.specials.size() +
                   database.weapons.size());

  const auto add = [&](const bridge::CardEntry& entry, std::vector<const CardInfo*>& list) -> CardInfo& {
    CardInfo& card = records_.emplace_back();
    const auto words = runtime::split(entry.id, "_");
    card.name = entry.id;
    card.limit = entry.limit;
    card.title = entry.name[text];
    card.description = entry.description[text];
    if (words[0] == "c") {
      card.id = CardInfo::ID_FIGHTER, card.type = CardInfo::TYPE_FIGHTER;
    } else if (words[0] == "d") {
      card.id = CardInfo::ID_DEBUFF, card.type = CardInfo::TYPE_DEBUFF;
    } else if (words[0] == "sp") {
      card.id = CardInfo::ID_SPECIAL, card.type = CardInfo::TYPE_SPECIAL;
    } else {
      card.id = CardInfo::ID_WEAPON, card.type = CardInfo::TYPE_WEAPON;
    }
    if (card.id != CardInfo::ID_SPECIAL && words.size() > 1) {
      if (const auto element = elementOfColour.find(words[1]); element != elementOfColour.end()) {
        card.element = element->second;
      }
    }
    list.push_back(&card);
    CARDS_LIST[card.name] = &card;
    return card;
  };

  CARDS_UNITS.clear(), CARDS_DEBUFFS.clear(), CARDS_SPECIALS.clear(), CARDS_WEAPONS.clear();
  for (const auto& entry : database.units) {
    CardInfo& card = add(entry, CARDS_UNITS);
    card.params = entry.corners;
    card.skillName = entry.skillName[text];
    card.skillText = entry.skillText[text];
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
