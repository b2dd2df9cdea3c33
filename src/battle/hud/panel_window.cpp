#include "battle/hud/panel_window.h"

#include <algorithm>
#include <cmath>

#include "battle/game.h"
#include "battle/hud/gui.h"
#include "battle/sound_manager.h"

namespace battle {

PanelWindow::PanelWindow(Game& game, double initialZoom) : Window(game), zoom_(initialZoom) {
  isCollidable = true;  // taps don't reach what is behind it
  setUpdatable(true);
}

void PanelWindow::Added() {
  Window::Added();
  game.sounds.PlaySound("element_swing");
  darkness_ = AddDarkness();
  backdrop = &make<runtime::Container>();
  panel_ = Add(game.make<UIComponent>());
  PanelWindow::StageResized();
}

void PanelWindow::Removed() {
  panel_ = nullptr;
  backdrop = nullptr;
  darkness_ = nullptr;
  Window::Removed();
}

runtime::Point PanelWindow::screenMiddle() const { return {game.screenWidth / 2.0, game.screenHeight / 2.0}; }

void PanelWindow::StageResized() {
  if (!panel_) return;
  panel_->setPosition(screenMiddle());
  backdrop->setPosition(screenMiddle());
  panel_->setScale(zoom_ * game.screenScaleFactor);
  panel_->alpha = (2 - zoom_) / zoom_;  // becomes opaque while the zoom approaches 1
  CoverScreen(*darkness_);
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
  AddImage("msgbox_header_pad3", 0, -210);
}

void PanelWindow::AddFrame(double height) {
  constexpr double width = 800, halfCorner = 45;  // half the size of a corner's picture
  AddImage("msbox_back_800x420", 0, 0).setHeight(height);
  constexpr int left = -1, right = 1, upper = -1, lower = 1;
  const auto addOrnament = [&](int edge) {
    AddImage("msgbox_decor_bottom1", 0, edge * height / 2).scaleY = -edge;
  };
  const auto addCorner = [&](int side, int edge) {
    const double x = side * (width / 2 - halfCorner), y = edge * (height / 2 - halfCorner);
    auto& corner = AddImage("msgbox_decor_corner1", x, y);
    corner.scaleX = -side;
    corner.scaleY = -edge;
  };
  // This order is visible: at the bottom, the ornament covers the left corner, but not the right one.
  addOrnament(upper);
  for (const int edge : {upper, lower}) addCorner(left, edge);
  addOrnament(lower);
  for (const int edge : {upper, lower}) addCorner(right, edge);
}

void PanelWindow::AddTitle(const std::string& title, const TitleStyle& style, runtime::Container& container) {
  constexpr double height = 60;
  const double width = style.maximumWidth;
  AddText(title, runtime::TextField::Style::centered(style.size, width, height, style.color), &container)
      .setPosition({-width / 2, style.y - height / 2});
}

UIButton* PanelWindow::AddCloseButton(std::function<void()> close, double y, const char* word) {
  auto* button = game.make<UIButtonVariantB>(0, y);
  button->setScale(0.7);
  button->buttonText = game.Text(word);
  button->callback = std::move(close);
  return AddButton(button);
}

// Movement

void PanelWindow::FlyOut() {
  isLeaving_ = true;
  setUpdatable(true);
}

void PanelWindow::Update(double seconds) {
  if (!panel_) return;
  if (isLeaving_) return MoveToCorner(seconds);
  constexpr double shrinkingRate = 5;  // share of the remaining zoom, per second
  zoom_ += (1 - zoom_) * std::min(1.0, shrinkingRate * seconds);
  // Within 0.2% of the final size at 60 frames per second. Longer frames end the movement a little earlier.
  const bool isSettled = std::abs(zoom_ - 1) <= 0.1 * seconds;
  if (isSettled) zoom_ = 1;
  StageResized();  // applies the zoom
  if (!isSettled) return;
  setUpdatable(false);
  Settled();
}

// Moves the panel towards the upper left corner of the screen, at (0, 0), where it is closed.
void PanelWindow::MoveToCorner(double seconds) {
  const double stepShare = std::min(1.0, 10 * seconds);  // a sixth of the way at 60 frames per second
  const runtime::Point place = panel_->position();
  const double distance = place.length();
  if (distance > 0) {
    // A straight way would reduce both coordinates by `stepShare`. The factor place.x / distance reduces the
    // smaller one less, so the panel flies on a curve: at (800, 600), x by 0.8 and y by 0.6 of `stepShare`.
    panel_->x -= place.x * place.x / distance * stepShare;
    panel_->y -= place.y * place.y / distance * stepShare;
  }
  const double remainingShare = panel_->position().length() / screenMiddle().length();
  panel_->setScale(remainingShare * game.screenScaleFactor);
  alpha = remainingShare;
  // The steps get smaller and never reach the corner, so the flight ends when a sixth of the way is left.
  const bool isNearCorner = remainingShare < stepShare;
  if (isNearCorner) game.gui.CloseWindow(this);
}

}  // namespace battle
