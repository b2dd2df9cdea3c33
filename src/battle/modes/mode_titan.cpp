#include "battle/modes/mode_titan.h"

#include <stdexcept>

#include "battle/board/scene.h"
#include "battle/cards/action.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/skills/skill_titan.h"
#include "battle/sound_manager.h"
#include "battle/user.h"

namespace battle {

namespace {

constexpr int minesCount = 5;
constexpr const char* titansCard = "c_blue_titan";
// Skills belong to names. In this trial, the titan has another one than on its card.
constexpr const char* nameOfShootingTitan = "c_blue_titan_moded";

}  // namespace

void ModeTitan::PrepareBoard() {
  PlaceTitan();
  std::vector<CardObjectUnit*> harmlessTargets = PlaceTargets();
  for (int i = 0; i < minesCount && !harmlessTargets.empty(); ++i) {
    const int index = game.random.RandomIndex(harmlessTargets.size());
    TurnIntoMine(*harmlessTargets[index]);
    harmlessTargets.erase(harmlessTargets.begin() + index);
  }
  SetCanFire(false);
}

// Puts the player's titan on the first cell.
void ModeTitan::PlaceTitan() {
  const CardInfo* titan = game.cards.find(titansCard);
  if (!titan) throw std::runtime_error("the card database has no titan");
  CardCell& titansCell = *game.scene.unitCells.at(0);
  titan_ = &PutOnBoard(*titan, titansCell);
  titan_->ShowParams(false);
  titan_->name = nameOfShootingTitan;
  GiveSkill(*titan_);  // replaces the skill of the card
}

// Covers the enemy's cells with random face-down units.
std::vector<CardObjectUnit*> ModeTitan::PlaceTargets() {
  std::vector<CardObjectUnit*> targets;
  for (CardCell* cell : game.scene.unitCells) {
    const bool isEnemys = cell->team == 1;
    if (!isEnemys) continue;
    const CardInfo* info = RandomUnit(/*team=*/1);
    if (!info) continue;  // the enemy's deck has no units
    CardObjectUnit& unit = PutOnBoard(*info, *cell);
    unit.CreateCover();
    unit.ShowParams(false);
    unit.effectsContainer->visible = false;
    targets.push_back(&unit);
    targetArrows_.push_back(EffectTitanSelection(unit));
  }
  return targets;
}

// A mine is a unit with the marker of the special card "suicide".
void ModeTitan::TurnIntoMine(CardObjectUnit& unit) {
  unit.equipment.SetMarker({.action = Action::SUICIDE, .silent = true, .showAnim = false});
  unit.markersContainer->visible = false;  // until the card is turned over
  // Called when the titan hits the mine.
  unit.specialToggleHandler = [this](CardObject* /*instigator*/, CardObjectUnit& mine) { Toggle(mine); };
  unit.CostNoHealthWhenDestroyed();  // a fireball costs the player health instead
}

// Also shows or hides the arrows around all targets.
void ModeTitan::SetCanFire(bool canFire) {
  canFire_ = canFire;
  for (const EffectHandle& handle : targetArrows_) {
    IRecycle* arrows = handle.get();  // null if the target has been hit
    if (arrows) arrows->visible = canFire;
  }
}

// Called when the banner has disappeared.
void ModeTitan::ContinueBattle() {
  isPlayerTurn = true;
  ModeTrial::ContinueBattle();
  SetCanFire(true);
}

// Called when the player has tapped something on the board. If it is a target, the titan turns it over and
// fires at it.
void ModeTitan::UseCard(Entity& tapped) {
  auto* target = dynamic_cast<CardObjectUnit*>(&tapped);
  const bool isTarget = target && !target->isPlayers() && target->hitPoints > 0;  // 0: is being shot at
  if (!canFire_ || !isTarget) return;
  isMoveInProgress_ = true;
  SetCanFire(false);
  target->hitPoints = 0;  // falls at once when it is hit, and can't be chosen again until then

  // The container is empty unless the target is a mine.
  const auto showMarkerOfMine = [target] { target->markersContainer->visible = true; };
  const auto fire = [this, target] {
    auto& skill = static_cast<Skill_Titan&>(*titan_->skill);
    skill.Fire(*target);
  };
  target->Flip(CardObjectUnit::FlipTo::face, game.callback(fire), /*midflip=*/showMarkerOfMine);
}

// Called when the titan has hit a mine. It explodes, and sends a fireball to the player's health.
void ModeTitan::Toggle(CardObjectUnit& mine) {
  EffectCardDestroy(game, Element::FIRE, mine.position());
  EffectMine(game, mine.position());
  ++fireballsInFlight_;
  Blow fireball;
  fireball.start = mine.position();
  fireball.end = game.scene.cornerOf(/*team=*/0);  // the corner with the player's health
  fireball.element = Element::FIRE;
  fireball.speedMult = 3;
  fireball.callback = game.callback([this] { FireballHasHit(); });
  EffectDungeonSpellAtttack(game, fireball);
  game.sounds.PlaySound("mekka_explosion");
}

// Called when the fireball of a mine has reached the player's health.
void ModeTitan::FireballHasHit() {
  --fireballsInFlight_;
  game.user.ChangeHealth(-1);  // for hitting a mine
  // The board may already be resolved. EndCalcs then continues the battle if no other fireball is in flight.
  if (isWaitingForFireballs_) EndCalcs();
}

// Called when the board is resolved after a shot.
void ModeTitan::EndCalcs() {
  isWaitingForFireballs_ = fireballsInFlight_ > 0;
  if (isWaitingForFireballs_) return;  // FireballHasHit calls this function again
  UpdateCells();
  if (isAnyoneBeaten()) return EndByComparing(playersHealth(), enemysHealth());
  isMoveInProgress_ = false;
  SetCanFire(true);
}

}  // namespace battle
