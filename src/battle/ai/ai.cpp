#include "battle/ai/ai.h"

#include "battle/ai/mind.h"
#include "battle/ai/small_talk.h"
#include "battle/game.h"
#include "battle/mode.h"
#include "battle/user.h"

namespace battle {

AI::AI(Game& game) : game_(game) {}
AI::~AI() = default;

void AI::Init() {
  isSolving_ = false;
  isFirstTurn_ = canSandEmote = true;
  mind_ = std::make_unique<Mind>(game_);
  talk_ = std::make_unique<SmallTalk>(game_, [this] {
    if (isSolving_) Solve();
  });
}

void AI::Clear() {
  move_.cancel();
  talk_.reset();
  mind_.reset();
}

void AI::AnswerToEmote(int emote) {
  if (canSandEmote && talk_) talk_->AnswerToEmote(emote);
}

// Deciding

void AI::StartSolve() {
  if (isDisabled || !mind_) return;
  isSolving_ = true;
  if (talk_->isEmoting()) return;
  talk_->MaybeCommentOnHealth();
  Solve();
}

void AI::Solve() {
  isSolving_ = false;
  Move(mind_->Solve());
}

void AI::StupidMove() {
  if (mind_) Move(mind_->StupidMove());
}

// Playing

void AI::Move(const Placement& move) {
  const CardObject* target = move.targetCell ? move.targetCell->childCard : nullptr;
  if (!isFakePlayer) return SafeUseCard(move, target);
  move_ = runtime::DelayedCall(game_.timers, thinkingTime(move.enemyCard),
                               [this, move, target] { SafeUseCard(move, target); });
}

// Returns how long a bot pretends to think, in milliseconds. This depends on the time limit for a turn.
int AI::thinkingTime(bool hasIdea) const {
  FMath& random = game_.random;
  const int shortest = 2000;
  const int medium = static_cast<int>(game_.session.turn_timeout * 58.333);
  const int longest = static_cast<int>(game_.session.turn_timeout * 333.33);
  if (!hasIdea) return random.RandomInt(longest, longest / 2);
  const bool isFast = random.RandomNumber(1) < 0.8;
  const int from = isFast ? shortest : medium, to = isFast ? medium : longest;
  return isFirstTurn_ || game_.mode->phase > 1 ? random.RandomInt(from, from / 2)
                                               : random.RandomInt(to, from);
}

// Plays the move if it is still possible, otherwise any unit. During a bot's pause, the card may have left
// the hand, and the card in the target cell may have changed.
void AI::SafeUseCard(Placement move, const CardObject* target) {
  Mode& mode = *game_.mode;
  if (mode.isEnded) return;
  const bool isInHand = move.enemyCard && move.enemyCard->parentHub;
  if (!isInHand || move.targetCell->childCard != target) {
    auto* unit = isInHand ? dynamic_cast<CardObjectUnit*>(move.enemyCard) : nullptr;
    if (isInHand && !unit) return StupidMove();
    if (game_.user.health <= 0) return mode.NextTurn();  // ends the battle, since the player has lost

    const Situation situation = mind_->look();
    move = situation.placeAnywhere(unit);
    if (!move.enemyCard) move = situation.placeAnywhere(situation.pickRandom(situation.placeableUnits()));
    if (!move.enemyCard || game_.enemy.health <= 0) return mode.GiveUp();
  }
  isFirstTurn_ = false;
  mode.UseCard(nullptr, move);
}

}  // namespace battle
