#include "battle/hud/panel_window.h"

#include <algorithm>
#include <cmath>

#include "battle/game.h"
#include "battle/hud/gui.h"
#include "battle/sound_manager.h"

namespace battle {

namespace {

constexpr double approach = 5, flight = 10;  // easing rates, per second

}  // namespace

PanelWindow::PanelWindow(Game& game, double zoom) : Window(game), zoom_(zoom) {
  isCollidable = true;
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

runtime::Point PanelWindow::middle() const { return {game.screenWidth / 2.0, game.screenHeight / 2.0}; }

void PanelWindow::StageResized() {
  if (!panel_) return;
  panel_->setPosition(middle());
  backdrop->setPosition(middle());
  panel_->setScale(zoom_ * game.screenScaleFactor);
  panel_->alpha = (2 - zoom_) / zoom_;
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
  AddFrame(420);
  AddImage("msgbox_header_pad3", 0, -210);
}

void PanelWindow::AddFrame(double height) {
  constexpr double width = 800, corner = 45;  // `corner` is half the size of a corner's picture
  AddImage("msbox_back_800x420", 0, 0).setHeight(height);
  for (const int side : {-1, 1}) {
    AddImage("msgbox_decor_bottom1", 0, side * height / 2).scaleY = -side;
    for (const int down : {-1, 1}) {
      auto& decor =
          AddImage("msgbox_decor_corner1", side * (width / 2 - corner), down * (height / 2 - corner));
      decor.scaleX = -side;
      decor.scaleY = -down;
    }
  }
}

void PanelWindow::AddTitle(const std::string& title, double y, double size, runtime::Rgb color,
                           runtime::Container* container, double width) {
  constexpr double height = 60;
  AddText(title, runtime::TextField::Style::centered(size, width, height, color),
          container ? container : panel_)
      .setPosition({-width / 2, y - height / 2});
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
  if (isLeaving_) return Fly(seconds);
  zoom_ += (1 - zoom_) * std::min(1.0, approach * seconds);
  const bool isSettled = std::abs(zoom_ - 1) <= 0.1 * seconds;
  if (isSettled) zoom_ = 1;
  StageResized();
  if (!isSettled) return;
  setUpdatable(false);
  Settled();
}

void PanelWindow::Fly(double seconds) {
  const runtime::Point place = panel_->position();
  const double distance = place.length(), share = std::min(1.0, flight * seconds);
  if (distance > 0) {
    panel_->x -= place.x * place.x / distance * share;
    panel_->y -= place.y * place.y / distance * share;
  }
  const double left = panel_->position().length() / middle().length();
  panel_->setScale(left * game.screenScaleFactor);
  alpha = left;
  if (left < share) game.gui.CloseWindow(this);
}

}  // namespace battle
