#include "battle/cards/placement.h"

#include "battle/cards/action.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_unit.h"

namespace battle {

bool Fits(const CardObject& card, const CardCell* cell) {
  if (!cell) return false;
  const int kind = card.cardInfo->id;
  const bool takesCell = kind == CardInfo::ID_FIGHTER || kind == CardInfo::ID_DEBUFF;
  return takesCell ? cell->type == kind && !cell->childCard : cell->childCard != nullptr;
}

bool Repels(const CardObject& target, const CardObject& card) {
  return target.HasAction(Action::ANTIMAGIC) && card.cardInfo->name != "sp_red_smash";
}

CardCell* CheckCellAccessibility(const CardObject& card, Entity* entity) {
  const CardInfo& info = *card.cardInfo;
  if (auto* cell = dynamic_cast<CardCell*>(entity)) {
    return info.id == cell->type && Fits(card, cell) && cell->Admits(info.element) ? cell : nullptr;
  }

  const auto* target = dynamic_cast<const CardObject*>(entity);
  const auto* unit = dynamic_cast<const CardObjectUnit*>(entity);
  if (!target || !target->parentCell || (unit && unit->isImmune)) return nullptr;
  if (info.name == "sp_red_smash") return unit ? unit->parentCell : nullptr;
  for (const char* marker : {Action::FROZEN, Action::GHOST, Action::ANTIMAGIC}) {
    if (target->HasAction(marker)) return nullptr;
  }
  bool admits = false;
  if (info.id == CardInfo::ID_SPECIAL) {
    const bool admitsSide = card.team != 0 || info.allowedTeam < 0 || info.allowedTeam == target->team;
    admits =
        info.targetID == target->cardInfo->id && admitsSide && !Action::Equal(info.name, target->specialName);
  } else if (info.id == CardInfo::ID_WEAPON) {
    admits = unit && unit->cardInfo->element == info.element && unit->team == card.team;
  }
  return admits ? target->parentCell : nullptr;
}

}  // namespace battle
