#include "battle/ai/mind.h"

#include "battle/ai/ai.h"
#include "battle/game.h"
#include "battle/user.h"
#include "runtime/lists.h"

namespace battle {

Mind::Mind(Game& game) : game_(game), startHealth_(game.enemy.health().value_or(0)) {}

Placement Mind::Solve() {
  tried_.clear();  // in this phase, no strategy has been tried yet
  return TryNextStrategies();
}

Placement Mind::StupidMove() {
  tried_.push_back(PlaceAnyUnit);
  const Placement move = PlaceAnyUnit(look());
  if (move.isFound()) return move;
  return TryNextStrategies();
}

// Tries the strategies that haven't been tried yet, until one finds a move.
Placement Mind::TryNextStrategies() {
  const Situation situation = look();
  Strategy strategy = ChooseStrategy();
  while (strategy) {
    tried_.push_back(strategy);
    const Placement move = strategy(situation);
    if (move.isFound()) return move;
    strategy = ChooseStrategy();
  }
  return {};
}

// Returns the next strategy to try, in order of priority, or null if none is left. Draws random numbers.
Strategy Mind::ChooseStrategy() {
  const bool isFirstAttempt = tried_.empty();
  if (isFirstAttempt && chance(game_.session.stupidMoveChance)) return PlaceAnyUnit;

  // useDifficultCheck returns true at random. Golden cards are only tried as the first strategy, spells also
  // later.
  const bool canPlaySupportCards = game_.mode->phase == 1;  // only units can be played in later phases
  if (canPlaySupportCards) {
    if (isFirstAttempt && useDifficultCheck()) return TryToUseGold;
    if (!tried(TryToUseDebuff)) {
      if (!isFirstAttempt || useDifficultCheck()) return TryToUseDebuff;
    }
    if (!tried(TryToUseWeapon)) return TryToUseWeapon;
  }

  // Chance decides whether attacking is tried before or after defending.
  const bool hasTriedToDefend = tried(TryToDefend);  // without finding a move
  if (!tried(TryToAttack)) {
    if (hasTriedToDefend || useDifficultCheck()) return TryToAttack;
  }
  if (!hasTriedToDefend) {
    const bool canAssist = !isFirstAttempt && !tried(TryToAssist);
    return canAssist ? TryToAssist : TryToDefend;
  }

  const bool canAffordLoss = game_.enemy.health() != 1;  // the computer is the player's enemy
  if (canAffordLoss && !tried(TryToExchange)) return TryToExchange;
  const bool isBot = game_.ai.isFakePlayer;
  if (!isBot && !tried(DiscardWeakest)) return DiscardWeakest;
  return nullptr;
}

bool Mind::tried(Strategy strategy) const { return runtime::holds(tried_, strategy); }

bool Mind::chance(double probability) { return game_.random.RandomNumber(1) < probability; }

bool Mind::useDifficultCheck() {
  const int number = game_.random.RandomInt(/*max=*/10);
  return number < startHealth_ + 2;
}

}  // namespace battle
