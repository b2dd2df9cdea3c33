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
constexpr double edge = 25;  // x of the buttons at the left edge of the screen
constexpr const char *pauseLabel = "||", *resumeLabel = ">";

runtime::PicturePtr triangleToTheRight() {
  constexpr int width = 50, height = 100;
  auto picture = std::make_shared<runtime::Picture>(width, height);
  for (int y = 0; y < height; ++y) {
    const int missing = std::abs(2 * y - height) * width / height;  // 0 in the middle row, which has the tip
    picture->fill(0, y, width - missing, 1, buttonGrey);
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
  AddEdgeButtons();
  AddHudButtons();
}

// Adds the triangles at the edges of the screen: one shows the outlines of all objects, two open the card
// setter.
void DebugTools::AddEdgeButtons() {
  const auto addTriangle = [&](runtime::Point place, const char* label, std::function<void()> press) {
    Add(game.make<DebugButton>(place, triangleToTheRight(), label, 40, std::move(press)));
  };
  const auto openCardSetter = [&game = game](int team) { game.gui.OpenWindow<WindowDebugCardSetter>(team); };
  addTriangle({edge, 330}, "[]", [&game = game] { game.DebugRender(); });
  addTriangle({edge, 440}, "+", [openCardSetter] { openCardSetter(0); });
  // The origin of enemyLayer is the right edge of the screen.
  Add(game.make<DebugButton>(runtime::Point{-edge, 440}, triangleToTheRight()->mirrored(), "+", 40,
                             [openCardSetter] { openCardSetter(1); }),
      game.gui.enemyLayer);
}

void DebugTools::AddHudButtons() {
  GUI& gui = game.gui;
  // Adds a square button to a part of the HUD. If this mode doesn't have the part, the button is placed at
  // the left edge, below the others.
  double freeY = 500;
  const auto addTo = [&](UIComponent* part, runtime::Point place, const char* label,
                         std::function<void()> press, int size = 30) {
    if (!part) {
      part = this;
      place = {edge, freeY};
      freeY += 35;
    }
    auto* button = game.make<DebugButton>(place, DebugButton::plate(size, size), label, 20, std::move(press));
    part->Add(button);
    return button;
  };
  clockButton_ = addTo(gui.turnTime, {-50, 75}, pauseLabel, [this] { ToggleClock(); });
  addTo(gui.turnTime, {50, 75}, "<>", [this] { ForceTurn(); });
  for (const int team : {0, 1}) {
    UIHealthBar* bar = gui.health(team);
    User& side = game.side(team);
    addTo(bar, {50, 20}, "+", [&side] { side.ChangeHealth(1); });
    addTo(bar, {50, 60}, "-", [&side] { side.ChangeHealth(-1); });
  }
  const auto allowPass = [&game = game] {
    game.mode->turnsForPass = Game::MAX_TURNS_FOR_PASS;
    if (auto* tools = game.gui.GetWindow<WindowTools>()) tools->UnblockPass();
  };
  addTo(gui.GetWindow<WindowTools>(), {-150, -100}, "R", allowPass, 60);
}

void DebugTools::Removed() {
  clockButton_ = nullptr;
  UIComponent::Removed();
}

void DebugTools::ToggleClock() {
  isPaused_ = !isPaused_;
  clockButton_->SetLabel(isPaused_ ? resumeLabel : pauseLabel);
  UITurnTime* clock = game.gui.turnTime;
  if (!clock) return;
  if (isPaused_) {
    clock->Pause();
  } else {
    clock->Resume();
  }
}

void DebugTools::ForceTurn() {
  ToggleClock();  // like a click on the pause button, which also resumes a paused clock
  for (UICardsHub* hand : {game.gui.myHub, game.gui.enemyHub}) {
    if (hand) hand->Block();
  }
  game.mode->NextTurn();
}

}  // namespace battle
