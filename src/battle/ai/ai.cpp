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
  isFirstTurn_ = true;
  canSandEmote = true;             // can send an emote, to answer the player's next one
  isMoveWaitingForEmote_ = false;  // set by StartSolve if the bot is about to show an emote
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
  isMoveWaitingForEmote_ = talk_->isEmoting();
  if (isMoveWaitingForEmote_) return;  // Solve is called after the emote
  talk_->MaybeCommentOnHealth();
  Solve();
}

// Chooses a move and plays it.
void AI::Solve() {
  isMoveWaitingForEmote_ = false;
  const Placement move = mind_->Solve();
  Move(move);
}

void AI::StupidMove() {
  if (!mind_) return;  // the battle hasn't begun, or has ended
  const Placement move = mind_->StupidMove();
  Move(move);
}

// Playing

// Plays the move. Bots first pretend to think. Because the card in the target cell may change meanwhile,
// SafeUseCard compares it with the current one.
void AI::Move(const Placement& move) {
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
  const bool isQuickPhase = isFirstTurn_ || game_.mode->phase > 1;
  if (isQuickPhase) return random.wholeBetween(usualMinimum / 2, usualMinimum);
  return random.wholeBetween(usualMinimum, usualMaximum);
}

// Plays the move if it is still possible, otherwise any unit. During a bot's pause, the card may have left
// the hand, and the card in the target cell may have changed.
void AI::SafeUseCard(Placement move, const CardObject* expectedTarget) {
  if (game_.mode->isEnded) return;
  CardObject* cardToPlay = move.enemyCard;  // the computer's own card; the computer is the player's enemy
  const bool isInHand = cardToPlay && cardToPlay->parentHub;
  const bool isStillPossible = isInHand && move.targetCell->childCard == expectedTarget;
  if (isStillPossible) {
    UseCard(move);
  } else {
    UseAnyUnit(/*preferredCard=*/isInHand ? cardToPlay : nullptr);
  }
}

// Plays the preferred card if it is a unit that fits somewhere, otherwise any unit. Ends the battle if one
// side has no health left, or if no unit can be placed.
void AI::UseAnyUnit(CardObject* preferredCard) {
  auto* preferredUnit = dynamic_cast<CardObjectUnit*>(preferredCard);
  const bool isSupportCard = preferredCard && !preferredUnit;
  if (isSupportCard) return StupidMove();  // chooses a unit instead
  const bool hasPlayerLost = game_.user.health() <= 0;
  if (hasPlayerLost) return game_.mode->NextTurn();  // ends the battle

  const Placement move = placeAnyUnit(preferredUnit);
  const bool hasComputerLost = !move.isFound() || game_.enemy.health() <= 0;
  if (hasComputerLost) return game_.mode->GiveUp();
  UseCard(move);
}

void AI::UseCard(const Placement& move) {
  isFirstTurn_ = false;
  game_.mode->UseCard(move);
}

// Places the preferred unit, or another one if it is null or doesn't fit anywhere.
Placement AI::placeAnyUnit(CardObjectUnit* preferredUnit) const {
  const Situation situation = mind_->look();
  const Placement preferredMove = situation.placeAnywhere(preferredUnit);
  if (preferredMove.isFound()) return preferredMove;
  CardObjectUnit* anyUnit = situation.pickRandom(situation.placeableUnits());
  return situation.placeAnywhere(anyUnit);
}

}  // namespace battle
