#include "battle/hud/ui_next_turn_message.h"

#include <algorithm>
#include <utility>

#include "battle/game.h"
#include "battle/mode.h"

namespace battle {

namespace {

constexpr double sweep = 10;  // easing rate, per second
constexpr double widestStretch = 10;

constexpr double bandHeight = 160, bandY = -10;  // a band that separates the texts from the board
constexpr double messageWidth = 900, turnHeight = 70;
constexpr double turnY = -80, phaseY = 10;  // upper edges of the two lines
constexpr double onlyLineY = bandY - turnHeight / 2;

}  // namespace

UINextTurnMessage::UINextTurnMessage(Game& game, double x, double y) : UIComponent(game, x, y) {
  pausable = true;
  visible = false;
}

void UINextTurnMessage::Added() {
  UIComponent::Added();
  // The band is translucent, so that the board behind it stays visible.
  auto& band = make<runtime::Image>(game.texture("pixel_black_alpha")).center();
  band.setWidth(4 * Game::screenBaseWidth);
  band.setHeight(bandHeight);
  band.y = bandY;
  if (const auto edge = game.texture("msgbox_decor_bottom1")) AddEdges(edge, band.width());
  using runtime::Align, runtime::VerticalAlign;
  turn_ = &AddText("", {.size = 50,
                        .align = Align::center,
                        .verticalAlign = VerticalAlign::bottom,
                        .boxWidth = messageWidth,
                        .boxHeight = turnHeight});
  phase_ = &AddText("", {.size = 40, .color = 0xCCCCCC, .align = Align::center, .boxWidth = messageWidth});
  phase_->setPosition({-messageWidth / 2, phaseY});
  StageResized();
}

// Draws the ornament along the upper and lower edge of the band, without its rounded ends. Its first and last
// columns are stretched to the edges of the screen.
void UINextTurnMessage::AddEdges(const runtime::TexturePtr& ornament, double width) {
  constexpr double bar = 20;  // width of a rounded end, which is cut off
  for (const int side : {-1, 1}) {
    auto& line = make<runtime::Container>();
    line.y = bandY + side * bandHeight / 2;
    line.scaleY = -side;
    const auto add = [&](double from, double to) -> runtime::Image& {
      const runtime::Rectangle part{from, 0, to - from, ornament->height()};
      return line.make<runtime::Image>(std::make_shared<runtime::Texture>(*ornament, part)).center();
    };
    const double end = ornament->width() - bar, half = end - ornament->width() / 2;
    add(bar, end);
    for (const int way : {-1, 1}) {
      auto& reach = way < 0 ? add(bar, bar + 1) : add(end - 1, end);
      reach.setWidth(width / 2 - half);
      reach.x = way * (width / 2 + half) / 2;
    }
  }
}

void UINextTurnMessage::Removed() {
  hold_.cancel();
  shown_.drop();
  turn_ = phase_ = nullptr;
  UIComponent::Removed();
}

void UINextTurnMessage::Show(const std::string& turnText, const std::string& phaseText, runtime::Rgb color,
                             double milliseconds, Done shown) {
  if (!turn_) return shown.drop();
  shown_.drop();
  shown_ = std::move(shown);
  turn_->setText(turnText);
  turn_->setColor(color);
  turn_->setPosition({-messageWidth / 2, phaseText.empty() ? onlyLineY : turnY});
  phase_->setText(phaseText);
  shows_ = true;
  hold_ = runtime::DelayedCall(game.timers, milliseconds, [] {});
  StageResized();
  scaleX = widestStretch * game.screenScaleFactor;
  alpha = 0;
  visible = true;
  setUpdatable(true);
}

void UINextTurnMessage::Update(double seconds) {
  if (!game.mode->isStarted || !shows_) return;
  const double step = std::min(1.0, sweep * seconds);
  if (hold_.pending()) {
    scaleX += (game.screenScaleFactor - scaleX) * step;
    if (scaleX <= game.screenScaleFactor + 0.01) scaleX = game.screenScaleFactor;
    alpha = scaleX == game.screenScaleFactor ? 1 : std::max(0.0, 1 - 0.1 * scaleX);
    return;
  }
  scaleX += (widestStretch + 1 - scaleX) * step;
  alpha = std::max(0.0, 1 - 0.1 * scaleX);
  if (scaleX < widestStretch) return;
  shows_ = false;
  visible = false;
  setUpdatable(false);
  std::exchange(shown_, {})();
}

void UINextTurnMessage::StageResized() {
  setScale(game.screenScaleFactor);
  setPosition(screenCentre());
}

}  // namespace battle
