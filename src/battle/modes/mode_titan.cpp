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
  const CardInfo* titan = game.cards.find("c_blue_titan");
  if (!titan) throw std::runtime_error("the card database has no titan");
  titan_ = &PutOnBoard(*titan, *game.scene.unitCells.at(0));
  titan_->name += "_moded";
  titan_->ShowParams(false);
  SkillsData::Get(*titan_);

  std::vector<CardObjectUnit*> targets;
  for (CardCell* cell : game.scene.unitCells) {
    const CardInfo* info = cell->team == 1 ? RandomUnit(1) : nullptr;
    if (!info) continue;
    CardObjectUnit& unit = PutOnBoard(*info, *cell);
    unit.CreateCover();
    unit.ShowParams(false);
    unit.effectsContainer->visible = false;
    targets.push_back(&unit);
    selections_.push_back(EffectTitanSelection(unit));
  }
  for (int i = 0; i < minesCount && !targets.empty(); ++i) {
    const auto mine = targets.begin() + game.random.RandomIndex(targets.size());
    LayMine(**mine);
    targets.erase(mine);
  }
  SetCanFire(false);
  game.after(openingPause, [this] { Announce(game.Text(TextBank::MODE_TITAN_BATTLE)); });
}

void ModeTitan::LayMine(CardObjectUnit& unit) {
  unit.SetMarker({.action = Action::SUICIDE, .silent = true, .showAnim = false});
  unit.CompleteMarkerEquiping();
  unit.markersContainer->visible = false;
  unit.specialToggleHandler = [this](CardObject*, CardObjectUnit& mine) { Toggle(mine); };
  unit.canHitOwner = false;
}

void ModeTitan::SetCanFire(bool canFire) {
  canFire_ = canFire;
  for (const EffectHandle& selection : selections_) SetVisibility(selection, canFire);
}

void ModeTitan::ContinueBattle() {
  isPlayerTurn = true;
  ModeBase::ContinueBattle();
  SetCanFire(true);
}

void ModeTitan::UseCard(Entity* entity, const Placement&) {
  auto* target = dynamic_cast<CardObjectUnit*>(entity);
  if (!canFire_ || !target || target->team != 1 || target->hitPoints <= 0) return;
  isMoveInProgress_ = true;
  SetCanFire(false);
  target->hitPoints = 0;  // so that it can't be chosen again
  target->Flip(CardObjectUnit::FlipTo::face,
               game.callback([this, target] { static_cast<Skill_Titan&>(*titan_->skill).Fire(*target); }),
               [target] { target->markersContainer->visible = true; });
}

// The mine explodes and costs the player health.
void ModeTitan::Toggle(CardObjectUnit& mine) {
  EffectCardDestroy(game, Element::FIRE, mine.position());
  EffectMine(game, mine.position());
  ++ballsFlying_;
  EffectDungeonSpellAtttack(game, {.start = mine.position(),
                                   .end = game.scene.cornerOf(0),
                                   .element = Element::FIRE,
                                   .speedMult = 3,
                                   .callback = game.callback([this] { BallHasHit(); })});
  game.sounds.PlaySound("mekka_explosion");
}

void ModeTitan::BallHasHit() {
  --ballsFlying_;
  game.user.ChangeHealth(-1);
  if (std::exchange(isResolved_, false)) EndCalcs();
}

void ModeTitan::EndCalcs() {
  isResolved_ = ballsFlying_ > 0;
  if (isResolved_) return;
  UpdateCells();
  if (isAnyoneBeaten()) return EndByComparing(healthOf(0), healthOf(1));
  isMoveInProgress_ = false;
  SetCanFire(true);
}

}  // namespace battle
