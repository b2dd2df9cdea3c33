#include "battle/hud/window_turn_selection.h"

#include <algorithm>
#include <utility>

#include "battle/board/input.h"
#include "battle/game.h"
#include "battle/hud/gui.h"
#include "battle/mode.h"
#include "battle/mode_traits.h"
#include "battle/replay_data.h"
#include "battle/sound_manager.h"
#include "runtime/assets.h"

namespace battle {

namespace {

// Frames per second of the spinning coin, and by how much they decrease per second
constexpr double startRate = 60, stopRate = 15, slowing = 25;
constexpr double glowSize = 440;
constexpr int playersFace = 9, enemysFace = 3;
constexpr double waiting = 1.2, fadingAway = 2, shakeTime = 0.2, shake = 3;

}  // namespace

WindowTurnSelection::WindowTurnSelection(Game& game, Done ended) : Window(game), ended_(std::move(ended)) {
  isCollidable = true;
  setUpdatable(true);
}

void WindowTurnSelection::Added() {
  Window::Added();
  darkness_ = &make<runtime::Image>(game.texture("pixel_black_alpha")).center();
  auto& glow = make<runtime::Image>(game.texture("hp_glow_dec")).center();
  glow.setWidth(glowSize);
  glow.setHeight(glowSize);
  glow.tint = 0xFFB040;
  glow.alpha = 0.8;
  glow.blendMode = runtime::BlendMode::add;
  make<runtime::Image>(game.texture("coin_shadow")).center().setScale(5);
  coin_ = &make<runtime::Clip>(game.assetManager->textures("coin0"), startRate);
  coin_->center();
  coin_->setScale(0.5);
  coin_->play(game.application.clips);
  StageResized();

  bool playerBegins = game.session.first_turn_is_mine;
  if (game.traits().has(REPLAYED)) {
    playerBegins = game.replay.firstTurn == 0;
  } else if (game.lobby.isEmulation()) {
    playerBegins = game.random.RandomSign() > 0;
  }
  isChosen_ = !game.inConnectEmulationMode || game.traits().has(REPLAYED);
  face_ = playerBegins ? playersFace : enemysFace;
  game.mode->isPlayerTurn = playerBegins;
  game.sounds.PlaySound("coin_start");
}

void WindowTurnSelection::SetTurnSide(int side) {
  isChosen_ = true;
  face_ = side == 0 ? playersFace : enemysFace;
  coin_->frameRate = stopRate;
  game.mode->isPlayerTurn = side == 0;
}

void WindowTurnSelection::ChooseByKey() {
  for (int side : {0, 1}) {
    if (!game.input.pressed('1' + side)) continue;
    if (game.sendToPeer) {
      game.sendToPeer("COMMAND*T*" + std::to_string(side));  // the relay sends it to both players' games
    } else {
      SetTurnSide(side);
    }
  }
}

void WindowTurnSelection::Spin(double seconds) {
  const int faces = std::max(1, coin_->numFrames());
  const int left = std::exchange(shownFace_, coin_->currentFrame());
  if (coin_->frameRate > stopRate) {
    coin_->frameRate = std::max(stopRate, coin_->frameRate - slowing * seconds);
    return;
  }
  // A face that was skipped between two frames counts as reached.
  const auto since = [&](int face) { return (face - left - 1 + 2 * faces) % faces; };
  if (faces > face_ && since(face_) > since(shownFace_)) return;
  coin_->setCurrentFrame(face_);
  coin_->stop();
  hasLanded_ = true;
  game.sounds.PlaySound("gong");
}

void WindowTurnSelection::Update(double seconds) {
  if (!isChosen_) return ChooseByKey();
  if (!hasLanded_) return Spin(seconds);
  sinceLanding_ += seconds;
  const double tremble = sinceLanding_ < shakeTime ? shake : 0;
  coin_->x = game.random.RandomNumber(tremble, -tremble);
  coin_->y = game.random.RandomNumber(tremble, -tremble);
  if (sinceLanding_ < waiting) return;
  alpha -= fadingAway * seconds;
  if (alpha <= 0) game.gui.CloseWindow(this);
}

void WindowTurnSelection::StageResized() {
  setPosition(screenCentre());
  setScale(std::max(1.0, game.screenScaleFactor));
  if (!darkness_) return;
  darkness_->setWidth(2.0 * game.screenWidth);
  darkness_->setHeight(2.0 * game.screenHeight);
}

void WindowTurnSelection::Removed() {
  coin_ = nullptr;
  darkness_ = nullptr;
  Window::Removed();
  std::exchange(ended_, {})();
}

}  // namespace battle
