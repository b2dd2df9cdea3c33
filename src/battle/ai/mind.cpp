#include "battle/ai/mind.h"

#include <algorithm>

#include "battle/ai/ai.h"
#include "battle/game.h"
#include "battle/user.h"
#include "runtime/lists.h"

namespace battle {

struct Mind::Step {
  Strategy strategy;
  bool (*isDue)(Mind& mind);
};

// The strategies, in order of priority. The next one is the first that hasn't been tried yet and whose
// condition is true. Support cards are only played in the first phase.
// clang-format off
const Mind::Step Mind::steps[] = {
    // strategy      when
    {PlaceAnyUnit,   [](Mind& mind) { return mind.isFirstAttempt() && mind.chance(mind.game_.session.stupidMoveChance); }},
    {TryToUseGold,   [](Mind& mind) { return mind.isFirstPhase() && mind.isFirstAttempt() && mind.useDifficultCheck(); }},
    {TryToUseDebuff, [](Mind& mind) { return mind.isFirstPhase() && (!mind.isFirstAttempt() || mind.useDifficultCheck()); }},
    {TryToUseWeapon, [](Mind& mind) { return mind.isFirstPhase(); }},
    {TryToAttack,    [](Mind& mind) { return mind.tried(TryToDefend) || mind.useDifficultCheck(); }},
    {TryToExchange,  [](Mind& mind) { return mind.tried(TryToDefend) && mind.game_.enemy.health != 1; }},
    {TryToAssist,    [](Mind& mind) { return !mind.isFirstAttempt() && !mind.tried(TryToDefend); }},
    {TryToDefend,    [](Mind&) { return true; }},
    {DiscardWeakest, [](Mind& mind) { return !mind.game_.ai.isFakePlayer; }},
};
// clang-format on

Mind::Mind(Game& game) : game_(game), startHealth_(game.enemy.health.value_or(0)) {}

Placement Mind::Solve() {
  tried_.clear();  // in this phase, no strategy has been tried yet
  return TryNextStrategies();
}

Placement Mind::StupidMove() {
  tried_.push_back(PlaceAnyUnit);
  const Placement move = PlaceAnyUnit(look());
  return move.isFound() ? move : TryNextStrategies();
}

// Tries the strategies that haven't been tried yet, until one finds a move.
Placement Mind::TryNextStrategies() {
  const Situation situation = look();
  const auto isNext = [&](const Step& step) { return !tried(step.strategy) && step.isDue(*this); };
  for (;;) {
    const auto step = std::ranges::find_if(steps, isNext);
    if (step == std::end(steps)) return {};
    tried_.push_back(step->strategy);
    const Placement move = step->strategy(situation);
    if (move.isFound()) return move;
  }
}

bool Mind::tried(Strategy strategy) const { return runtime::holds(tried_, strategy); }

bool Mind::isFirstPhase() const { return game_.mode->phase == 1; }

bool Mind::chance(double probability) { return game_.random.RandomNumber(1) < probability; }

bool Mind::useDifficultCheck() { return game_.random.RandomInt(10) < startHealth_ + 2; }

}  // namespace battle
