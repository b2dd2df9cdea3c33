#include "battle/hud/debug_tools.h"

#include <cmath>
#include <utility>

#include "battle/game.h"
#include "battle/hud/gui.h"
#include "battle/hud/side_status.h"
#include "battle/hud/ui_cards_hub.h"
#include "battle/hud/ui_turn_time.h"
#include "battle/hud/window_debug_card_setter.h"
#include "battle/hud/window_tools.h"
#include "battle/mode.h"
#include "battle/user.h"

namespace battle {

namespace {

constexpr runtime::Picture::Pixel buttonGrey = 0xFFCCCCCC;
constexpr double edge = 25;
constexpr const char *running = "||", *paused = ">";

runtime::PicturePtr triangle() {
  constexpr int width = 50, height = 100;
  auto picture = std::make_shared<runtime::Picture>(width, height);
  for (int y = 0; y < height; ++y) {
    picture->fill(0, y, width - std::abs(2 * y - height) * width / height, 1, buttonGrey);
  }
  return picture;
}

}  // namespace

DebugButton::DebugButton(Game& game, runtime::Point place, runtime::PicturePtr picture, std::string label,
                         double textSize, std::function<void()> press)
    : UIButton(game, place.x, place.y, std::make_shared<runtime::Texture>(std::move(picture))),
      label_(std::move(label)),
      textSize_(textSize) {
  callback = std::move(press);
}

runtime::PicturePtr DebugButton::plate(int width, int height) {
  return std::make_shared<runtime::Picture>(width, height, buttonGrey);
}

void DebugButton::Added() {
  UIButton::Added();
  text_ = &AddText("", {.size = textSize_});
  SetLabel(label_);
}

void DebugButton::SetLabel(const std::string& label) {
  text_->setText(label);
  text_->setPosition({-text_->width() / 2, -text_->height() / 2});
}

void DebugTools::Added() {
  UIComponent::Added();
  GUI& gui = game.gui;
  // Some buttons belong to a part of the HUD that this mode doesn't have. They are placed below the others,
  // the next one at this y.
  double lower = 500;
  const auto add = [&](UIComponent* owner, runtime::Point place, runtime::PicturePtr picture,
                       const char* label, double size, std::function<void()> press) {
    if (!owner && place.x != edge) place = {edge, std::exchange(lower, lower + 35)};
    auto* button = game.make<DebugButton>(place, std::move(picture), label, size, std::move(press));
    (owner ? owner : this)->Add(button);
    return button;
  };
  const auto set = [this](int team) { this->game.gui.OpenWindow<WindowDebugCardSetter>(team); };

  add(nullptr, {edge, 330}, triangle(), "[]", 40, [&game = game] { game.DebugRender(); });
  add(nullptr, {edge, 440}, triangle(), "+", 40, [set] { set(0); });
  Add(game.make<DebugButton>(runtime::Point{-edge, 440}, triangle()->mirrored(), "+", 40, [set] { set(1); }),
      gui.enemyLayer);

  clock_ = add(gui.turnTime, {-50, 75}, DebugButton::plate(30, 30), running, 20, [this] { SwitchClock(); });
  add(gui.turnTime, {50, 75}, DebugButton::plate(30, 30), "<>", 20, [this] { ForceTurn(); });
  for (const int team : {0, 1}) {
    UIHealthBar* bar = gui.health(team);
    User& side = game.side(team);
    add(bar, {50, 20}, DebugButton::plate(30, 30), "+", 20, [&side] { side.ChangeHealth(1); });
    add(bar, {50, 60}, DebugButton::plate(30, 30), "-", 20, [&side] { side.ChangeHealth(-1); });
  }
  add(gui.GetWindow<WindowTools>(), {-150, -100}, DebugButton::plate(60, 60), "R", 20, [&game = game] {
    game.mode->turnsForPass = Game::MAX_TURNS_FOR_PASS;
    if (auto* tools = game.gui.GetWindow<WindowTools>()) tools->UnblockPass();
  });
}

void DebugTools::Removed() {
  clock_ = nullptr;
  UIComponent::Removed();
}

void DebugTools::SwitchClock() {
  isPaused_ = !isPaused_;
  clock_->SetLabel(isPaused_ ? paused : running);
  UITurnTime* time = game.gui.turnTime;
  if (time) isPaused_ ? time->Pause() : time->Resume();
}

void DebugTools::ForceTurn() {
  SwitchClock();
  for (UICardsHub* hand : {game.gui.myHub, game.gui.enemyHub}) {
    if (hand) hand->Block();
  }
  game.mode->NextTurn();
}

}  // namespace battle
