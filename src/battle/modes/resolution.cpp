#include "battle/modes/resolution.h"

#include "battle/board/scene.h"
#include "battle/cards/action.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_spell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/game.h"
#include "battle/hud/debug_procs.h"
#include "battle/mode_traits.h"
#include "battle/modes/mode_base.h"
#include "battle/skills/rules.h"
#include "runtime/lists.h"

namespace battle {

namespace {

// Neighbouring units of one side can be linked, which makes both stronger.
bool canBeLinked(const CardObjectUnit& unit) {
  const bool isBeaten = unit.isAttacked;  // but still on the board
  const bool isProtected = unit.isImmune || unit.HasAction(Action::FROZEN);
  return unit.visible && unit.links.canAssist && !isBeaten && !isProtected;
}

}  // namespace

Resolution::Resolution(ModeBase& mode)
    : mode_(mode),
      fights_(
          mode.game, /*onNoneBeaten=*/[this] { ProcessEndSkills(); },
          /*onLimitReached=*/[this] { EndPassAfterRemovals(); }) {}

// A pass, from its start to its end

void Resolution::Start() {
  if (isRunning()) {
    isRepeatRequested_ = true;
    return;
  }
  state_ = State::runningSteps;
  CountDownLastingEffects();
  PredebuffProcessSkills();  // calls the next step when it has finished
}

// Some effects last for several passes, such as a freeze. Removes those that are over.
void Resolution::CountDownLastingEffects() {
  std::vector<TurnCounter> remainingCounters;
  for (TurnCounter& counter : mode_.EFFECTS_COUNTERS) {
    --counter.left;
    // Calls the effect, which decides whether it continues.
    const int passesLeft = counter.left;
    const bool continues = counter.NextTurn(passesLeft);
    if (continues) remainingCounters.push_back(counter);
  }
  mode_.EFFECTS_COUNTERS = remainingCounters;
}

// Called at the end of a pass, which may be before its last step.
void Resolution::EndPassOnceUnitsHaveFallen() {
  state_ = State::waitingForFallingUnits;
  FinishIfDone();
}

// Called at the end of a pass, and again when a beaten unit has left the board.
void Resolution::FinishIfDone() {
  if (state_ != State::waitingForFallingUnits || isAnyoneFalling()) return;
  state_ = State::idle;
  if (isRepeatRequested_) {
    isRepeatRequested_ = false;
    Start();
  } else {
    mode_.EndCalcs();  // lets the battle continue
  }
}

bool Resolution::isAnyoneFalling() const {
  for (const CardObjectUnit* unit : mode_.game.scene.units) {
    if (unit->isFalling()) return true;
  }
  return false;
}

// Called at the teardown. No further step follows.
void Resolution::Clear() {
  state_ = State::idle;
  isRepeatRequested_ = false;
  fights_.Clear();
  skillsToRun_.clear();
  skillsToComplete_.clear();
  spellsToApply_.clear();
  unitsToLink_.clear();
}

// Skills: the unit that was placed last acts first

// Fills `skillsToRun_` with the skills that act at this time.
void Resolution::CollectSkills(ActingTime time) {
  mode_.UpdateCells();  // skills read which units and spells are around a cell
  skillsToRun_.clear();
  for (const CardObjectUnit* unit : mode_.game.scene.units) {
    Skill* skill = unit->skill.get();
    const bool hasSkill = skill && skill->owner();  // a skill that has ended has no owner
    if (!hasSkill) continue;
    const bool canAct = unit->parentCell && !unit->HasAction(Action::FROZEN);
    if (canAct && actsAt(time, *unit)) skillsToRun_.push_back(skill);
  }
}

// Skills with U_DEBUFF act before the spells, those with U_ASSIST never, and all others after the spells.
bool Resolution::actsAt(ActingTime time, const CardObjectUnit& unit) {
  const Skill::Condition condition = unit.skill->settings.useCondition;
  if (condition == Skill::U_ASSIST) return false;
  const bool isBeforeSpells = condition == Skill::U_DEBUFF;
  if (time == ActingTime::afterSpells) return !isBeforeSpells;

  // By the rules, ghosts (beaten units that haunt the board) don't act before the spells.
  const bool isGhost = unit.HasAction(Action::GHOST);
  return isBeforeSpells && !isGhost;
}

// Takes the last skill of `skillsToRun_`. Returns null if no skill is left.
Skill* Resolution::TakeNextSkill() {
  while (!skillsToRun_.empty()) {
    Skill* skill = skillsToRun_.back();
    skillsToRun_.pop_back();
    const bool isRemoved = !skill->owner();  // by another skill
    if (!isRemoved) return skill;
  }
  return nullptr;
}

// Lets a skill act by its function `method`, which is Use or Complete. Calls `nextStep` when it has finished.
// If the skill throws, it is removed from its card and the pass continues.
void Resolution::RunSkill(Skill& skill, SkillMethod method, Step nextStep) {
  nextStep_ = nextStep;
  // The skill calls one of these two functions, possibly after an animation.
  const auto resume = [this] { (this->*nextStep_)(); };
  const auto restart = [this] {  // ends this pass early, and begins another one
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

// Lets those skills act that come before the spells.
void Resolution::PredebuffProcessSkills() {
  CollectSkills(ActingTime::beforeSpells);
  PredebuffSkillsStep();
}

// Lets one skill act. When it has finished, this function is called again.
void Resolution::PredebuffSkillsStep() {
  Skill* skill = TakeNextSkill();
  if (skill) {
    RunSkill(*skill, &Skill::Use, /*nextStep=*/&Resolution::PredebuffSkillsStep);
  } else {
    ProcessDebuf();
  }
}

// Lets the other skills act, after the spells.
void Resolution::ProcessSkills() {
  mode_.ShowStageToDevelopers(DebugProcs::skills);
  CollectSkills(ActingTime::afterSpells);
  SkillsStep();
}

// Lets one skill act. When it has finished, this function is called again.
void Resolution::SkillsStep() {
  Skill* skill = TakeNextSkill();
  if (skill) {
    RunSkill(*skill, &Skill::Use, /*nextStep=*/&Resolution::SkillsStep);
  } else {
    ProcessCompare();
  }
}

// The end step, the last one of a pass: lets skills finish what they have begun.
void Resolution::ProcessEndSkills() {
  mode_.ShowStageToDevelopers(DebugProcs::endSkills);
  for (CardObjectUnit* unit : mode_.game.scene.units) unit->EndCornerRaises(CardObjectUnit::Until::endStep);
  CollectSkills(ActingTime::afterSpells);   // chosen as in ProcessSkills
  for (Skill* skill : skillsToComplete_) {  // also those whose unit has left the board
    const bool hasEnded = !skill->owner();
    if (!hasEnded) runtime::addOnce(skillsToRun_, skill);
  }
  SkillsEndStep();
}

// Lets one skill finish, which then calls this function again. After the last one, the end step is repeated
// if some skills haven't finished; otherwise, this pass through the steps of the resolution ends.
void Resolution::SkillsEndStep() {
  Skill* skill = TakeNextSkill();
  if (skill) return RunSkill(*skill, &Skill::Complete, /*nextStep=*/&Resolution::SkillsEndStep);

  KeepUnfinishedSkills();
  const bool mustRepeat = !skillsToComplete_.empty();
  if (mustRepeat) return ProcessEndSkills();
  EndPassOnceUnitsHaveFallen();
}

// Called when the end step has called each skill once. Skills that have acted, but haven't ended yet, stay in
// the list and are called again.
void Resolution::KeepUnfinishedSkills() {
  const std::vector<Skill*> skills = skillsToComplete_;
  skillsToComplete_.clear();
  for (Skill* skill : skills) {
    const CardObjectUnit* owner = skill->owner();
    const bool hasEnded = owner == nullptr;
    if (hasEnded) continue;
    const bool hasActed = skill->isUsed();
    if (hasActed) {
      skillsToComplete_.push_back(skill);
    } else if (owner->isDestroyed) {
      skill->Clear();  // can't act any more
    }
  }
}

bool Resolution::isSaved(const Skill& skill) const { return runtime::holds(skillsToComplete_, &skill); }

// Spells

// Lets the spells weaken the units in their reach.
void Resolution::ProcessDebuf() {
  mode_.ShowStageToDevelopers(DebugProcs::spells);
  mode_.UpdateCells();
  spellsToApply_ = mode_.game.scene.spells;
  DebufStep();
}

// Applies one spell. When it has weakened its units, this function is called again.
void Resolution::DebufStep() {
  if (spellsToApply_.empty()) return ProcessAssist();
  CardObjectSpell* spell = runtime::takeFirst(spellsToApply_);
  const auto applyNextSpell = [this] { DebufStep(); };
  spell->UpdateState(mode_.game.callback(applyNextSpell));
}

// Links between neighbours

// Links neighbouring units of one side, which makes them stronger.
void Resolution::ProcessAssist() {
  mode_.ShowStageToDevelopers(DebugProcs::assists);
  mode_.UpdateCells();  // finds each cell's neighbours, for FindUnitsToLink
  unitsToLink_.clear();
  const bool areUnitsLinked = mode_.game.traits().has(ASSISTS);  // not in all modes
  if (areUnitsLinked) unitsToLink_ = FindUnitsToLink();
  AssistingStep();
}

// Returns the units that have a neighbour of their own side.
std::vector<CardObjectUnit*> Resolution::FindUnitsToLink() const {
  std::vector<CardObjectUnit*> units;
  for (const CardCell* cell : mode_.game.scene.unitCells) {
    CardObjectUnit* unit = unitOn(cell);
    if (!unit || !canBeLinked(*unit)) continue;
    const bool hasFriendBesideIt = unit->isPlayers() ? cell->influencedByPlayer : cell->influencedByEnemy;
    if (hasFriendBesideIt) units.push_back(unit);
  }
  return units;
}

// Links one unit to its neighbours. When the links are shown, this function is called again.
void Resolution::AssistingStep() {
  while (!unitsToLink_.empty()) {
    CardObjectUnit* unit = runtime::takeFirst(unitsToLink_);
    const bool hasFallen = unit->isAttacked || unit->isDestroyed;  // in the meantime
    if (hasFallen) continue;
    const auto linkNextUnit = [this] { AssistingStep(); };
    return unit->links.Assist(mode_.game.callback(linkNextUnit));
  }
  ProcessSkills();
}

// Fights

// Lets neighbouring units of different sides fight.
void Resolution::ProcessCompare() {
  mode_.ShowStageToDevelopers(DebugProcs::comparison);
  mode_.UpdateCells();
  fights_.Begin();
}

// Called when the fights have removed as many units as one pass may remove. The pass then has no end step. In
// most modes, the fallen units request another pass.
void Resolution::EndPassAfterRemovals() {
  const bool areOthersWaiting = !mode_.CARDS_TO_DESTROY.empty();
  if (areOthersWaiting) isRepeatRequested_ = true;  // the next pass removes them
  EndPassOnceUnitsHaveFallen();
}

}  // namespace battle
