#include "battle/modes/resolution.h"

#include <algorithm>
#include <utility>

#include "battle/board/scene.h"
#include "battle/cards/action.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_spell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/game.h"
#include "battle/hud/debug_procs.h"
#include "battle/mode_traits.h"
#include "battle/modes/mode_base.h"
#include "battle/skills/skill.h"
#include "battle/sound_manager.h"
#include "runtime/lists.h"

namespace battle {

namespace {

constexpr double comparerStep = 500;  // milliseconds

void endRaises(const Scene& scene, CardObjectUnit::Until until) {
  for (CardObjectUnit* unit : scene.units) unit->EndRaises(until);
}

}  // namespace

Resolution::Resolution(ModeBase& mode)
    : mode_(mode), comparersStepTimer_(mode.game.timers, comparerStep, 0, [this] { CompareStep(); }) {}

void Resolution::Start() {
  if (running_) {
    again_ = true;
    return;
  }
  running_ = true;
  std::erase_if(mode_.EFFECTS_COUNTERS,
                [](TurnCounter& counter) { return !counter.NextTurn(--counter.left); });
  PredebuffProcessSkills();
}

void Resolution::EndSteps() {
  stepsDone_ = true;
  FinishIfDone();
}

void Resolution::FinishIfDone() {
  if (!stepsDone_ || isAnyoneFalling()) return;
  running_ = stepsDone_ = false;
  if (std::exchange(again_, false)) {
    Start();
  } else {
    mode_.EndCalcs();
  }
}

bool Resolution::isAnyoneFalling() const {
  const auto& units = mode_.game.scene.units;
  return std::ranges::any_of(units, &CardObjectUnit::isFalling);
}

void Resolution::Clear() {
  running_ = stepsDone_ = again_ = false;
  comparersStepTimer_.reset();
  skills_.clear(), saved_.clear(), spells_.clear(), assisting_.clear();
  toShow_.clear(), toHit_.clear();
}

// Skills: the unit that was placed last acts first

void Resolution::CollectSkills(Collect which) {
  mode_.UpdateCells();
  skills_.clear();
  for (const CardObjectUnit* unit : mode_.game.scene.units) {
    Skill* skill = unit->skill.get();
    if (!skill || !skill->owner() || !unit->parentCell || unit->HasAction(Action::FROZEN)) continue;
    const bool actsBefore = skill->useCondition == Skill::U_DEBUFF;
    if (which == Collect::beforeSpells ? actsBefore && !unit->HasAction(Action::GHOST)
                                       : !actsBefore && skill->useCondition != Skill::U_ASSIST) {
      skills_.push_back(skill);
    }
  }
}

Skill* Resolution::TakeSkill() {
  while (!skills_.empty()) {
    Skill* skill = skills_.back();
    skills_.pop_back();
    if (skill->owner()) return skill;
  }
  return nullptr;
}

// If a skill throws, it is removed from its card and the step continues.
void Resolution::RunSkill(Skill& skill, void (Skill::*act)(PausedResolution), void (Resolution::*next)()) {
  next_ = next;
  const PausedResolution resolution(
      mode_.game, [this] { (this->*next_)(); },
      [this] {
        again_ = true;
        EndSteps();
      });
  try {
    (skill.*act)(resolution);
  } catch (...) {
    mode_.game.application.errors.report(std::current_exception());
    skill.Clear();
    resolution.resume();
  }
}

void Resolution::PredebuffProcessSkills() {
  CollectSkills(Collect::beforeSpells);
  PredebuffSkillsStep();
}

void Resolution::PredebuffSkillsStep() {
  if (Skill* skill = TakeSkill()) return RunSkill(*skill, &Skill::Use, &Resolution::PredebuffSkillsStep);
  ProcessDebuf();
}

void Resolution::ProcessSkills() {
  mode_.ShowStage(DebugProcs::skills);
  CollectSkills(Collect::later);
  SkillsStep();
}

void Resolution::SkillsStep() {
  if (Skill* skill = TakeSkill()) return RunSkill(*skill, &Skill::Use, &Resolution::SkillsStep);
  ProcessCompare();
}

void Resolution::ProcessEndSkills() {
  mode_.ShowStage(DebugProcs::endSkills);
  endRaises(mode_.game.scene, CardObjectUnit::Until::endStep);
  CollectSkills(Collect::later);
  for (Skill* skill : saved_) {
    if (skill->owner() && !runtime::holds(skills_, skill)) skills_.push_back(skill);
  }
  SkillsEndStep();
}

void Resolution::SkillsEndStep() {
  if (Skill* skill = TakeSkill()) return RunSkill(*skill, &Skill::Complete, &Resolution::SkillsEndStep);

  for (Skill* skill : std::exchange(saved_, {})) {
    if (skill->owner() && skill->isUsed) {
      saved_.push_back(skill);
    } else if (skill->owner() && skill->owner()->isDestroyed) {
      skill->Clear();
    }
  }
  if (saved_.empty()) {
    EndSteps();
  } else {
    ProcessEndSkills();
  }
}

bool Resolution::isSaved(const Skill& skill) const { return runtime::holds(saved_, &skill); }

// Spells

void Resolution::ProcessDebuf() {
  mode_.ShowStage(DebugProcs::spells);
  mode_.UpdateCells();
  spells_ = mode_.game.scene.spells;
  DebufStep();
}

void Resolution::DebufStep() {
  if (spells_.empty()) return ProcessAssist();
  runtime::takeFirst(spells_)->UpdateState(mode_.game.callback([this] { DebufStep(); }));
}

// Links between neighbours

void Resolution::ProcessAssist() {
  mode_.ShowStage(DebugProcs::assists);
  mode_.UpdateCells();
  assisting_.clear();
  if (mode_.game.traits().has(ASSISTS)) {
    for (const CardCell* cell : mode_.game.scene.unitCells) {
      CardObjectUnit* unit = unitOn(cell);
      if (!unit || !unit->visible || unit->HasAction(Action::FROZEN) || unit->isAttacked || unit->isImmune ||
          !unit->canAssist) {
        continue;
      }
      if (unit->team == 0 ? cell->influencedByPlayer : cell->influencedByEnemy) assisting_.push_back(unit);
    }
  }
  AssistingStep();
}

void Resolution::AssistingStep() {
  while (!assisting_.empty()) {
    CardObjectUnit* unit = runtime::takeFirst(assisting_);
    if (unit->isAttacked || unit->isDestroyed) continue;
    return unit->Assist(mode_.game.callback([this] { AssistingStep(); }));
  }
  ProcessSkills();
}

// Comparison of facing corners. First all pairs are shown, then all hits are applied, then the beaten units
// leave the board. Each step of the timer handles one pair or unit.

std::vector<Comparison> Resolution::FindComparisons() const {
  const bool enemyWinsTies = mode_.game.traits().has(ENEMY_WINS_TIES);
  const auto fights = [](const CardObjectUnit& unit) {
    return !unit.isImmune && !unit.isAttacked && !unit.isDestroyed && unit.visible &&
           !unit.HasAction(Action::FROZEN);
  };
  std::vector<Comparison> comparisons;
  std::vector<const CardObjectUnit*> taken;
  for (const CardCell* cell : mode_.game.scene.unitCells) {
    CardObjectUnit* me = unitOn(cell);
    if (!me || !fights(*me) || me->damage <= 0) continue;
    for (int direction = 0; direction < 4; ++direction) {
      CardObjectUnit* opposite = unitOn(cell->connections[direction]);
      if (!opposite || opposite->team == me->team || !fights(*opposite)) continue;
      if (opposite->isPreparedToRemove || opposite->hitPoints <= 0 || runtime::holds(taken, opposite))
        continue;
      const int facing = (direction + 2) % 4;
      const int mine = me->params[direction], theirs = opposite->params[facing];
      if (mine < theirs || (mine == theirs && !(enemyWinsTies && me->team == 1))) continue;
      taken.push_back(opposite);
      comparisons.push_back({me, opposite, mine, theirs, direction, facing});
    }
  }
  return comparisons;
}

void Resolution::ProcessCompare() {
  mode_.ShowStage(DebugProcs::comparison);
  mode_.UpdateCells();
  toHit_.clear();
  toShow_ = FindComparisons();
  endRaises(mode_.game.scene, CardObjectUnit::Until::comparison);
  std::erase_if(mode_.CARDS_TO_DESTROY, [](const auto* unit) { return !unit->parentCell; });
  beaten_ = toShow_.empty() ? mode_.CARDS_TO_DESTROY.size() : toShow_.size();
  if (beaten_ == 0) return ProcessEndSkills();
  comparersStepTimer_.start();
}

void Resolution::CompareStep() {
  if (!toShow_.empty()) return Show(runtime::takeFirst(toShow_));
  if (!toHit_.empty()) return Strike(runtime::takeFirst(toHit_));
  if (CardObjectUnit* unit = TakeUnitToDestroy()) return Destroy(*unit);
  comparersStepTimer_.reset();
  ProcessEndSkills();
}

void Resolution::Show(const Comparison& comparison) {
  Shown& shown = toHit_.emplace_back(Shown{comparison, {}});
  if (!comparison.me->parentCell || !comparison.opposite->parentCell) return;
  shown.effect = EffectHandle(*mode_.game.CreateObject<EffectComparer>(
      "EffectComparer", [&](EffectComparer& effect) { effect.data = comparison; }));
}

void Resolution::Strike(const Shown& shown) {
  if (auto* effect = static_cast<EffectComparer*>(shown.effect.get())) effect->Hit();
  Hit(shown.comparison);
}

// Removes a beaten unit from the board. After the last one, the pass ends without the end step, because the
// changed board is resolved again. If any beaten unit survives, CompareStep continues with the end step
// instead.
void Resolution::Destroy(CardObjectUnit& unit) {
  unit.Defeat();
  if (--beaten_ > 0) return;
  comparersStepTimer_.reset();
  again_ = again_ || !mode_.CARDS_TO_DESTROY.empty();
  EndSteps();
}

void Resolution::Hit(const Comparison& comparison) {
  CardObjectUnit& winner = *comparison.me;
  CardObjectUnit& loser = *comparison.opposite;
  CardCell* const winnerCell = winner.parentCell;
  CardCell* const loserCell = loser.parentCell;
  if (!loserCell) return;  // the loser has left the board in the meantime

  loser.TakeHit(&winner);
  if (mode_.game.traits().has(ENEMY_WINS_TIES) && winner.team == 1) {
    winner.TakeHit(&loser,
                   {.subtractedIndex = comparison.myIndex, .subtractableValue = comparison.enemyParam});
    EffectCornerBuff(mode_.game, winner.position(), CornerChange::drop);
    EffectDebuff(mode_.game, winner.position());
    mode_.game.sounds.PlaySound("debuff_count_new");
  }
  if (winner.skill && winner.skill->useCondition == Skill::U_HIT) winner.skill->OwnerHit(loser, loserCell);
  if (loser.skill && loser.skill->useCondition == Skill::U_TAKE_DAMAGE) {
    loser.skill->OwnerTakeDamage(winner, winnerCell);
  }
}

CardObjectUnit* Resolution::TakeUnitToDestroy() {
  auto& units = mode_.CARDS_TO_DESTROY;
  while (!units.empty()) {
    CardObjectUnit* unit = runtime::takeFirst(units);
    if (unit->parentCell) return unit;  // skips units that have already left the board
  }
  return nullptr;
}

}  // namespace battle
