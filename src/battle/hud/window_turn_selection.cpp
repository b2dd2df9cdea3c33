#include "battle/hud/window_turn_selection.h"

#include <algorithm>
#include <utility>

#include "battle/board/input.h"
#include "battle/game.h"
#include "battle/hud/gui.h"
#include "battle/mode.h"
#include "battle/mode_traits.h"
#include "battle/sound_manager.h"
#include "runtime/assets.h"

namespace battle {

namespace {

// Frames per second of the spinning coin, and by how much they decrease per second
constexpr double startRate = 60, stopRate = 15, slowing = 25;
constexpr double glowSize = 440;
constexpr int playersFace = 9, enemysFace = 3;  // frames of the coin's clip
constexpr double trembleSeconds = 0.2, trembleDistance = 3;
constexpr double stayAfterLanding = 1.2;  // seconds
constexpr double coinFading = 2;          // opacity per second

}  // namespace

WindowTurnSelection::WindowTurnSelection(Game& game, Done onClosed)
    : Window(game), onClosed_(std::move(onClosed)) {
  isCollidable = true;  // taps don't reach what is behind it
  setUpdatable(true);
}

// Called when the window opens. Lets the coin spin.
void WindowTurnSelection::Added() {
  Window::Added();
  AddBackground();
  coin_ = &make<runtime::Clip>(game.assetManager->textures("coin0"), startRate);
  coin_->center();
  coin_->setScale(0.5);
  coin_->play(game.application.clips);
  StageResized();

  // In the developers' harness, a key decides who begins. A restarted replay also has
  // `inConnectEmulationMode`, but its recording says who begins.
  const bool isInHarness = game.inConnectEmulationMode && !game.traits().has(REPLAYED);
  if (isInHarness) state_ = State::waitingForKey;
  game.sounds.PlaySound("coin_start");
}

// Adds what is behind the coin: darkness, a golden glow and the coin's shadow.
void WindowTurnSelection::AddBackground() {
  darkness_ = &make<runtime::Image>(game.texture("pixel_black_alpha")).center();
  auto& glow = make<runtime::Image>(game.texture("hp_glow_dec")).center();
  glow.setWidth(glowSize);
  glow.setHeight(glowSize);
  glow.tint = 0xFFB040;
  glow.alpha = 0.8;
  glow.blendMode = runtime::BlendMode::add;
  auto& shadow = make<runtime::Image>(game.texture("coin_shadow")).center();
  shadow.setScale(5);
}

// Returns the frame at which the coin stops.
int WindowTurnSelection::finalFace() const { return game.mode->isPlayerTurn ? playersFace : enemysFace; }

void WindowTurnSelection::SetTurnSide(int side) {
  game.mode->isPlayerTurn = side == 0;
  if (state_ == State::waitingForKey) state_ = State::spinning;
  coin_->frameRate = stopRate;  // it has been spinning long enough
}

void WindowTurnSelection::ChooseByKey() {
  for (int side : {0, 1}) {
    const int key = '1' + side;
    if (!game.input.keys.pressed(key)) continue;
    if (game.sendToPeer) {
      game.sendToPeer("COMMAND*T*" + std::to_string(side));  // the relay sends it to both players' games
    } else {
      SetTurnSide(side);
    }
  }
}

// Slows the coin down, and stops it when it is slow enough and shows the face of the side that begins.
void WindowTurnSelection::Spin(double seconds) {
  const int previousFace = previousFace_;
  const int face = coin_->currentFrame();
  previousFace_ = face;
  const bool isSlowEnough = coin_->frameRate <= stopRate;
  if (!isSlowEnough) {
    const double slowerRate = coin_->frameRate - slowing * seconds;
    coin_->frameRate = std::max(stopRate, slowerRate);
    return;
  }

  const bool hasFinalFace = coin_->numFrames() > finalFace();  // false if the coin's pictures are missing
  if (hasFinalFace && !hasPassedFinalFace(previousFace, face)) return;
  coin_->setCurrentFrame(finalFace());
  coin_->stop();
  state_ = State::landed;
  game.sounds.PlaySound("gong");
}

// Returns whether the final face is among those that follow `previous`, up to and including `current`. If
// both are the same, these are all faces.
bool WindowTurnSelection::hasPassedFinalFace(int previous, int current) const {
  int face = previous;
  do {
    face = (face + 1) % coin_->numFrames();  // the first face follows the last one
    if (face == finalFace()) return true;
  } while (face != current);
  return false;
}

// Called in each frame.
void WindowTurnSelection::Update(double seconds) {
  switch (state_) {
    case State::waitingForKey:
      return ChooseByKey();
    case State::spinning:
      return Spin(seconds);
    case State::landed:
      return Rest(seconds);
  }
}

// Shows the coin for a while after it has landed. Then fades out the window, and closes it.
void WindowTurnSelection::Rest(double seconds) {
  secondsSinceLanding_ += seconds;
  Tremble();
  if (secondsSinceLanding_ < stayAfterLanding) return;

  alpha -= coinFading * seconds;
  if (alpha <= 0) game.gui.CloseWindow(this);
}

// Lets the coin tremble when it has just landed. Afterwards, its distance from the middle is 0.
void WindowTurnSelection::Tremble() {
  const bool isTrembling = secondsSinceLanding_ < trembleSeconds;
  const double reach = isTrembling ? trembleDistance : 0;
  coin_->x = game.random.between(-reach, reach);
  coin_->y = game.random.between(-reach, reach);
}

// Called when the size of the screen changes. Places the coin in the middle.
void WindowTurnSelection::StageResized() {
  setPosition(screenCentre());
  setScale(std::max(1.0, game.screenScaleFactor));
  if (!darkness_) return;
  darkness_->setWidth(2.0 * game.screenWidth);  // covers the screen even if its centre is shifted by notches
  darkness_->setHeight(2.0 * game.screenHeight);
}

// Called when the window has been closed. The battle begins then.
void WindowTurnSelection::Removed() {
  coin_ = nullptr;
  darkness_ = nullptr;
  Window::Removed();
  const Done onClosed = std::exchange(onClosed_, {});
  onClosed();
}

}  // namespace battle
