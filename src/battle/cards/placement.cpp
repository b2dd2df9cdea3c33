#include "battle/cards/placement.h"

#include "battle/cards/action.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_unit.h"

namespace battle {

namespace {

constexpr const char* smash = "sp_red_smash";  // the golden card that no protection stops

// Units and spells are placed in a free cell. The other kinds of cards are played on another card.
bool isPlacedInCell(const CardInfo& card) { return card.isUnit() || card.kind == CardInfo::ID_DEBUFF; }

// Returns whether a golden card can be played on this target, which nothing protects.
bool canPlayGoldOn(const CardObject& card, const CardObject& target) {
  const auto* unit = dynamic_cast<const CardObjectUnit*>(&target);  // null if the target is a spell
  const CardInfo& info = *card.cardInfo;
  const bool isRightKind = info.targetID == target.cardInfo->kind;
  // Some golden cards can only be played on one side. This restriction only applies to the player's cards.
  const bool areBothSidesAllowed = !card.isPlayers() || info.allowedTeam < 0;
  const bool isRightSide = areBothSidesAllowed || info.allowedTeam == target.team;
  // Golden cards such as "mirror" mark their target. The same card can't be played on it again.
  const bool isMarkedByThisCard = unit && Action::Equal(info.name, unit->equipment.specialName());
  return isRightKind && isRightSide && !isMarkedByThisCard;
}

bool isWeaponFor(const CardObject& card, const CardObject& target) {
  return target.cardInfo->element == card.cardInfo->element && target.team == card.team;
}

// Returns whether the rules allow playing a golden card or a weapon on this target.
bool canPlayOn(const CardObject& card, const CardObject& target) {
  const CardInfo& info = *card.cardInfo;
  const auto* unit = dynamic_cast<const CardObjectUnit*>(&target);  // null if the target is a spell
  const bool isOnBoard = target.parentCell != nullptr;
  const bool isImmune = unit && unit->isImmune;
  if (!isOnBoard || isImmune) return false;
  if (info.name == smash) return unit != nullptr;  // even if the unit is protected
  const bool isProtected = target.HasAction(Action::FROZEN) || target.HasAction(Action::GHOST);
  if (isProtected || Repels(target, card)) return false;

  if (info.kind == CardInfo::ID_WEAPON) {
    return unit && isWeaponFor(card, target);
  }
  if (info.kind == CardInfo::ID_SPECIAL) return canPlayGoldOn(card, target);
  return false;  // units and spells aren't played on other cards
}

}  // namespace

bool Fits(const CardObject& card, const CardCell* cell) {
  if (!cell) return false;
  const bool isFree = cell->childCard == nullptr;
  if (!isPlacedInCell(*card.cardInfo)) return !isFree;
  const bool isRightKind = cell->isForUnits() == card.cardInfo->isUnit();
  return isFree && isRightKind;
}

bool Repels(const CardObject& target, const CardObject& card) {
  return target.HasAction(Action::ANTIMAGIC) && card.cardInfo->name != smash;
}

CardCell* CheckCellAccessibility(const CardObject& card, Entity* entity) {
  if (auto* cell = dynamic_cast<CardCell*>(entity)) {
    const CardInfo& info = *card.cardInfo;
    const bool isAllowed = isPlacedInCell(info) && Fits(card, cell) && cell->Admits(info.element);
    return isAllowed ? cell : nullptr;
  }

  // Golden cards and weapons are played on other cards.
  const auto* target = dynamic_cast<const CardObject*>(entity);
  if (!target || !canPlayOn(card, *target)) return nullptr;
  return target->parentCell;
}

CardCell* ReplayCheckCellAccessibility(const CardObject& card, CardCell* cell) {
  if (!Fits(card, cell)) return nullptr;
  const CardInfo& info = *card.cardInfo;
  if (isPlacedInCell(info) || info.name == smash) return cell;

  const CardObject& target = *cell->childCard;  // not null, since the card fits an occupied cell
  const auto* unit = dynamic_cast<const CardObjectUnit*>(&target);
  const bool isImmune = unit && unit->isImmune;
  if (isImmune || Repels(target, card)) return nullptr;
  const bool isWeapon = info.kind == CardInfo::ID_WEAPON;
  const bool canBePlayed = isWeapon ? isWeaponFor(card, target) : canPlayGoldOn(card, target);
  return canBePlayed ? cell : nullptr;
}

}  // namespace battle
