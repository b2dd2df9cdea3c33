#include "battle/modes/mode_titan.h"

#include <stdexcept>
#include <utility>

#include "battle/board/scene.h"
#include "battle/cards/action.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/hud/text_bank.h"
#include "battle/skills/skill_titan.h"
#include "battle/sound_manager.h"
#include "battle/user.h"

namespace battle {

namespace {

constexpr int minesCount = 5;

}  // namespace

void ModeTitan::Start() {
  isPlayerTurn = false;
  ModeBase::Start();
  PlaceTitan();
  std::vector<CardObjectUnit*> harmless = PlaceTargets();
  for (int i = 0; i < minesCount && !harmless.empty(); ++i) {
    const auto mine = harmless.begin() + game.random.RandomIndex(harmless.size());
    TurnIntoMine(**mine);
    harmless.erase(mine);
  }
  SetCanFire(false);
  game.after(openingPause, [this] { Announce(game.Text(TextBank::MODE_TITAN_BATTLE)); });
}

void ModeTitan::PlaceTitan() {
  const CardInfo* titan = game.cards.find("c_blue_titan");
  if (!titan) throw std::runtime_error("the card database has no titan");
  titan_ = &PutOnBoard(*titan, *game.scene.unitCells.at(0));
  titan_->name += "_moded";  // has another skill than an ordinary titan
  titan_->ShowParams(false);
  SkillsData::Get(*titan_);  // creates the skill for the new name
}

// Covers the enemy's cells with random face-down units.
std::vector<CardObjectUnit*> ModeTitan::PlaceTargets() {
  std::vector<CardObjectUnit*> targets;
  for (CardCell* cell : game.scene.unitCells) {
    const CardInfo* info = cell->team == 1 ? RandomUnit(1) : nullptr;
    if (!info) continue;
    CardObjectUnit& unit = PutOnBoard(*info, *cell);
    unit.CreateCover();
    unit.ShowParams(false);
    unit.effectsContainer->visible = false;
    targets.push_back(&unit);
    targetArrows_.push_back(EffectTitanSelection(unit));
  }
  return targets;
}

void ModeTitan::TurnIntoMine(CardObjectUnit& unit) {
  unit.SetMarker({.action = Action::SUICIDE, .silent = true, .showAnim = false});
  unit.CompleteMarkerEquiping();
  unit.markersContainer->visible = false;  // until the card is turned over
  unit.specialToggleHandler = [this](CardObject*, CardObjectUnit& mine) { Toggle(mine); };
  unit.CostNoHealthWhenDestroyed();
}

void ModeTitan::SetCanFire(bool canFire) {
  canFire_ = canFire;
  for (const EffectHandle& arrows : targetArrows_) SetVisibility(arrows, canFire);
}

void ModeTitan::ContinueBattle() {
  isPlayerTurn = true;
  ModeBase::ContinueBattle();
  SetCanFire(true);
}

void ModeTitan::UseCard(Entity* tapped, const Placement&) {
  auto* target = dynamic_cast<CardObjectUnit*>(tapped);
  const bool isTarget = target && !target->isPlayers() && target->hitPoints > 0;
  if (!canFire_ || !isTarget) return;
  isMoveInProgress_ = true;
  SetCanFire(false);
  target->hitPoints = 0;  // so that it can't be chosen again

  const auto showBomb = [target] { target->markersContainer->visible = true; };  // empty unless it is a mine
  const auto fire = [this, target] { static_cast<Skill_Titan&>(*titan_->skill).Fire(*target); };
  target->Flip(CardObjectUnit::FlipTo::face, game.callback(fire), /*midflip=*/showBomb);
}

// A mine is toggled when the titan hits it: it explodes and sends a fireball to the player's health.
void ModeTitan::Toggle(CardObjectUnit& mine) {
  EffectCardDestroy(game, Element::FIRE, mine.position());
  EffectMine(game, mine.position());
  ++fireballsInFlight_;
  EffectDungeonSpellAtttack(game, {.start = mine.position(),
                                   .end = game.scene.cornerOf(0),
                                   .element = Element::FIRE,
                                   .speedMult = 3,
                                   .callback = game.callback([this] { FireballHasHit(); })});
  game.sounds.PlaySound("mekka_explosion");
}

void ModeTitan::FireballHasHit() {
  --fireballsInFlight_;
  game.user.ChangeHealth(-1);  // for hitting a mine
  if (isWaitingForFireballs_) EndCalcs();
}

void ModeTitan::EndCalcs() {
  isWaitingForFireballs_ = fireballsInFlight_ > 0;
  if (isWaitingForFireballs_) return;
  UpdateCells();
  if (isAnyoneBeaten()) return EndByComparing(playersHealth(), enemysHealth());
  isMoveInProgress_ = false;
  SetCanFire(true);
}

}  // namespace battle
