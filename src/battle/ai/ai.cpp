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
  hasPlayed_ = false;
  canSandEmote = true;
  isMoveWaitingForEmote_ = false;
  mind_ = std::make_unique<Mind>(game_);
  const auto onEmoteShown = [this] {
    canSandEmote = false;  // until the player's next turn
    if (isMoveWaitingForEmote_) Solve();
  };
  talk_ = std::make_unique<SmallTalk>(game_, onEmoteShown);
}

void AI::Clear() {
  delayedMove_.cancel();
  talk_.reset();
  mind_.reset();
}

void AI::AnswerToEmote(int emote) {
  if (canSandEmote && talk_) talk_->AnswerToEmote(emote);
}

// Deciding

void AI::StartSolve() {
  if (isDisabled || !mind_) return;
  isMoveWaitingForEmote_ = talk_->delaysMove();
  if (isMoveWaitingForEmote_) return;  // Solve is called after the emote
  talk_->MaybeCommentOnHealth();
  Solve();
}

void AI::Solve() {
  isMoveWaitingForEmote_ = false;
  PlayAfterPause(mind_->Solve());
}

void AI::StupidMove() {
  if (!mind_) return;  // the battle hasn't begun, or has ended
  PlayAfterPause(mind_->StupidMove());
}

// Playing
//
// Each move is played by PlayAfterPause, SafeUseCard and UseCard. If it has become impossible during the
// pause, another move is chosen, and played in the same way.

// Plays the move. Bots first pretend to think. The card in the target cell may change meanwhile, so
// SafeUseCard compares it with the current one.
void AI::PlayAfterPause(const Placement& move) {
  const CardObject* expectedTarget = move.targetCell ? move.targetCell->childCard : nullptr;
  const bool isBot = isFakePlayer;
  if (!isBot) return SafeUseCard(move, expectedTarget);

  const int pause = thinkingTime(/*hasIdea=*/move.isFound());
  const auto playMove = [this, move, expectedTarget] { SafeUseCard(move, expectedTarget); };
  delayedMove_ = runtime::DelayedCall(game_.timers, pause, playMove);
}

// Returns how long a bot pretends to think, in milliseconds. This depends on the time limit for a turn.
int AI::thinkingTime(bool hasIdea) const {
  RandomNumbers& random = game_.random;
  const double timeLimit = game_.session.turn_timeout * 1000.0;
  const int shortest = 2000;
  const int medium = static_cast<int>(0.058333 * timeLimit);  // 3.5 of 60 seconds
  const int longest = static_cast<int>(0.33333 * timeLimit);  // 20 of 60 seconds
  if (!hasIdea) return random.wholeBetween(longest / 2, longest);

  const bool isFast = random.RandomNumber(1) < 0.8;
  const int usualMinimum = isFast ? shortest : medium;
  const int usualMaximum = isFast ? medium : longest;
  // For its first move, and in the later phases of each turn, a bot takes less than the usual time.
  const bool isQuickPhase = !hasPlayed_ || game_.mode->phase > 1;
  if (isQuickPhase) return random.wholeBetween(usualMinimum / 2, usualMinimum);
  return random.wholeBetween(usualMinimum, usualMaximum);
}

// Plays the move if it is still possible, otherwise another one. During a bot's pause, the card may have left
// the hand, and the card in the target cell may have changed. `move` is a copy, because another pause
// destroys the callback of this one.
void AI::SafeUseCard(Placement move, const CardObject* expectedTarget) {
  if (game_.mode->isEnded) return;
  CardObject* card = move.enemyCard;  // the computer's own card; the computer is the player's enemy
  const bool isInHand = card && card->parentHub;
  const bool isStillPossible = isInHand && move.targetCell->childCard == expectedTarget;
  if (isStillPossible) return UseCard(move);

  auto* unit = isInHand ? dynamic_cast<CardObjectUnit*>(card) : nullptr;
  const bool isSupportCard = isInHand && !unit;
  if (isSupportCard) return StupidMove();
  const bool hasPlayerLost = game_.user.health() <= 0;
  if (hasPlayerLost) return game_.mode->NextTurn();  // ends the battle
  PlaceUnitOrGiveUp(/*preferredUnit=*/unit);
}

// Places this unit, or another one if it is null or doesn't fit anywhere. The computer gives up if it can't
// place any unit, or has no health left.
void AI::PlaceUnitOrGiveUp(CardObjectUnit* preferredUnit) {
  const Placement move = mind_->PlaceUnit(preferredUnit);
  const bool hasLost = !move.isFound() || game_.enemy.health() <= 0;
  if (hasLost) return game_.mode->GiveUp();
  UseCard(move);
}

void AI::UseCard(const Placement& move) {
  hasPlayed_ = true;
  game_.mode->UseCard(move);
}

}  // namespace battle
