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

void UITurnTime::Added() {
  UIComponent::Added();
  for (const int team : {0, 1}) AddSide(team);
  AddTime();
}

// Adds a bar and three lamps, which extend from the middle to the player's or the opponent's side.
void UITurnTime::AddSide(int team) {
  const double direction = team == 0 ? -1 : 1;
  const auto add = [&](const char* picture, double distance, double y) {
    auto& image = make<runtime::Image>(game.texture(picture));
    image.scaleX = direction;
    image.x = direction * distance;
    image.y = y;
    return &image;
  };
  Side& side = sides_[team];
  add("turnBarPlask", 0, plateY);
  side.bar = add("turnBar", 0, barY);
  side.bar->tint = sideColours[team];
  side.bar->visible = false;
  side.glow = add(team == 0 ? "hp_glow_inc" : "hp_glow_dec", 0, middleY);
  side.glow->center();
  side.glow->alpha = 0;
  side.glow->blendMode = runtime::BlendMode::add;
  for (std::size_t phase = 0; phase < side.lamps.size(); ++phase) {
    const double distance = firstLampX + lampPitch * static_cast<double>(phase);
    add("phase_buble_off", distance, lampY)->alpha = 0.75;
    side.lamps[phase] = add("phase_buble", distance, lampY);
    side.lamps[phase]->alpha = 0;
  }
}

void UITurnTime::AddTime() {
  auto& background = make<runtime::Image>(game.texture("timer_field"));
  background.x = -background.width() / 2;
  timeText_ = &AddText("", runtime::TextField::Style::centered(25, timeWidth, timeHeight));
  timeText_->x = -timeWidth / 2;
  timeText_->setText("00:00");  // unlike AddText, never shrinks the text
  waitingCircle_ = &make<runtime::Image>(game.texture("timer_circle")).center();
  waitingCircle_->y = middleY;
  waitingCircle_->visible = false;
}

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
  if (countdownFrom_ > 0) turnTimer.start();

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
    side.bar->scaleX = team == 0 ? -1 : 1;
    side.glow->alpha = 0;
    if (isMoving) {
      side.litLamps = std::clamp(game.mode->phase, 1, 3);  // Update lights them gradually
    } else {
      side.litLamps = 0;
      for (runtime::Image* lamp : side.lamps) lamp->alpha = 0;
    }
  }
}

void UITurnTime::Stop() {
  turnTimer.stop();
  onTimeUp_.cancel();
  if (!timeText_) return;
  timeText_->setText("");
  waitingCircle_->visible = !game.mode->isEnded;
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

void UITurnTime::Tick() {
  const double elapsedSeconds = (game.application.clock->milliseconds() - countdownBegan_) / 1000;
  secondsLeft_ = std::max(0, static_cast<int>(std::floor(countdownFrom_ - elapsedSeconds + 0.5)));
  const auto twoDigits = [](int number) { return (number < 10 ? "0" : "") + std::to_string(number); };
  timeText_->setText(twoDigits(secondsLeft_ / 60 % 60) + ":" + twoDigits(secondsLeft_ % 60));

  const bool isLimited = countdownFrom_ != 0;
  const bool isOver = secondsLeft_ == 0 || game.mode->isEnded;
  if (!isLimited || !isOver) return;
  const Done onTimeUp = std::exchange(onTimeUp_, {});  // taken first, because Stop cancels it
  Stop();
  onTimeUp();
}

void UITurnTime::Update(double seconds) {
  if (!timeText_) return;
  if (waitingCircle_->visible) waitingCircle_->rotation += 5 * seconds;
  for (Side& side : sides_) {
    for (int i = 0; i < side.litLamps; ++i) {
      side.lamps[i]->alpha = std::min(1.0, side.lamps[i]->alpha + lighting * seconds);
    }
  }
  if (!turnTimer.running()) return;
  if (secondsLeft_ <= blinkFrom) BlinkTime(seconds);
  ShrinkBar(seconds);
}

void UITurnTime::BlinkTime(double seconds) {
  const double change = isTimeFading_ ? -2 * seconds : 2 * seconds;
  timeText_->alpha = std::clamp(timeText_->alpha + change, 0.0, 1.0);
  if (timeText_->alpha == 0) isTimeFading_ = false;
  if (timeText_->alpha == 1) isTimeFading_ = true;
}

void UITurnTime::ShrinkBar(double seconds) {
  const int team = movingTeam();
  const Side& side = sides_[team];
  const double shareOfTimeLeft = countdownFrom_ > 0 ? double(secondsLeft_) / countdownFrom_ : 0;
  const double targetLength = shareOfTimeLeft * (1 - shortestBar) + shortestBar;  // from 1 to shortestBar
  const double oldLength = std::abs(side.bar->scaleX);
  const double length = oldLength + (targetLength - oldLength) * std::min(1.0, seconds);
  side.bar->scaleX = team == 0 ? -length : length;

  // The glow at the bar's end flickers. It gets brighter as the time runs out, from faintestGlow to 1.
  const double barWidth = side.bar->texture ? side.bar->texture->width() : 0;
  side.glow->x = side.bar->x + side.bar->scaleX * barWidth;
  const double brightest = 1 - shareOfTimeLeft * (1 - faintestGlow), darkest = 0.75 * brightest;
  side.glow->alpha = game.random.between(darkest, brightest);
}

}  // namespace battle
