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

// Draws a grey triangle, for buttons at the left edge of the screen.
runtime::PicturePtr triangleToTheRight() {
  constexpr int width = 50, height = 100;
  auto picture = std::make_shared<runtime::Picture>(width, height);
  for (int y = 0; y < height; ++y) {
    // The middle row is the longest one, and ends in the triangle's tip.
    const int distanceFromMiddle = std::abs(y - height / 2);
    const int rowWidth = width - distanceFromMiddle * width / (height / 2);
    picture->fill(/*x=*/0, y, rowWidth, /*height=*/1, buttonGrey);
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

// Called when the button has been added to the scene. Adds its label.
void DebugButton::Added() {
  UIButton::Added();
  text_ = &AddText("", {.size = textSize_});
  SetLabel(label_);
}

void DebugButton::SetLabel(const std::string& label) {
  text_->setText(label);
  text_->setPosition({-text_->width() / 2, -text_->height() / 2});  // centres it on the button
}

// Called when the battle has shown the rest of its interface, to which these buttons are added.
void DebugTools::Added() {
  UIComponent::Added();
  AddEdgeButtons();
  AddHudButtons();
}

// Adds the triangles at the edges of the screen: one shows the outlines of all objects, two open the card
// setter for one of the sides.
void DebugTools::AddEdgeButtons() {
  constexpr double outlinesY = 330, cardSetterY = 440, labelSize = 40;
  const auto showOutlines = [&game = game] { game.DebugRender(); };
  const auto openPlayersCardSetter = [&game = game] {
    game.gui.OpenWindow<WindowDebugCardSetter>(/*team=*/0);
  };
  const auto openEnemysCardSetter = [&game = game] {
    game.gui.OpenWindow<WindowDebugCardSetter>(/*team=*/1);
  };

  const runtime::PicturePtr toTheRight = triangleToTheRight();
  const runtime::PicturePtr toTheLeft = toTheRight->mirrored();
  Add(game.make<DebugButton>(runtime::Point{edge, outlinesY}, toTheRight, "[]", labelSize, showOutlines));
  Add(game.make<DebugButton>(runtime::Point{edge, cardSetterY}, toTheRight, "+", labelSize,
                             openPlayersCardSetter));
  auto* enemysButton = game.make<DebugButton>(runtime::Point{-edge, cardSetterY}, toTheLeft, "+", labelSize,
                                              openEnemysCardSetter);
  Add(enemysButton, game.gui.side(1).layer);  // the origin of this layer is the right edge of the screen
}

void DebugTools::AddHudButtons() {
  GUI& gui = game.gui;
  clockButton_ = AddButtonTo(gui.turnTime(), {-50, 75}, pauseLabel, [this] { ToggleClock(); });
  AddButtonTo(gui.turnTime(), {50, 75}, "<>", [this] { ForceTurn(); });
  for (const int team : {0, 1}) {
    UIHealthBar* bar = gui.side(team).health;
    User& side = game.side(team);
    AddButtonTo(bar, {50, 20}, "+", [&side] { side.ChangeHealth(1); });
    AddButtonTo(bar, {50, 60}, "-", [&side] { side.ChangeHealth(-1); });
  }

  const auto allowPass = [&game = game] {
    game.mode->turnsForPass = Game::MAX_TURNS_FOR_PASS;  // as many turns as a player has to wait
    auto* toolBar = game.gui.GetWindow<WindowTools>();
    if (toolBar) toolBar->UnblockPass();
  };
  auto* toolBar = gui.GetWindow<WindowTools>();
  AddButtonTo(toolBar, {-150, -100}, "R", allowPass, /*size=*/60);
}

// Adds a square button to a part of the interface, at a place relative to this part. If the mode doesn't have
// the part, `part` is null, and the button is placed at the left edge of the screen, below the others.
DebugButton* DebugTools::AddButtonTo(UIComponent* part, runtime::Point place, const char* label,
                                     std::function<void()> press, int size) {
  if (!part) {
    part = this;
    place = {edge, freeEdgeY_};
    freeEdgeY_ += 35;
  }
  constexpr double labelSize = 20;
  const runtime::PicturePtr picture = DebugButton::plate(size, size);
  auto* button = game.make<DebugButton>(place, picture, label, labelSize, std::move(press));
  part->Add(button);
  return button;
}

// Pauses the turn clock, or lets it continue.
void DebugTools::ToggleClock() {
  isPaused_ = !isPaused_;
  clockButton_->SetLabel(isPaused_ ? resumeLabel : pauseLabel);
  UITurnTime* clock = game.gui.turnTime();
  if (!clock) return;  // this mode has none
  if (isPaused_) {
    clock->Pause();
  } else {
    clock->Resume();
  }
}

// Begins the next turn at once.
void DebugTools::ForceTurn() {
  // Pauses a running clock, whose time could otherwise run out while the next turn is announced. Resumes a
  // paused one.
  ToggleClock();
  for (UICardsHub* hand : {game.gui.myHub(), game.gui.enemyHub()}) {
    if (hand) hand->Block();
  }
  game.mode->NextTurn();
}

}  // namespace battle
