#include "battle/modes/fights.h"

#include <utility>

#include "battle/board/scene.h"
#include "battle/cards/action.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/game.h"
#include "battle/mode.h"
#include "battle/mode_traits.h"
#include "battle/skills/rules.h"
#include "battle/sound_manager.h"
#include "runtime/lists.h"

namespace battle {

namespace {

constexpr double comparerStep = 500;  // milliseconds

bool canFight(const CardObjectUnit& unit) {
  const bool isBeaten = unit.isAttacked || unit.isDestroyed;  // waits for its defeat, or is falling already
  return unit.visible && !isBeaten && !unit.isImmune && !unit.HasAction(Action::FROZEN);
}

bool canAttack(const CardObjectUnit& unit) { return canFight(unit) && unit.damage > 0; }

bool canBeBeaten(const CardObjectUnit& unit) {
  const bool isLeaving = unit.isPreparedToRemove;  // a skill is taking it off the board
  const bool hasLife = unit.hitPoints > 0;         // false for ghosts, which can't be beaten again
  return canFight(unit) && !isLeaving && hasLife;
}

// Compares the corners with which the two units face each other. `direction` leads from `me` to `opposite`.
Comparison compareCorners(CardObjectUnit& me, CardObjectUnit& opposite, int direction) {
  Comparison comparison;
  comparison.me = &me;
  comparison.opposite = &opposite;
  comparison.myIndex = direction;
  comparison.enemyIndex = facingCorner(direction);
  comparison.myParam = me.params[comparison.myIndex];
  comparison.enemyParam = opposite.params[comparison.enemyIndex];
  return comparison;
}

}  // namespace

Fights::Fights(Game& game, std::function<void()> onNoneBeaten, std::function<void()> onLimitReached)
    : game_(game),
      onNoneBeaten_(std::move(onNoneBeaten)),
      onLimitReached_(std::move(onLimitReached)),
      stepTimer_(game.timers, comparerStep, /*repeatCount=*/0, [this] { CompareStep(); }) {}

// Called at the teardown.
void Fights::Clear() {
  stepTimer_.reset();
  comparisonsToShow_.clear();
  comparisonsToApply_.clear();
}

// Compares all neighbours. CompareStep then shows the results, applies the hits, and removes the losers.
void Fights::Begin() {
  comparisonsToApply_.clear();
  comparisonsToShow_ = FindComparisons();
  for (CardObjectUnit* unit : game_.scene.units) unit->EndCornerRaises(CardObjectUnit::Until::comparison);

  const auto hasLeftBoard = [](const CardObjectUnit* unit) { return !unit->parentCell; };
  std::erase_if(beatenUnits(), hasLeftBoard);
  const std::size_t numLosers = comparisonsToShow_.size();
  const std::size_t beatenBefore = beatenUnits().size();  // for example by a skill
  if (numLosers + beatenBefore == 0) return onNoneBeaten_();

  // As many units leave the board as lose these fights. Those that were beaten before come first, so some
  // losers may have to wait for the next fights. Without any fight, all that were beaten before leave.
  removalsLeft_ = numLosers > 0 ? numLosers : beatenBefore;
  stepTimer_.start();
}

// Finds the units that are beaten by a neighbour. Each of them is only beaten once.
std::vector<Comparison> Fights::FindComparisons() const {
  std::vector<Comparison> comparisons;
  std::vector<const CardObjectUnit*> losers;
  for (const CardCell* cell : game_.scene.unitCells) {
    CardObjectUnit* attacker = unitOn(cell);
    if (!attacker || !canAttack(*attacker)) continue;

    for (int direction = 0; direction < 4; ++direction) {
      CardObjectUnit* target = unitOn(cell->connections[direction]);
      if (!target || target->team == attacker->team) continue;
      const bool isBeatenAlready = runtime::holds(losers, target);
      if (isBeatenAlready || !canBeBeaten(*target)) continue;

      const Comparison comparison = compareCorners(*attacker, *target, direction);
      if (!isWon(comparison)) continue;
      losers.push_back(target);
      comparisons.push_back(comparison);
    }
  }
  return comparisons;
}

// Whether `me` beats `opposite`: the higher corner wins.
bool Fights::isWon(const Comparison& comparison) const {
  const bool isTie = comparison.myParam == comparison.enemyParam;
  if (!isTie) return comparison.myParam > comparison.enemyParam;
  const bool enemyWinsTies = game_.traits().has(ENEMY_WINS_TIES);  // otherwise nobody does
  return enemyWinsTies && !comparison.me->isPlayers();
}

// Called by the timer, and handles one pair or unit each time. First all pairs are shown, then all hits are
// applied, then the beaten units leave the board.
void Fights::CompareStep() {
  if (!comparisonsToShow_.empty()) {
    const Comparison comparison = runtime::takeFirst(comparisonsToShow_);
    return Show(comparison);
  }
  if (!comparisonsToApply_.empty()) {
    const ShownComparison comparison = runtime::takeFirst(comparisonsToApply_);
    return Apply(comparison);
  }
  CardObjectUnit* beatenUnit = TakeUnitToDestroy();
  if (beatenUnit) return Destroy(*beatenUnit);

  stepTimer_.reset();
  onNoneBeaten_();
}

// Shows the corners of both units, unless one of them has left the board in the meantime.
void Fights::Show(const Comparison& comparison) {
  comparisonsToApply_.push_back({comparison, /*effect=*/{}});
  const bool areBothOnBoard = comparison.me->parentCell && comparison.opposite->parentCell;
  if (!areBothOnBoard) return;

  const auto setData = [&](EffectComparer& effect) { effect.data = comparison; };
  auto* effect = game_.CreateObject<EffectComparer>("EffectComparer", setData);
  comparisonsToApply_.back().effect = EffectHandle(*effect);
}

// Breaks the loser's corner on the screen, and then applies the hit.
void Fights::Apply(const ShownComparison& shown) {
  auto* effect = static_cast<EffectComparer*>(shown.effect.get());  // null if it has ended or wasn't shown
  if (effect) effect->Hit();
  Hit(shown.comparison);
}

// Removes a beaten unit from the board.
void Fights::Destroy(CardObjectUnit& unit) {
  unit.Defeat();
  --removalsLeft_;
  if (removalsLeft_ > 0) return;  // the timer calls CompareStep again, which removes the next unit, if any
  stepTimer_.reset();
  onLimitReached_();
}

// The winner hits the loser, and the skills of both may react.
void Fights::Hit(const Comparison& comparison) {
  CardObjectUnit& winner = *comparison.me;
  CardObjectUnit& loser = *comparison.opposite;
  // A hit may take the units off their cells, but the skills still need these.
  CardCell* const winnerCell = winner.parentCell;
  CardCell* const loserCell = loser.parentCell;
  if (!loserCell) return;  // the loser has left the board in the meantime

  loser.TakeHit(&winner);
  // In modes in which the enemy wins ties, each of its victories costs it strength.
  const bool costsStrength = game_.traits().has(ENEMY_WINS_TIES) && !winner.isPlayers();
  if (costsStrength) WeakenWinner(comparison);

  const bool reactsToVictory = winner.skill && winner.skill->settings.useCondition == Skill::U_HIT;
  if (reactsToVictory) winner.skill->OwnerHit(loser, loserCell);
  const bool reactsToDefeat = loser.skill && loser.skill->settings.useCondition == Skill::U_TAKE_DAMAGE;
  if (reactsToDefeat) loser.skill->OwnerTakeDamage(winner, winnerCell);
}

// Reduces the winning corner by the value of the beaten one.
void Fights::WeakenWinner(const Comparison& comparison) {
  CardObjectUnit& winner = *comparison.me;
  winner.ReduceCorner(comparison.myIndex, comparison.enemyParam);
  EffectCornerBuff(game_, winner.position(), CornerChange::drop);
  EffectDebuff(game_, winner.position());
  game_.sounds.PlaySound("debuff_count_new");
}

// Units that were hit, by these fights or by a skill, and still have to leave the board. TakeHit adds them.
std::vector<CardObjectUnit*>& Fights::beatenUnits() const { return game_.mode->CARDS_TO_DESTROY; }

// Returns the next beaten unit, or null if none is left.
CardObjectUnit* Fights::TakeUnitToDestroy() {
  while (!beatenUnits().empty()) {
    CardObjectUnit* unit = runtime::takeFirst(beatenUnits());
    const bool isOnBoard = unit->parentCell != nullptr;
    if (isOnBoard) return unit;  // the others have been removed in the meantime
  }
  return nullptr;
}

}  // namespace battle
