#include "battle/hud/turn_bar.h"

#include <algorithm>

#include "battle/colors.h"
#include "battle/game.h"

namespace battle {

namespace {

constexpr double shortestBar = 0.13;   // share of a bar that remains when the time is up
constexpr double faintestGlow = 0.13;  // opacity of the glow at the bar's end when the turn starts
constexpr double lighting = 2;         // how fast a lamp lights up, per second

// Positions, from the middle of the screen's upper edge
constexpr double plateY = 10, barY = 20, glowY = 27, lampY = 40;
constexpr double firstLampX = 75, lampPitch = 28;

}  // namespace

TurnBar::TurnBar(Game& game, int team) : game_(game) {
  const bool isPlayers = team == 0;
  if (isPlayers) scaleX = -1;                   // the pictures show the opponent's half
  AddPicture("turnBarPlask", /*x=*/0, plateY);  // the plate behind the bar
  bar_ = &AddPicture("turnBar", /*x=*/0, barY);
  bar_->tint = isPlayers ? green : red;
  bar_->visible = false;
  glow_ = &AddPicture(isPlayers ? "hp_glow_inc" : "hp_glow_dec", /*x=*/0, glowY).center();
  glow_->alpha = 0;
  glow_->blendMode = runtime::BlendMode::add;

  for (std::size_t phase = 0; phase < lamps_.size(); ++phase) {
    const double lampX = firstLampX + lampPitch * static_cast<double>(phase);
    AddPicture("phase_buble_off", lampX, lampY).alpha = 0.75;
    lamps_[phase] = &AddPicture("phase_buble", lampX, lampY);
    lamps_[phase]->alpha = 0;  // BrightenLamps lights it
  }
}

runtime::Image& TurnBar::AddPicture(const char* picture, double x, double y) {
  auto& image = make<runtime::Image>(game_.texture(picture));
  image.setPosition({x, y});
  return image;
}

void TurnBar::ShowTurn(int phase) {
  bar_->visible = true;
  bar_->scaleX = 1;  // its full length
  glow_->alpha = 0;
  litLamps_ = std::clamp(phase, 1, static_cast<int>(lamps_.size()));  // BrightenLamps lights them gradually
}

void TurnBar::ShowNoTurn() {
  bar_->visible = false;
  glow_->alpha = 0;
  litLamps_ = 0;
  for (runtime::Image* lamp : lamps_) lamp->alpha = 0;
}

void TurnBar::HideGlow() { glow_->alpha = 0; }

void TurnBar::BrightenLamps(double seconds) {
  for (int i = 0; i < litLamps_; ++i) {
    runtime::Image& lamp = *lamps_[i];
    lamp.alpha = std::min(1.0, lamp.alpha + lighting * seconds);
  }
}

void TurnBar::Shrink(double shareOfTimeLeft, double seconds) {
  // The length follows the time gradually, because the time only changes every second.
  const double targetLength = shareOfTimeLeft * (1 - shortestBar) + shortestBar;  // from 1 to shortestBar
  bar_->scaleX += (targetLength - bar_->scaleX) * std::min(1.0, seconds);

  // The glow at the bar's end flickers. It gets brighter as the time runs out, from faintestGlow to 1.
  const double barWidth = bar_->texture ? bar_->texture->width() : 0;
  glow_->x = bar_->scaleX * barWidth;
  const double brightest = 1 - shareOfTimeLeft * (1 - faintestGlow);
  const double darkest = 0.75 * brightest;
  glow_->alpha = game_.random.between(darkest, brightest);
}

}  // namespace battle
