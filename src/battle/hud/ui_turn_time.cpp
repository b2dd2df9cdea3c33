#include "battle/hud/ui_turn_time.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "battle/game.h"
#include "battle/hud/turn_bar.h"
#include "battle/mode.h"

namespace battle {

namespace {

constexpr int blinkFrom = 10;  // seconds left when the clock begins to blink
constexpr double circleY = 27, timeWidth = 130, timeHeight = 54;

}  // namespace

UITurnTime::UITurnTime(Game& game, double x, double y) : UIComponent(game, x, y), timer_(game.timers, 1000) {
  timer_.tick = [this] { Tick(); };
  setUpdatable(true);
}

// Called when the battle shows its interface.
void UITurnTime::Added() {
  UIComponent::Added();
  for (const int team : {0, 1}) bars_[team] = &make<TurnBar>(game, team);
  AddTime();
}

// Adds the remaining time, and the circle that replaces it while the clock is stopped.
void UITurnTime::AddTime() {
  auto& background = make<runtime::Image>(game.texture("timer_field"));
  background.x = -background.width() / 2;
  timeText_ = &AddText("", runtime::TextField::Style::centered(/*size=*/25, timeWidth, timeHeight));
  timeText_->x = -timeWidth / 2;
  timeText_->setText("00:00");  // set here, because AddText might shrink it to fit into its box
  waitingCircle_ = &make<runtime::Image>(game.texture("timer_circle")).center();
  waitingCircle_->y = circleY;
  waitingCircle_->visible = false;
}

// Called when the battle removes its interface.
void UITurnTime::Removed() {
  timer_.stop();
  onTimeUp_.cancel();
  bars_ = {};
  timeText_ = nullptr;
  waitingCircle_ = nullptr;
  UIComponent::Removed();
}

void UITurnTime::Start(Done onTimeUp) {
  const bool isAdded = timeText_ != nullptr;
  if (!isAdded) return onTimeUp.cancel();  // it will never be called
  onTimeUp_.cancel();                      // the previous turn's callback is no longer called
  onTimeUp_ = std::move(onTimeUp);

  // Tick calculates the remaining time from these two values. The timer only calls it every second.
  countdownFrom_ = static_cast<int>(game.session.turn_timeout);  // seconds; 0 if the turn isn't limited
  countdownBegan_ = game.application.clock->milliseconds();
  timer_.repeatCount = countdownFrom_;
  timer_.reset();
  const bool isLimited = countdownFrom_ > 0;
  if (isLimited) timer_.start();

  ShowWhoseTurnItIs();
  timeText_->alpha = 1;
  isTimeFading_ = true;
  waitingCircle_->visible = false;
  Tick();  // shows the whole time at once, or 00:00 if the turn isn't limited
}

void UITurnTime::ShowWhoseTurnItIs() {
  for (TurnBar* bar : bars_) {
    const bool isMoving = bar == &barOfMovingSide();
    if (isMoving) {
      bar->ShowTurn(game.mode->phase);
    } else {
      bar->ShowNoTurn();
    }
  }
}

TurnBar& UITurnTime::barOfMovingSide() const {
  const int team = game.mode->isPlayerTurn ? 0 : 1;
  return *bars_[team];
}

// Stops the clock without calling `onTimeUp_`. The rotating circle is shown until it starts again.
void UITurnTime::Stop() {
  timer_.stop();
  onTimeUp_.cancel();
  if (!timeText_) return;  // the clock isn't in the scene
  timeText_->setText("");
  waitingCircle_->visible = !game.mode->isEnded;  // after the battle, there is nothing to wait for
  for (TurnBar* bar : bars_) bar->HideGlow();
}

void UITurnTime::Pause() {
  timer_.stop();
  countdownFrom_ = secondsLeft_;  // Resume begins a new countdown from here
}

void UITurnTime::Resume() {
  countdownBegan_ = game.application.clock->milliseconds();
  timer_.start();
}

// Called every second, and when the clock starts. Shows the remaining time, and calls `onTimeUp_` when there
// is none left or the battle has ended.
void UITurnTime::Tick() {
  const double elapsedSeconds = (game.application.clock->milliseconds() - countdownBegan_) / 1000;
  const double exactSecondsLeft = countdownFrom_ - elapsedSeconds;
  const int roundedSecondsLeft = static_cast<int>(std::floor(exactSecondsLeft + 0.5));
  secondsLeft_ = std::max(0, roundedSecondsLeft);
  ShowTime();

  const bool isLimited = countdownFrom_ != 0;
  const bool isOver = secondsLeft_ == 0 || game.mode->isEnded;
  if (!isLimited || !isOver) return;
  const Done onTimeUp = std::exchange(onTimeUp_, {});  // taken first, because Stop cancels it
  Stop();
  onTimeUp();
}

// Shows minutes and seconds, such as "01:05".
void UITurnTime::ShowTime() {
  const auto withTwoDigits = [](int number) {
    const std::string digits = std::to_string(number);
    return number < 10 ? "0" + digits : digits;
  };
  const int minutes = secondsLeft_ / 60 % 60;
  const int seconds = secondsLeft_ % 60;
  timeText_->setText(withTwoDigits(minutes) + ":" + withTwoDigits(seconds));
}

// Called in each frame. Moves the bar, the lamps and the time.
void UITurnTime::Update(double seconds) {
  if (!timeText_) return;  // the clock isn't in the scene
  if (waitingCircle_->visible) waitingCircle_->rotation += 5 * seconds;
  for (TurnBar* bar : bars_) bar->BrightenLamps(seconds);
  if (!timer_.running()) return;
  if (secondsLeft_ <= blinkFrom) BlinkTime(seconds);
  ShrinkBar(seconds);
}

// Lets the time disappear and appear again, once in a second.
void UITurnTime::BlinkTime(double seconds) {
  const double change = isTimeFading_ ? -2 * seconds : 2 * seconds;
  timeText_->alpha = std::clamp(timeText_->alpha + change, 0.0, 1.0);
  if (timeText_->alpha == 0) isTimeFading_ = false;
  if (timeText_->alpha == 1) isTimeFading_ = true;
}

// Shortens the bar of the side whose turn it is.
void UITurnTime::ShrinkBar(double seconds) {
  double shareOfTimeLeft = 0;
  if (countdownFrom_ > 0) shareOfTimeLeft = double(secondsLeft_) / countdownFrom_;
  barOfMovingSide().Shrink(shareOfTimeLeft, seconds);
}

}  // namespace battle
