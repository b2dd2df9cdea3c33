#include "battle/hud/ui_turn_time.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "battle/game.h"
#include "battle/mode.h"

namespace battle {

namespace {

constexpr double shortestBar = 0.13;   // share of a bar that remains when the time is up
constexpr double faintestGlow = 0.13;  // opacity of the glow at the bar's end when the turn starts
constexpr int blinkFrom = 10;          // seconds left when the clock begins to blink
constexpr double lighting = 2;         // how fast a lamp lights up, per second
constexpr runtime::Rgb sideColours[] = {0x00FF00, 0xFF0000};

// Positions, from the middle of the screen's upper edge
constexpr double plateY = 10, barY = 20, middleY = 27, lampY = 40;
constexpr double firstLampX = 75, lampPitch = 28;
constexpr double timeWidth = 130, timeHeight = 54;

}  // namespace

UITurnTime::UITurnTime(Game& game, double x, double y)
    : UIComponent(game, x, y), turnTimer(game.timers, 1000) {
  turnTimer.tick = [this] { Tick(); };
  setUpdatable(true);
}

// Called when the battle shows its interface.
void UITurnTime::Added() {
  UIComponent::Added();
  for (const int team : {0, 1}) AddSide(team);
  AddTime();
}

// Adds a bar and three lamps, which extend from the middle to the player's or the opponent's side.
void UITurnTime::AddSide(int team) {
  const double direction = team == 0 ? -1 : 1;
  const auto addPicture = [&](const char* picture, double distance, double y) {
    auto& image = make<runtime::Image>(game.texture(picture));
    image.scaleX = direction;
    image.x = direction * distance;
    image.y = y;
    return &image;
  };
  Side& side = sides_[team];
  addPicture("turnBarPlask", /*distance=*/0, plateY);  // the plate behind the bar
  side.bar = addPicture("turnBar", /*distance=*/0, barY);
  side.bar->tint = sideColours[team];
  side.bar->visible = false;
  side.glow = addPicture(team == 0 ? "hp_glow_inc" : "hp_glow_dec", /*distance=*/0, middleY);
  side.glow->center();
  side.glow->alpha = 0;
  side.glow->blendMode = runtime::BlendMode::add;

  for (std::size_t phase = 0; phase < side.lamps.size(); ++phase) {
    const double distance = firstLampX + lampPitch * static_cast<double>(phase);
    runtime::Image* unlitLamp = addPicture("phase_buble_off", distance, lampY);
    unlitLamp->alpha = 0.75;
    runtime::Image* litLamp = addPicture("phase_buble", distance, lampY);
    litLamp->alpha = 0;  // Update lights it
    side.lamps[phase] = litLamp;
  }
}

// Adds the remaining time, and the circle that replaces it while the clock is stopped.
void UITurnTime::AddTime() {
  auto& background = make<runtime::Image>(game.texture("timer_field"));
  background.x = -background.width() / 2;
  timeText_ = &AddText("", runtime::TextField::Style::centered(/*size=*/25, timeWidth, timeHeight));
  timeText_->x = -timeWidth / 2;
  timeText_->setText("00:00");  // set here, because AddText might shrink it to fit into its box
  waitingCircle_ = &make<runtime::Image>(game.texture("timer_circle")).center();
  waitingCircle_->y = middleY;
  waitingCircle_->visible = false;
}

// Called when the battle removes its interface.
void UITurnTime::Removed() {
  turnTimer.stop();
  onTimeUp_.cancel();
  sides_ = {};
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
  turnTimer.repeatCount = countdownFrom_;
  turnTimer.reset();
  const bool isLimited = countdownFrom_ > 0;
  if (isLimited) turnTimer.start();

  ShowWhoseTurnItIs();
  timeText_->alpha = 1;
  isTimeFading_ = true;
  waitingCircle_->visible = false;
  Tick();  // shows the whole time at once, or 00:00 if the turn isn't limited
}

int UITurnTime::movingTeam() const { return game.mode->isPlayerTurn ? 0 : 1; }

// Shows the full bar of the side whose turn it is, and lights a lamp for each of its phases so far.
void UITurnTime::ShowWhoseTurnItIs() {
  for (int team = 0; team < 2; ++team) {
    Side& side = sides_[team];
    const bool isMoving = team == movingTeam();
    side.bar->visible = isMoving;
    side.bar->scaleX = team == 0 ? -1 : 1;  // its full length, to the left or to the right
    side.glow->alpha = 0;
    if (isMoving) {
      side.litLamps = std::clamp(game.mode->phase, 1, 3);  // Update lights them gradually
    } else {
      side.litLamps = 0;
      for (runtime::Image* lamp : side.lamps) lamp->alpha = 0;
    }
  }
}

// Stops the clock without calling `onTimeUp_`. The rotating circle is shown until it starts again.
void UITurnTime::Stop() {
  turnTimer.stop();
  onTimeUp_.cancel();
  if (!timeText_) return;  // the clock isn't in the scene
  timeText_->setText("");
  waitingCircle_->visible = !game.mode->isEnded;  // after the battle, there is nothing to wait for
  for (Side& side : sides_) side.glow->alpha = 0;
}

void UITurnTime::Pause() {
  turnTimer.stop();
  countdownFrom_ = secondsLeft_;  // Resume begins a new countdown from here
}

void UITurnTime::Resume() {
  countdownBegan_ = game.application.clock->milliseconds();  // counts on from where Pause stopped
  turnTimer.start();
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
  LightLamps(seconds);
  if (!turnTimer.running()) return;
  if (secondsLeft_ <= blinkFrom) BlinkTime(seconds);
  ShrinkBar(seconds);
}

// Lets the lamps of the current phases get brighter.
void UITurnTime::LightLamps(double seconds) {
  for (Side& side : sides_) {
    for (int i = 0; i < side.litLamps; ++i) {
      runtime::Image& lamp = *side.lamps[i];
      lamp.alpha = std::min(1.0, lamp.alpha + lighting * seconds);
    }
  }
}

// Lets the time disappear and appear again, once in a second.
void UITurnTime::BlinkTime(double seconds) {
  const double change = isTimeFading_ ? -2 * seconds : 2 * seconds;
  timeText_->alpha = std::clamp(timeText_->alpha + change, 0.0, 1.0);
  if (timeText_->alpha == 0) isTimeFading_ = false;
  if (timeText_->alpha == 1) isTimeFading_ = true;
}

void UITurnTime::ShrinkBar(double seconds) {
  const int team = movingTeam();
  const Side& side = sides_[team];
  double shareOfTimeLeft = 0;
  if (countdownFrom_ > 0) shareOfTimeLeft = double(secondsLeft_) / countdownFrom_;

  // The length follows the time gradually, because the time only changes every second.
  const double targetLength = shareOfTimeLeft * (1 - shortestBar) + shortestBar;  // from 1 to shortestBar
  const double oldLength = std::abs(side.bar->scaleX);
  const double length = oldLength + (targetLength - oldLength) * std::min(1.0, seconds);
  side.bar->scaleX = team == 0 ? -length : length;

  // The glow at the bar's end flickers. It gets brighter as the time runs out, from faintestGlow to 1.
  const double barWidth = side.bar->texture ? side.bar->texture->width() : 0;
  side.glow->x = side.bar->x + side.bar->scaleX * barWidth;
  const double brightest = 1 - shareOfTimeLeft * (1 - faintestGlow);
  const double darkest = 0.75 * brightest;
  side.glow->alpha = game.random.between(darkest, brightest);
}

}  // namespace battle
