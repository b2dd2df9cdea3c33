/*
 * Polls once a second, with a one-shot timer that restarts itself, for the flag that the lobby's
 * answer sets.
 */
#include "battle/modes/acknowledgement.h"

#include <utility>

#include "battle/game.h"

namespace battle {

namespace {

constexpr double checkInterval = 1000;  // milliseconds
// The count is compared before it is raised: the first tick sees 0, the 90th sees 89 and reports
// the loss.
constexpr int maxSecondsToWait = 89;

}  // namespace

Acknowledgement::Acknowledgement(Game& game, std::function<void()> onReceived, std::function<void()> onLost)
    : game_(game),
      onReceived_(std::move(onReceived)),
      onLost_(std::move(onLost)),
      waitingTimer_(game.timers, checkInterval, /*repeatCount=*/1, [this] { WaitingTimerComplete(); }) {}

void Acknowledgement::Expect() {
  isReceived_ = false;
  secondsWaited_ = 0;
}

Lobby::Commands::AnswerCallback Acknowledgement::callback() {
  // A failed request leaves the flag false, so waiting for it ends in onLost like a missing
  // answer.
  const auto onAnswer = [this](bool success) { isReceived_ = success; };
  return game_.lobby.MakeCallback<bool>(onAnswer);
}

void Acknowledgement::Wait() { waitingTimer_.start(); }

// Called after each second of waiting.
void Acknowledgement::WaitingTimerComplete() {
  waitingTimer_.reset();
  if (isReceived_) return onReceived_();
  if (secondsWaited_ >= maxSecondsToWait) return onLost_();
  ++secondsWaited_;
  waitingTimer_.start();
}

void Acknowledgement::Clear() { waitingTimer_.reset(); }

}  // namespace battle
