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

// Called when the battle starts. The message stays hidden until `Show`.
void UINextTurnMessage::Added() {
  UIComponent::Added();
  // The band is translucent, so that the board behind it stays visible.
  auto& band = make<runtime::Image>(game.texture("pixel_black_alpha")).center();
  band.setWidth(4 * Game::screenBaseWidth);
  band.setHeight(bandHeight);
  band.y = bandY;
  const runtime::TexturePtr ornament = game.texture("msgbox_decor_bottom1");
  if (ornament) {
    AddEdge(Edge::upper, *ornament, band.width());
    AddEdge(Edge::lower, *ornament, band.width());
  }

  runtime::TextField::Style turnStyle;
  turnStyle.size = 50;
  turnStyle.align = runtime::Align::center;
  turnStyle.verticalAlign = runtime::VerticalAlign::bottom;
  turnStyle.boxWidth = messageWidth;
  turnStyle.boxHeight = turnHeight;
  turnText_ = &AddText("", turnStyle);  // `Show` places it

  runtime::TextField::Style phaseStyle;
  phaseStyle.size = 40;
  phaseStyle.color = 0xCCCCCC;
  phaseStyle.align = runtime::Align::center;
  phaseStyle.boxWidth = messageWidth;
  phaseText_ = &AddText("", phaseStyle);
  phaseText_->setPosition({-messageWidth / 2, phaseY});
  StageResized();
}

// Draws the ornament in the middle of one edge of the band, without its rounded ends. Lines connect it with
// the ends of the band. They are the ornament's first and last column of pixels, stretched:
//   |<- left line ->|<- ornament ->|<- right line ->|
void UINextTurnMessage::AddEdge(Edge edge, const runtime::Texture& ornament, double bandWidth) {
  auto& container = make<runtime::Container>();
  if (edge == Edge::upper) {
    container.y = bandY - bandHeight / 2;
  } else {
    container.y = bandY + bandHeight / 2;
    container.scaleY = -1;  // upside down
  }

  const auto addPartOfPicture = [&](double x, double width) -> runtime::Image& {
    const runtime::Rectangle part{x, 0, width, ornament.height()};
    const auto texture = std::make_shared<runtime::Texture>(ornament, part);
    return container.make<runtime::Image>(texture).center();
  };
  constexpr double roundedEnd = 20;
  const double ornamentWidth = ornament.width() - 2 * roundedEnd;
  const double firstColumn = roundedEnd;
  const double lastColumn = firstColumn + ornamentWidth - 1;
  addPartOfPicture(firstColumn, ornamentWidth);
  auto& leftLine = addPartOfPicture(firstColumn, /*width=*/1);
  auto& rightLine = addPartOfPicture(lastColumn, /*width=*/1);

  // Distances from the middle of the band
  const double lineStart = ornamentWidth / 2;
  const double lineEnd = bandWidth / 2;
  const double lineCentre = (lineStart + lineEnd) / 2;
  leftLine.setWidth(lineEnd - lineStart);
  leftLine.x = -lineCentre;
  rightLine.setWidth(lineEnd - lineStart);
  rightLine.x = lineCentre;
}

// Called when the battle removes its interface.
void UINextTurnMessage::Removed() {
  sweepOutLater_.cancel();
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

  const bool hasTwoLines = !phaseText.empty();
  turnText_->setText(turnText);
  turnText_->setColor(color);
  turnText_->setPosition({-messageWidth / 2, hasTwoLines ? turnY : onlyLineY});
  phaseText_->setText(phaseText);

  state_ = State::sweepingIn;
  sweepOutLater_ = runtime::DelayedCall(game.timers, milliseconds, [this] { state_ = State::sweepingOut; });
  StageResized();
  scaleX = widestStretch * game.screenScaleFactor;  // Update shrinks it to the normal width
  alpha = 0;
  visible = true;
  setUpdatable(true);
}

// Called in each frame while the message is shown.
void UINextTurnMessage::Update(double seconds) {
  if (!game.mode->isStarted) return;
  const double share = std::min(1.0, sweepRate * seconds);  // of the remaining change of the width
  if (state_ == State::sweepingIn) SweepIn(share);
  if (state_ == State::sweepingOut) SweepOut(share);
}

// Returns 0 at the widest stretch, which is 10, and 0.9 at the normal width.
double UINextTurnMessage::alphaWhileStretched() const { return std::max(0.0, 1 - 0.1 * scaleX); }

// Called in each frame until the message sweeps out. Shrinks it to its normal width.
void UINextTurnMessage::SweepIn(double share) {
  const double finalScale = game.screenScaleFactor;
  scaleX += (finalScale - scaleX) * share;
  const bool hasArrived = scaleX <= finalScale + 0.01;
  if (hasArrived) {
    scaleX = finalScale;
    alpha = 1;
  } else {
    alpha = alphaWhileStretched();
  }
}

// Called in each frame when the message has been shown long enough. Stretches it and lets it disappear.
void UINextTurnMessage::SweepOut(double share) {
  // The message would never quite reach a target of widestStretch, so the target is beyond it.
  constexpr double target = widestStretch + 1;
  scaleX += (target - scaleX) * share;
  alpha = alphaWhileStretched();
  if (scaleX >= widestStretch) Hide();
}

void UINextTurnMessage::Hide() {
  state_ = State::hidden;
  visible = false;
  setUpdatable(false);
  const Done onHidden = std::exchange(onHidden_, {});  // taken first, because the call may show a new message
  onHidden();
}

// Called when the size of the screen changes. Places the message in the middle.
void UINextTurnMessage::StageResized() {
  setScale(game.screenScaleFactor);
  setPosition(screenCentre());
}

}  // namespace battle
