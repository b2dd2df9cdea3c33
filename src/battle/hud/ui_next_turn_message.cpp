#include "battle/hud/ui_next_turn_message.h"

#include <algorithm>
#include <utility>

#include "battle/game.h"
#include "battle/mode.h"

namespace battle {

namespace {

// The message appears by shrinking from a stretched width, and disappears by being stretched again.
constexpr double sweepRate = 10;  // easing rate, per second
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
  if (const auto ornament = game.texture("msgbox_decor_bottom1")) AddEdges(ornament, band.width());
  using runtime::Align, runtime::VerticalAlign;
  turnText_ = &AddText("", {.size = 50,
                            .align = Align::center,
                            .verticalAlign = VerticalAlign::bottom,
                            .boxWidth = messageWidth,
                            .boxHeight = turnHeight});
  phaseText_ =
      &AddText("", {.size = 40, .color = 0xCCCCCC, .align = Align::center, .boxWidth = messageWidth});
  phaseText_->setPosition({-messageWidth / 2, phaseY});
  StageResized();
}

// Draws the ornament in the middle of the band's upper and lower edge, without its rounded ends. Lines
// connect it with the ends of the band. They are the ornament's first and last column of pixels, stretched:
//   |<- left line ->|<- ornament ->|<- right line ->|
void UINextTurnMessage::AddEdges(const runtime::TexturePtr& ornament, double bandWidth) {
  constexpr double roundedEnd = 20;
  const double ornamentWidth = ornament->width() - 2 * roundedEnd;
  const double firstColumn = roundedEnd, lastColumn = firstColumn + ornamentWidth - 1;
  const double lineStart = ornamentWidth / 2, lineEnd = bandWidth / 2;  // distances from the middle
  constexpr int upper = -1, lower = 1, left = -1, right = 1;
  for (const int edge : {upper, lower}) {
    auto& container = make<runtime::Container>();
    container.y = bandY + edge * bandHeight / 2;
    container.scaleY = -edge;  // upside down at the lower edge
    const auto addPartOfPicture = [&](double x, double width) -> runtime::Image& {
      const runtime::Rectangle part{x, 0, width, ornament->height()};
      return container.make<runtime::Image>(std::make_shared<runtime::Texture>(*ornament, part)).center();
    };
    addPartOfPicture(firstColumn, ornamentWidth);
    for (const int side : {left, right}) {
      auto& line = addPartOfPicture(side == left ? firstColumn : lastColumn, /*width=*/1);
      line.setWidth(lineEnd - lineStart);
      line.x = side * (lineEnd + lineStart) / 2;  // its centre
    }
  }
}

void UINextTurnMessage::Removed() {
  timeUntilSweepOut_.cancel();
  onHidden_.cancel();
  turnText_ = phaseText_ = nullptr;
  UIComponent::Removed();
}

void UINextTurnMessage::Show(const std::string& turnText, const std::string& phaseText, runtime::Rgb color,
                             double milliseconds, Done onHidden) {
  const bool isAdded = turnText_ != nullptr;
  if (!isAdded) return onHidden.cancel();  // it will never be called
  onHidden_.cancel();                      // of the message that this one replaces
  onHidden_ = std::move(onHidden);
  turnText_->setText(turnText);
  turnText_->setColor(color);
  turnText_->setPosition({-messageWidth / 2, phaseText.empty() ? onlyLineY : turnY});
  phaseText_->setText(phaseText);
  isShowing_ = true;
  // The call does nothing. Update only checks whether it is still pending, and hides the message afterwards.
  timeUntilSweepOut_ = runtime::DelayedCall(game.timers, milliseconds, /*call=*/[] {});
  StageResized();
  scaleX = widestStretch * game.screenScaleFactor;  // Update shrinks it to the normal width
  alpha = 0;
  visible = true;
  setUpdatable(true);
}

void UINextTurnMessage::Update(double seconds) {
  if (!game.mode->isStarted || !isShowing_) return;
  const double share = std::min(1.0, sweepRate * seconds);
  if (timeUntilSweepOut_.pending()) {
    SweepIn(share);
  } else {
    SweepOut(share);
  }
}

void UINextTurnMessage::SweepIn(double share) {
  const double finalScale = game.screenScaleFactor;
  scaleX += (finalScale - scaleX) * share;
  if (scaleX <= finalScale + 0.01) scaleX = finalScale;
  alpha = scaleX == finalScale ? 1 : std::max(0.0, 1 - 0.1 * scaleX);  // 0 at the widest stretch, 10
}

void UINextTurnMessage::SweepOut(double share) {
  // The message would never quite reach a target of widestStretch, so the target is beyond it.
  scaleX += (widestStretch + 1 - scaleX) * share;
  alpha = std::max(0.0, 1 - 0.1 * scaleX);  // 0 at the widest stretch, 10
  if (scaleX < widestStretch) return;
  isShowing_ = false;
  visible = false;
  setUpdatable(false);
  const Done onHidden = std::exchange(onHidden_, {});
  onHidden();
}

void UINextTurnMessage::StageResized() {
  setScale(game.screenScaleFactor);
  setPosition(screenCentre());
}

}  // namespace battle
