#include "battle/cards/placement.h"

#include "battle/cards/action.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_unit.h"

namespace battle {

namespace {

constexpr const char* smash = "sp_red_smash";  // the golden card that no protection stops

// Some cells take only units, all others only spells. The remaining cards are played on other cards.
bool takesKindOf(const CardCell& cell, const CardInfo& card) { return cell.type == card.id; }

// Returns whether the rules allow playing a golden card or a weapon on this target.
bool canTarget(const CardObject& card, const CardObject& target) {
  const CardInfo& info = *card.cardInfo;
  const auto* unit = dynamic_cast<const CardObjectUnit*>(&target);  // null if the target is a spell
  if (!target.parentCell || (unit && unit->isImmune)) return false;
  if (info.name == smash) return unit != nullptr;  // even if the unit is protected
  for (const char* protection : {Action::FROZEN, Action::GHOST, Action::ANTIMAGIC}) {
    if (target.HasAction(protection)) return false;
  }

  if (info.id == CardInfo::ID_WEAPON) {
    return unit && unit->cardInfo->element == info.element && unit->team == card.team;
  }
  if (info.id != CardInfo::ID_SPECIAL) return false;
  const bool isRightKind = info.targetID == target.cardInfo->id;
  // The restriction to one side only applies to the player's cards.
  const bool isRightSide = !card.isPlayers() || info.allowedTeam < 0 || info.allowedTeam == target.team;
  // Golden cards such as "mirror" mark their target. The same card can't be played on it again.
  const bool isMarkedByThisCard = Action::Equal(info.name, target.specialName);
  return isRightKind && isRightSide && !isMarkedByThisCard;
}

}  // namespace

bool Fits(const CardObject& card, const CardCell* cell) {
  if (!cell) return false;
  const int kind = card.cardInfo->id;
  const bool needsFreeCell = kind == CardInfo::ID_FIGHTER || kind == CardInfo::ID_DEBUFF;
  if (!needsFreeCell) return cell->childCard != nullptr;
  return takesKindOf(*cell, *card.cardInfo) && !cell->childCard;
}

bool Repels(const CardObject& target, const CardObject& card) {
  return target.HasAction(Action::ANTIMAGIC) && card.cardInfo->name != smash;
}

CardCell* CheckCellAccessibility(const CardObject& card, Entity* entity) {
  const CardInfo& info = *card.cardInfo;
  if (auto* cell = dynamic_cast<CardCell*>(entity)) {
    const bool isFree = takesKindOf(*cell, info) && !cell->childCard;
    return isFree && cell->Admits(info.element) ? cell : nullptr;
  }
  const auto* target = dynamic_cast<const CardObject*>(entity);  // for golden cards and weapons
  return target && canTarget(card, *target) ? target->parentCell : nullptr;
}

}  // namespace battle
