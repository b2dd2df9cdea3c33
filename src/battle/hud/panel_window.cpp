#include "battle/hud/panel_window.h"

#include <algorithm>
#include <cmath>

#include "battle/game.h"
#include "battle/hud/gui.h"
#include "battle/sound_manager.h"

namespace battle {

// The panel becomes opaque while its zoom approaches 1.
static double opacityAt(double zoom) { return (2 - zoom) / zoom; }

// Returns a step from this place towards the upper left corner of the screen, at (0, 0). The longer
// coordinate shrinks by a larger share than the other one, so that several steps form a curve. At (800, 600),
// x shrinks by 0.8 and y by 0.6 of `share`.
static runtime::Point stepToCorner(runtime::Point place, double share) {
  const double distance = place.length();
  if (distance == 0) return {};
  return {-place.x * place.x / distance * share, -place.y * place.y / distance * share};
}

PanelWindow::PanelWindow(Game& game, double initialZoom) : Window(game), zoom_(initialZoom) {
  isCollidable = true;  // taps don't reach what is behind it
  setUpdatable(true);
}

// Called when the window opens. Adds the dark background and an empty panel, which subclasses fill.
void PanelWindow::Added() {
  Window::Added();
  game.sounds.PlaySound("element_swing");
  AddDarkness();
  backdrop = &make<runtime::Container>();
  panel_ = Add(game.make<UIComponent>());
  panel_->alpha = opacityAt(zoom_);
  PanelWindow::StageResized();  // places the panel; subclasses aren't ready for their own version yet
}

// Called when the window has been closed.
void PanelWindow::Removed() {
  panel_ = nullptr;
  backdrop = nullptr;
  Window::Removed();
}

runtime::Point PanelWindow::screenMiddle() const { return {game.screenWidth / 2.0, game.screenHeight / 2.0}; }

// Called when the size of the screen or the zoom has changed.
void PanelWindow::StageResized() {
  Window::StageResized();
  if (!panel_) return;
  panel_->setPosition(screenMiddle());
  backdrop->setPosition(screenMiddle());
  backdrop->setScale(game.screenScaleFactor);
  panel_->setScale(zoom_ * game.screenScaleFactor);
}

// Parts

runtime::Image& PanelWindow::AddImage(const char* picture, double x, double y, double scale) {
  auto& image = panel_->make<runtime::Image>(game.texture(picture)).center();
  image.setPosition({x, y});
  image.setScale(scale);
  return image;
}

void PanelWindow::AddBody() {
  AddFrame(/*height=*/420);
  AddImage("msgbox_header_pad3", /*x=*/0, /*y=*/-210);  // the plate for the title
}

void PanelWindow::AddFrame(double height) {
  auto& background = AddImage("msbox_back_800x420", /*x=*/0, /*y=*/0);
  background.setHeight(height);

  // This order is visible: at the bottom, the ornament covers the left corner, but not the right one.
  const double top = -height / 2, bottom = height / 2;
  AddOrnament(top);
  AddCorner(Side::left, top);
  AddCorner(Side::left, bottom);
  AddOrnament(bottom);
  AddCorner(Side::right, top);
  AddCorner(Side::right, bottom);
}

// Adds an ornament in the middle of the frame's upper or lower edge.
void PanelWindow::AddOrnament(double edgeY) {
  auto& ornament = AddImage("msgbox_decor_bottom1", /*x=*/0, edgeY);
  const bool isUpperEdge = edgeY < 0;
  if (!isUpperEdge) ornament.scaleY = -1;  // upside down
}

// Adds the ornament of one of the four corners.
void PanelWindow::AddCorner(Side side, double edgeY) {
  constexpr double frameWidth = 800;
  constexpr double halfCorner = 45;  // half the size of the picture, whose centre is placed
  const double distanceFromMiddle = frameWidth / 2 - halfCorner;
  const bool isLeft = side == Side::left, isUpper = edgeY < 0;
  const double x = isLeft ? -distanceFromMiddle : distanceFromMiddle;
  const double y = isUpper ? edgeY + halfCorner : edgeY - halfCorner;
  auto& corner = AddImage("msgbox_decor_corner1", x, y);
  // The picture shows the upper left corner. The others are its mirror images.
  corner.scaleX = isLeft ? 1 : -1;
  corner.scaleY = isUpper ? 1 : -1;
}

// Adds a title that is centred at `style.y`.
void PanelWindow::AddTitle(const std::string& title, const TitleStyle& style, runtime::Container& container) {
  constexpr double height = 60;
  const double width = style.maximumWidth;
  const auto centered = runtime::TextField::Style::centered(style.size, width, height, style.color);
  runtime::TextField& text = AddText(title, centered, &container);  // smaller if it is too long for the box
  text.setPosition({-width / 2, style.y - height / 2});
}

// Adds a button that calls `close`. `word` is the key of its text in the TextBank.
UIButton* PanelWindow::AddCloseButton(std::function<void()> close, double y, const char* word) {
  auto* button = game.make<UIButtonVariantB>(/*x=*/0, y);
  button->setScale(0.7);
  button->buttonText = game.Text(word);
  button->callback = std::move(close);
  return AddButton(button);
}

// Movement

void PanelWindow::FlyOut() {
  isLeaving_ = true;
  setUpdatable(true);  // lets Update move the panel
}

// Called in each frame while the panel is moving.
void PanelWindow::Update(double seconds) {
  if (!panel_) return;
  if (isLeaving_) {
    MoveToCorner(seconds);
  } else {
    ShrinkIntoPlace(seconds);
  }
}

// Lets the zoom approach 1. Calls `Settled` when it is reached.
void PanelWindow::ShrinkIntoPlace(double seconds) {
  constexpr double shrinkingRate = 5;  // share of the remaining zoom, per second
  const double share = std::min(1.0, shrinkingRate * seconds);
  zoom_ += (1 - zoom_) * share;
  // Within 0.2% of the final size at 60 frames per second. Longer frames end the movement a little earlier.
  const bool isSettled = std::abs(zoom_ - 1) <= 0.1 * seconds;
  if (isSettled) zoom_ = 1;
  panel_->alpha = opacityAt(zoom_);
  StageResized();  // applies the zoom
  if (!isSettled) return;

  setUpdatable(false);
  Settled();
}

// Moves the panel towards the upper left corner of the screen. It gets smaller and fainter on its way, and
// the window is closed when it has almost arrived.
void PanelWindow::MoveToCorner(double seconds) {
  const double stepShare = std::min(1.0, 10 * seconds);  // a sixth of the way at 60 frames per second
  panel_->setPosition(panel_->position() + stepToCorner(panel_->position(), stepShare));

  const double remainingDistance = panel_->position().length();
  const double wholeDistance = screenMiddle().length();
  const double remainingShare = remainingDistance / wholeDistance;
  panel_->setScale(remainingShare * game.screenScaleFactor);
  alpha = remainingShare;
  // The steps get smaller and never reach the corner, so the flight ends when one step's share of the way is
  // left.
  const bool isNearCorner = remainingShare < stepShare;
  if (isNearCorner) game.gui.CloseWindow(this);
}

}  // namespace battle
