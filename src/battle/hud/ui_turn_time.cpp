#include "battle/hud/ui_turn_time.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "battle/game.h"
#include "battle/mode.h"

namespace battle {

namespace {

constexpr double barRest = 0.13;  // share of a bar that remains when the time is up
constexpr int blinkFrom = 10;     // seconds left when the clock begins to blink
constexpr double lighting = 2;    // how fast a lamp lights up, per second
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
  for (int team = 0; team < 2; ++team) {
    const double outwards = team == 0 ? -1 : 1;
    Side& side = sides_[team];
    const auto add = [&](const char* picture, double x, double y) {
      auto& image = make<runtime::Image>(game.texture(picture));
      image.scaleX = outwards;
      image.x = outwards * x;
      image.y = y;
      return &image;
    };
    add("turnBarPlask", 0, plateY);
    side.bar = add("turnBar", 0, barY);
    side.bar->tint = sideColours[team];
    side.bar->visible = false;
    side.glow = add(team == 0 ? "hp_glow_inc" : "hp_glow_dec", 0, middleY);
    side.glow->center();
    side.glow->alpha = 0;
    side.glow->blendMode = runtime::BlendMode::add;
    for (std::size_t phase = 0; phase < side.lamps.size(); ++phase) {
      const double place = firstLampX + lampPitch * static_cast<double>(phase);
      add("phase_buble_off", place, lampY)->alpha = 0.75;
      side.lamps[phase] = add("phase_buble", place, lampY);
      side.lamps[phase]->alpha = 0;
    }
  }
  auto& field = make<runtime::Image>(game.texture("timer_field"));
  field.x = -field.width() / 2;
  text_ = &AddText("", runtime::TextField::Style::centered(25, timeWidth, timeHeight));
  text_->x = -timeWidth / 2;
  text_->setText("00:00");
  circle_ = &make<runtime::Image>(game.texture("timer_circle")).center();
  circle_->y = middleY;
  circle_->visible = false;
}

void UITurnTime::Removed() {
  turnTimer.stop();
  timeIsUp_.drop();
  sides_ = {};
  text_ = nullptr;
  circle_ = nullptr;
  UIComponent::Removed();
}

void UITurnTime::Start(Done timeIsUp) {
  if (!text_) return timeIsUp.drop();
  timeIsUp_.drop();
  timeIsUp_ = std::move(timeIsUp);
  maximum_ = remaining_ = static_cast<int>(game.session.turn_timeout);
  startedAt_ = game.application.clock->milliseconds();
  turnTimer.repeatCount = maximum_;
  turnTimer.reset();
  if (maximum_ > 0) turnTimer.start();

  const int mover = game.mode->isPlayerTurn ? 0 : 1;
  for (int team = 0; team < 2; ++team) {
    Side& side = sides_[team];
    side.bar->visible = team == mover;
    side.bar->scaleX = team == 0 ? -1 : 1;
    side.glow->alpha = 0;
    side.lit = team == mover ? std::clamp(game.mode->phase, 1, 3) : 0;
    if (side.lit == 0) {
      for (runtime::Image* lamp : side.lamps) lamp->alpha = 0;
    }
  }
  text_->alpha = 1;
  fades_ = true;
  circle_->visible = false;
  Tick();
}

void UITurnTime::Stop() {
  turnTimer.stop();
  timeIsUp_.drop();
  if (!text_) return;
  text_->setText("");
  circle_->visible = !game.mode->isEnded;
  for (Side& side : sides_) side.glow->alpha = 0;
}

void UITurnTime::Pause() {
  turnTimer.stop();
  maximum_ = remaining_;
}

void UITurnTime::Resume() {
  startedAt_ = game.application.clock->milliseconds();
  turnTimer.start();
}

void UITurnTime::Tick() {
  const double elapsed = game.application.clock->milliseconds() - startedAt_;
  remaining_ = std::max(0, static_cast<int>(std::floor(maximum_ - elapsed / 1000 + 0.5)));
  const auto twoDigits = [](int number) { return (number < 10 ? "0" : "") + std::to_string(number); };
  text_->setText(twoDigits(remaining_ / 60 % 60) + ":" + twoDigits(remaining_ % 60));

  if (maximum_ == 0 || (remaining_ > 0 && !game.mode->isEnded)) return;
  const Done timeIsUp = std::exchange(timeIsUp_, {});
  Stop();
  timeIsUp();
}

void UITurnTime::Update(double seconds) {
  if (!text_) return;
  if (circle_->visible) circle_->rotation += 5 * seconds;
  for (Side& side : sides_) {
    for (int i = 0; i < side.lit; ++i) {
      side.lamps[i]->alpha = std::min(1.0, side.lamps[i]->alpha + lighting * seconds);
    }
  }
  if (!turnTimer.running()) return;
  if (remaining_ <= blinkFrom) {
    text_->alpha = std::clamp(text_->alpha + (fades_ ? -2 : 2) * seconds, 0.0, 1.0);
    if (text_->alpha == 0 || text_->alpha == 1) fades_ = text_->alpha == 1;
  }
  Shrink(seconds);
}

void UITurnTime::Shrink(double seconds) {
  const int mover = game.mode->isPlayerTurn ? 0 : 1;
  const Side& side = sides_[mover];
  const double left = share() * (1 - barRest), length = std::abs(side.bar->scaleX);
  side.bar->scaleX = (mover == 0 ? -1 : 1) * (length + (left + barRest - length) * std::min(1.0, seconds));
  side.glow->x = side.bar->x + side.bar->scaleX * (side.bar->texture ? side.bar->texture->width() : 0);
  side.glow->alpha = game.random.RandomNumber(1 - left, 0.75 - 0.75 * left);
}

}  // namespace battle
