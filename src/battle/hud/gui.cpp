#include "battle/hud/gui.h"

#include <algorithm>

#include "battle/board/scene.h"
#include "battle/cards/card_object.h"
#include "battle/hud/emotes.h"
#include "battle/hud/side_status.h"
#include "battle/hud/turn_banner.h"
#include "battle/hud/ui_cards_hub.h"
#include "battle/modes/game_mode.h"
#include "battle/modes/mode_base.h"

namespace battle {

namespace {

// What hands, clock and tool bar take of the screen, on the layout's base
constexpr double handWidth = 312, clockHeight = 62, toolsHeight = 84;

}  // namespace

GUI::GUI(Game& game) : game_(game) {}

// Life

void GUI::Create() {
  componentsLayer_ = &make<runtime::Container>();
  playerLayer = &make<runtime::Container>();
  enemyLayer = &make<runtime::Container>();
  windowsLayer_ = &make<runtime::Container>();
  StageResized();

  const ModeTraits& mode = game_.traits();
  if (mode.hasSides) {
    CreateSide(0);
    CreateSide(1);
  }
  if (mode.hasHands) {
    myHub = Add(game_.make<UICardsHub>(0, 0, 0));
    enemyHub = Add(game_.make<UICardsHub>(game_.screenWidth, 0, 1));
  }
  game_.mode->RebuildHubs();
  if (mode.hasTurnClock) turnTime = Add(game_.make<UITurnTime>(game_.screenWidth / 2.0, 0));
}

void GUI::CreateSide(int team) {
  runtime::Container* layer = team == 0 ? playerLayer : enemyLayer;
  const double x = team == 0 ? leftInset() : 0;
  (team == 0 ? myAvatar : enemyAvatar) = Add(game_.make<UIAvatar>(x, 0, team), layer);
  (team == 0 ? myName : enemyName) = Add(game_.make<UIPlayerName>(x, 0, team), layer);
  if (game_.traits().hasHealth) {
    (team == 0 ? myHealth : enemyHealth) = Add(game_.make<UIHealthBar>(x, 35, team), layer);
  }
  if (game_.traits().hasEmotes) {
    messages[team] = Add(game_.make<UIMessage>(team == 0 ? 100 : -100, 100, team), layer);
  }
}

void GUI::Clear() {
  ClearPlayerLog();
  ClearEnemyLog();
  while (!components_.empty()) Remove(components_.back());
  CloseAllWindows();
  removeChildren();
  myHub = enemyHub = nullptr;
  myHealth = enemyHealth = nullptr;
  myAvatar = enemyAvatar = nullptr;
  myName = enemyName = nullptr;
  messages = {};
  turnTime = nullptr;
  tooltip_ = nullptr;
  componentsLayer_ = windowsLayer_ = playerLayer = enemyLayer = nullptr;
  isTouched = false;
}

double GUI::leftInset() const { return game_.session.safeAreaInsets[0] / game_.screenScaleFactor; }

void GUI::StageResized() {
  if (!playerLayer) return;
  playerLayer->setScale(game_.screenScaleFactor);
  enemyLayer->setScale(game_.screenScaleFactor);
  enemyLayer->x = game_.screenWidth;
  if (enemyHub) enemyHub->x = game_.screenWidth;
  if (turnTime) {
    turnTime->setScale(game_.screenScaleFactor);
    turnTime->x = (game_.screenWidth + game_.session.safeAreaInsets[0]) / 2.0;
  }
}

runtime::Rectangle GUI::freeRectangle() const {
  const double scale = game_.screenScaleFactor;
  const double side = game_.traits().hasHands ? handWidth * scale : 0;
  const double top = clockHeight * scale;
  const double left = side + game_.session.safeAreaInsets[0];
  return {left, top, game_.screenWidth - left - side, game_.screenHeight - top - toolsHeight * scale};
}

// Components and windows

void GUI::add(UIComponent* component, runtime::Container* container) {
  if (!component || !componentsLayer_) return;
  components_.push_back(component);
  game_.scene.Add(component, container ? container : componentsLayer_);
}

void GUI::Remove(UIComponent* component) {
  std::erase(components_, component);
  game_.scene.Remove(component);
}

void GUI::open(Window* window) {
  windows_.push_back(window);
  add(window, windowsLayer_);
}

void GUI::CloseWindow(Window* window) {
  const auto place = std::find(windows_.begin(), windows_.end(), window);
  if (place == windows_.end()) return;
  windows_.erase(place);
  Remove(window);
  game_.discard(*window);
}

void GUI::CloseAllWindows(bool forMessageBox) {
  const auto open = windows_;
  for (Window* window : open) {
    if (!forMessageBox || !window->staysUnderMessageBox()) CloseWindow(window);
  }
}

bool GUI::HasAnyActiveWindow() const {
  return std::any_of(windows_.begin(), windows_.end(),
                     [](const Window* window) { return window->countsAsActive(); });
}

// The log

void GUI::Log(CardObject*, int, bool) {}
void GUI::ClearPlayerLog() { ClearLog(0); }
void GUI::ClearEnemyLog() { ClearLog(1); }
void GUI::ClearLog(int team) { logs_[team].clear(); }
void GUI::ReturnToLog(UICardLoged*) {}

// Clock and tooltip

void GUI::StartTurnTime() {
  if (turnTime) turnTime->Start();
}
void GUI::StopTurnTime() {
  if (turnTime) turnTime->Stop();
}
void GUI::ShowTooltip(CardObject*) {}
void GUI::HideTooltip() {}
void GUI::HideGlobalEffectHint() {}
void GUI::CreateDebug() {}

}  // namespace battle
