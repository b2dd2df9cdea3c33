#include "battle/ai/mind.h"

#include "battle/ai/ai.h"
#include "battle/game.h"
#include "battle/user.h"
#include "runtime/lists.h"

namespace battle {

Mind::Mind(Game& game) : game_(game), startHealth_(game.enemy.health().value_or(0)) {}

Placement Mind::Solve() {
  tried_.clear();
  const Situation situation = look();
  const Placement move = Try(chooseFirstStrategy(), situation);
  return move.isFound() ? move : TryRemainingStrategies(situation);
}

Placement Mind::StupidMove() {
  const Situation situation = look();
  const Placement move = Try(PlaceAnyUnit, situation);
  return move.isFound() ? move : TryRemainingStrategies(situation);
}

Placement Mind::PlaceUnit(CardObjectUnit* preferredUnit) const {
  const Situation situation = look();
  const Placement preferredMove = situation.placeAnywhere(preferredUnit);
  if (preferredMove.isFound()) return preferredMove;
  CardObjectUnit* anyUnit = situation.pickRandom(situation.placeableUnits());
  return situation.placeAnywhere(anyUnit);
}

Situation Mind::look() const {
  game_.mode->UpdateCells();  // lets each cell find its present neighbours
  return {game_, startHealth_};
}

Placement Mind::Try(Strategy strategy, const Situation& situation) {
  tried_.push_back(strategy);
  return strategy(situation);
}

Placement Mind::TryRemainingStrategies(const Situation& situation) {
  while (const Strategy strategy = chooseNextStrategy()) {
    const Placement move = Try(strategy, situation);
    if (move.isFound()) return move;
  }
  return {};
}

// Choosing a strategy

// The first strategy of a phase is left to chance. Golden cards are only played by this choice.
Strategy Mind::chooseFirstStrategy() {
  const bool isStupid = game_.random.RandomNumber(1) < game_.session.stupidMoveChance;
  if (isStupid) return PlaceAnyUnit;

  if (canPlaySupportCards()) {
    if (useDifficultCheck()) return TryToUseGold;
    return useDifficultCheck() ? TryToUseDebuff : TryToUseWeapon;
  }
  return useDifficultCheck() ? TryToAttack : TryToDefend;
}

// The other strategies follow in a fixed order: spells and weapons, assisting, defending, attacking,
// exchanging and discarding units. Only attacking can come earlier by chance, before assisting or defending.
// Returns null if none is left.
Strategy Mind::chooseNextStrategy() {
  if (canPlaySupportCards()) {
    if (!hasTried(TryToUseDebuff)) return TryToUseDebuff;
    if (!hasTried(TryToUseWeapon)) return TryToUseWeapon;
  }

  const bool canAttack = !hasTried(TryToAttack);
  if (!hasTried(TryToDefend)) {
    if (canAttack && useDifficultCheck()) return TryToAttack;
    return hasTried(TryToAssist) ? TryToDefend : TryToAssist;
  }
  if (canAttack) return TryToAttack;

  const bool canAffordLoss = game_.enemy.health() != 1;  // the computer is the player's enemy
  if (canAffordLoss && !hasTried(TryToExchange)) return TryToExchange;
  const bool isBot = game_.ai.isFakePlayer;
  if (!isBot && !hasTried(DiscardWeakest)) return DiscardWeakest;
  return nullptr;
}

// Only units can be played in the later phases of a turn.
bool Mind::canPlaySupportCards() const { return game_.mode->phase == 1; }

bool Mind::hasTried(Strategy strategy) const { return runtime::holds(tried_, strategy); }

bool Mind::useDifficultCheck() {
  const int number = game_.random.RandomInt(/*max=*/10);
  return number < startHealth_ + 2;
}

}  // namespace battle
