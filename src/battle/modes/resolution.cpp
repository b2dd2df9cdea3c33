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

// Lowers the corners that skills have only raised until this moment.
void endCornerRaises(const Scene& scene, CardObjectUnit::Until until) {
  for (CardObjectUnit* unit : scene.units) unit->EndCornerRaises(until);
}

bool canBeLinked(const CardObjectUnit& unit) {
  return unit.visible && !unit.HasAction(Action::FROZEN) && !unit.isAttacked && !unit.isImmune &&
         unit.canAssist;
}

bool canTakePartInFight(const CardObjectUnit& unit) {
  return !unit.isImmune && !unit.isAttacked && !unit.isDestroyed && unit.visible &&
         !unit.HasAction(Action::FROZEN);
}

}  // namespace

Resolution::Resolution(ModeBase& mode)
    : mode_(mode), comparersStepTimer_(mode.game.timers, comparerStep, 0, [this] { CompareStep(); }) {}

void Resolution::Start() {
  if (isRunning_) {
    isRepeatRequested_ = true;
    return;
  }
  isRunning_ = true;
  std::erase_if(mode_.EFFECTS_COUNTERS, [](TurnCounter& counter) {
    --counter.left;
    const bool continues = counter.NextTurn(counter.left);
    return !continues;
  });
  PredebuffProcessSkills();
}

void Resolution::EndPassOnceUnitsHaveFallen() {
  areStepsDone_ = true;
  FinishIfDone();
}

void Resolution::FinishIfDone() {
  if (!areStepsDone_ || isAnyoneFalling()) return;
  isRunning_ = areStepsDone_ = false;
  const bool mustRepeat = std::exchange(isRepeatRequested_, false);
  if (mustRepeat) return Start();
  mode_.EndCalcs();
}

bool Resolution::isAnyoneFalling() const {
  const auto& units = mode_.game.scene.units;
  return std::ranges::any_of(units, &CardObjectUnit::isFalling);
}

void Resolution::Clear() {
  isRunning_ = areStepsDone_ = isRepeatRequested_ = false;
  comparersStepTimer_.reset();
  skillsToRun_.clear(), skillsToComplete_.clear(), spellsToApply_.clear(), unitsToLink_.clear();
  comparisonsToShow_.clear(), comparisonsToApply_.clear();
}

// Skills: the unit that was placed last acts first

void Resolution::CollectSkills(ActingTime time) {
  // Skills with U_DEBUFF act before the spells, those with U_ASSIST never, and all others after the spells.
  // By the rules, ghosts (beaten units that haunt the board) don't act before the spells.
  const auto actsNow = [time](const CardObjectUnit& unit, Skill::Condition condition) {
    if (time == ActingTime::beforeSpells) {
      return condition == Skill::U_DEBUFF && !unit.HasAction(Action::GHOST);
    }
    return condition != Skill::U_DEBUFF && condition != Skill::U_ASSIST;
  };
  mode_.UpdateCells();
  skillsToRun_.clear();
  for (const CardObjectUnit* unit : mode_.game.scene.units) {
    Skill* skill = unit->skill.get();
    const bool canAct = skill && skill->owner() && unit->parentCell && !unit->HasAction(Action::FROZEN);
    if (canAct && actsNow(*unit, skill->useCondition)) skillsToRun_.push_back(skill);
  }
}

// Returns null if no skill is left.
Skill* Resolution::TakeNextSkill() {
  while (!skillsToRun_.empty()) {
    Skill* skill = skillsToRun_.back();
    skillsToRun_.pop_back();
    const bool isRemoved = !skill->owner();  // by another skill
    if (!isRemoved) return skill;
  }
  return nullptr;
}

// Lets a skill act, and calls `nextStep` when it has finished. If the skill throws, it is removed from its
// card and the pass continues.
void Resolution::RunSkill(Skill& skill, SkillMethod method, Step nextStep) {
  nextStep_ = nextStep;
  const auto resume = [this] { (this->*nextStep_)(); };
  const auto restart = [this] {
    isRepeatRequested_ = true;
    EndPassOnceUnitsHaveFallen();
  };
  const PausedResolution resolution(mode_.game, resume, restart);
  try {
    (skill.*method)(resolution);
  } catch (...) {
    mode_.game.application.errors.report(std::current_exception());
    skill.Clear();
    resolution.continueWithNextSkill();
  }
}

void Resolution::PredebuffProcessSkills() {
  CollectSkills(ActingTime::beforeSpells);
  PredebuffSkillsStep();
}

void Resolution::PredebuffSkillsStep() {
  if (Skill* skill = TakeNextSkill()) return RunSkill(*skill, &Skill::Use, &Resolution::PredebuffSkillsStep);
  ProcessDebuf();
}

void Resolution::ProcessSkills() {
  mode_.ShowStage(DebugProcs::skills);
  CollectSkills(ActingTime::afterSpells);
  SkillsStep();
}

void Resolution::SkillsStep() {
  if (Skill* skill = TakeNextSkill()) return RunSkill(*skill, &Skill::Use, &Resolution::SkillsStep);
  ProcessCompare();
}

// The end step, the last one of a pass: lets skills finish what they have begun.
void Resolution::ProcessEndSkills() {
  mode_.ShowStage(DebugProcs::endSkills);
  endCornerRaises(mode_.game.scene, CardObjectUnit::Until::endStep);
  CollectSkills(ActingTime::afterSpells);
  for (Skill* skill : skillsToComplete_) {  // these also finish if their unit has left the board
    if (skill->owner()) runtime::addOnce(skillsToRun_, skill);
  }
  SkillsEndStep();
}

// Lets one skill finish, which then calls this function again. After the last one, the end step is repeated
// if some skills haven't finished; otherwise, this pass through the steps of the resolution ends.
void Resolution::SkillsEndStep() {
  if (Skill* skill = TakeNextSkill()) return RunSkill(*skill, &Skill::Complete, &Resolution::SkillsEndStep);
  KeepUnfinishedSkills();
  const bool mustRepeat = !skillsToComplete_.empty();
  if (mustRepeat) return ProcessEndSkills();
  EndPassOnceUnitsHaveFallen();
}

// Called when the end step has called each skill once. A skill that has finished has no owner any more. Those
// that have acted (`isUsed`), but not finished, stay in the list, and are called again.
void Resolution::KeepUnfinishedSkills() {
  for (Skill* skill : std::exchange(skillsToComplete_, {})) {
    const CardObjectUnit* owner = skill->owner();
    if (!owner) continue;
    if (skill->isUsed) {
      skillsToComplete_.push_back(skill);
    } else if (owner->isDestroyed) {
      skill->Clear();  // hasn't acted, and can't any more
    }
  }
}

bool Resolution::isSaved(const Skill& skill) const { return runtime::holds(skillsToComplete_, &skill); }

// Spells

void Resolution::ProcessDebuf() {
  mode_.ShowStage(DebugProcs::spells);
  mode_.UpdateCells();
  spellsToApply_ = mode_.game.scene.spells;
  DebufStep();
}

void Resolution::DebufStep() {
  if (spellsToApply_.empty()) return ProcessAssist();
  runtime::takeFirst(spellsToApply_)->UpdateState(mode_.game.callback([this] { DebufStep(); }));
}

// Links between neighbours

void Resolution::ProcessAssist() {
  mode_.ShowStage(DebugProcs::assists);
  mode_.UpdateCells();
  unitsToLink_.clear();
  if (mode_.game.traits().has(ASSISTS)) {
    for (const CardCell* cell : mode_.game.scene.unitCells) {
      CardObjectUnit* unit = unitOn(cell);
      if (!unit || !canBeLinked(*unit)) continue;
      const bool hasFriendBesideIt = unit->isPlayers() ? cell->influencedByPlayer : cell->influencedByEnemy;
      if (hasFriendBesideIt) unitsToLink_.push_back(unit);
    }
  }
  AssistingStep();
}

void Resolution::AssistingStep() {
  while (!unitsToLink_.empty()) {
    CardObjectUnit* unit = runtime::takeFirst(unitsToLink_);
    if (unit->isAttacked || unit->isDestroyed) continue;
    return unit->Assist(mode_.game.callback([this] { AssistingStep(); }));
  }
  ProcessSkills();
}

// Comparison of facing corners

// Finds the units that are beaten by a neighbour. Each of them is only beaten once.
std::vector<Comparison> Resolution::FindComparisons() const {
  const bool enemyWinsTies = mode_.game.traits().has(ENEMY_WINS_TIES);
  std::vector<Comparison> comparisons;
  std::vector<const CardObjectUnit*> losers;
  for (const CardCell* cell : mode_.game.scene.unitCells) {
    CardObjectUnit* attacker = unitOn(cell);
    if (!attacker || !canTakePartInFight(*attacker) || attacker->damage <= 0) continue;
    const bool winsTies = enemyWinsTies && !attacker->isPlayers();

    for (int direction = 0; direction < 4; ++direction) {
      CardObjectUnit* target = unitOn(cell->connections[direction]);
      if (!target || target->team == attacker->team || !canTakePartInFight(*target)) continue;
      if (target->isPreparedToRemove || target->hitPoints <= 0 || runtime::holds(losers, target)) continue;

      const int attackersCorner = attacker->params[direction];
      const int targetsCorner = target->params[facingCorner(direction)];
      const bool wins = attackersCorner > targetsCorner || (attackersCorner == targetsCorner && winsTies);
      if (!wins) continue;
      losers.push_back(target);
      comparisons.push_back({.me = attacker,
                             .opposite = target,
                             .myParam = attackersCorner,
                             .enemyParam = targetsCorner,
                             .myIndex = direction,
                             .enemyIndex = facingCorner(direction)});
    }
  }
  return comparisons;
}

// Compares all neighbours. CompareStep then shows the results, applies the hits, and removes the losers.
void Resolution::ProcessCompare() {
  mode_.ShowStage(DebugProcs::comparison);
  mode_.UpdateCells();
  comparisonsToApply_.clear();
  comparisonsToShow_ = FindComparisons();
  endCornerRaises(mode_.game.scene, CardObjectUnit::Until::comparison);
  const auto hasLeftBoard = [](const CardObjectUnit* unit) { return !unit->parentCell; };
  std::erase_if(mode_.CARDS_TO_DESTROY, hasLeftBoard);
  const std::size_t beatenNow = comparisonsToShow_.size();
  const std::size_t beatenBefore = mode_.CARDS_TO_DESTROY.size();  // for example by a skill
  if (beatenNow + beatenBefore == 0) return ProcessEndSkills();
  // By the rules, a pass only removes as many units as are beaten now, or else all that were beaten before.
  // If more are waiting in CARDS_TO_DESTROY, later passes remove the rest.
  removalsLeft_ = beatenNow > 0 ? beatenNow : beatenBefore;
  comparersStepTimer_.start();
}

// Called by the timer, and handles one pair or unit each time. First all pairs are shown, then all hits are
// applied, then the beaten units leave the board.
void Resolution::CompareStep() {
  if (!comparisonsToShow_.empty()) return Show(runtime::takeFirst(comparisonsToShow_));
  if (!comparisonsToApply_.empty()) return Apply(runtime::takeFirst(comparisonsToApply_));
  if (CardObjectUnit* unit = TakeUnitToDestroy()) return Destroy(*unit);
  comparersStepTimer_.reset();
  ProcessEndSkills();
}

void Resolution::Show(const Comparison& comparison) {
  ShownComparison& shown = comparisonsToApply_.emplace_back(ShownComparison{comparison, {}});
  const bool areBothOnBoard = comparison.me->parentCell && comparison.opposite->parentCell;
  if (!areBothOnBoard) return;
  const auto setData = [&](EffectComparer& effect) { effect.data = comparison; };
  shown.effect = EffectHandle(*mode_.game.CreateObject<EffectComparer>("EffectComparer", setData));
}

void Resolution::Apply(const ShownComparison& shown) {
  if (auto* effect = static_cast<EffectComparer*>(shown.effect.get())) effect->Hit();
  Hit(shown.comparison);
}

// Removes a beaten unit from the board. When no removals are left, this pass through the steps of the
// resolution ends early, without its end step. In most modes, the fallen units then request another pass.
void Resolution::Destroy(CardObjectUnit& unit) {
  unit.Defeat();
  --removalsLeft_;
  if (removalsLeft_ > 0) return;  // the timer calls CompareStep, for the next unit or the end step
  comparersStepTimer_.reset();
  const bool areOthersWaiting = !mode_.CARDS_TO_DESTROY.empty();
  if (areOthersWaiting) isRepeatRequested_ = true;  // the next pass removes them
  EndPassOnceUnitsHaveFallen();
}

void Resolution::Hit(const Comparison& comparison) {
  CardObjectUnit& winner = *comparison.me;
  CardObjectUnit& loser = *comparison.opposite;
  // A hit may take the units off their cells, but the skills still need these.
  CardCell* const winnerCell = winner.parentCell;
  CardCell* const loserCell = loser.parentCell;
  if (!loserCell) return;  // the loser has left the board in the meantime

  loser.TakeHit(&winner);
  // In modes in which the enemy wins ties, each of its victories costs it strength.
  if (mode_.game.traits().has(ENEMY_WINS_TIES) && !winner.isPlayers()) WeakenWinner(comparison);
  if (winner.skill && winner.skill->useCondition == Skill::U_HIT) winner.skill->OwnerHit(loser, loserCell);
  if (loser.skill && loser.skill->useCondition == Skill::U_TAKE_DAMAGE) {
    loser.skill->OwnerTakeDamage(winner, winnerCell);
  }
}

// Reduces the winning corner by the value of the beaten one.
void Resolution::WeakenWinner(const Comparison& comparison) {
  CardObjectUnit& winner = *comparison.me;
  winner.ReduceCorner(comparison.myIndex, comparison.enemyParam);
  EffectCornerBuff(mode_.game, winner.position(), CornerChange::drop);
  EffectDebuff(mode_.game, winner.position());
  mode_.game.sounds.PlaySound("debuff_count_new");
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
