#include "battle/hud/gui.h"

#include <algorithm>
#include <utility>

#include "battle/board/input.h"
#include "battle/board/scene.h"
#include "battle/cards/card_object.h"
#include "battle/hud/debug_procs.h"
#include "battle/hud/debug_tools.h"
#include "battle/hud/emotes.h"
#include "battle/hud/hints.h"
#include "battle/hud/side_status.h"
#include "battle/hud/ui_card_loged.h"
#include "battle/hud/ui_cards_hub.h"
#include "battle/hud/ui_turn_time.h"
#include "battle/hud/window_card_description.h"
#include "battle/hud/window_plask.h"
#include "battle/hud/window_tools.h"
#include "battle/mode.h"
#include "battle/mode_traits.h"
#include "battle/replay_data.h"

namespace battle {

namespace {

// The space that hands, clock and tool bar need on a screen of the base size
constexpr double handWidth = 312, clockHeight = 68, skillsHeight = 130, toolsHeight = 92;
constexpr double dateWidth = 300, dateHeight = 40;  // of a replay's date

}  // namespace

GUI::GUI(Game& game) : game_(game) {}

// Life cycle

void GUI::Create() {
  componentsLayer_ = &make<runtime::Container>();
  playerLayer = &make<runtime::Container>();
  enemyLayer = &make<runtime::Container>();
  windowsLayer_ = &make<runtime::Container>();

  // In front of all components, but behind the windows that are opened later
  tooltip_ = Add(game_.make<UITooltip>(), windowsLayer_);
  const ModeTraits& mode = game_.traits();
  if (mode.has(SIDES)) {
    globalEffectHint_ = Add(game_.make<UIGlobalEffectHint>());
    CreateSide(0);
    CreateSide(1);
  }
  if (mode.has(HANDS)) {
    myHub = Add(game_.make<UICardsHub>(0, 0, 0));
    enemyHub = Add(game_.make<UICardsHub>(game_.screenWidth, 0, 1));
  }
  game_.mode->RebuildHubs();
  if (mode.has(TURN_CLOCK)) {
    turnTime = Add(game_.make<UITurnTime>(game_.screenWidth / 2.0, 0));
    // The clock is at the back, so that the hands aren't redrawn when it changes.
    componentsLayer_->setChildIndex(*turnTime, 0);
  }
  if (mode.has(REPLAYED)) CreateReplayDate();
  if (game_.application.device.debug && mode.has(SIDES)) debugProcs = Add(game_.make<DebugProcs>());
  StageResized();
  if (mode.tools != ToolSet::none) OpenWindow<WindowTools>();
}

void GUI::CreateSide(int team) {
  const bool isPlayer = team == 0;
  runtime::Container* layer = isPlayer ? playerLayer : enemyLayer;
  auto* avatar = Add(game_.make<UIAvatar>(0, 0, team), layer);
  auto* name = Add(game_.make<UIPlayerName>(0, 0, team), layer);
  UIHealthBar* healthBar = nullptr;
  if (game_.traits().has(HEALTH_BARS)) healthBar = Add(game_.make<UIHealthBar>(0, 35, team), layer);
  if (game_.traits().has(EMOTES)) {
    // The emote bubble covers the name, because the cards below and the log beside it have to stay visible.
    messages[team] = Add(game_.make<UIMessage>(isPlayer ? 3 : -3, 42, team), layer);
  }

  if (isPlayer) {
    myAvatar = avatar;
    myName = name;
    myHealth = healthBar;
  } else {
    enemyAvatar = avatar;
    enemyName = name;
    enemyHealth = healthBar;
  }
}

void GUI::CreateReplayDate() {
  replayDate_ = &componentsLayer_->make<runtime::Container>();
  replayDate_->make<runtime::Image>(game_.texture("turnTextPlask")).center().setScale(0.75);
  const auto style = runtime::TextField::Style::centered(25, dateWidth, dateHeight);
  replayDate_->make<runtime::TextField>(game_.font, game_.replay.timeData, style)
      .setPosition({-dateWidth / 2, -dateHeight / 2});
}

void GUI::Clear() {
  StopTurnTime();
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
  debugProcs = nullptr;
  globalEffectHint_ = nullptr;
  globalEffectIcon_ = nullptr;
  replayDate_ = nullptr;
  componentsLayer_ = windowsLayer_ = playerLayer = enemyLayer = nullptr;
  game_.playerInput.isTouched = false;
}

void GUI::StageResized() {
  const runtime::Rectangle free = freeRectangle();
  const runtime::Rectangle wholeScreen{0, 0, double(game_.screenWidth), double(game_.screenHeight)};
  game_.scene.freeScreen = free.empty() ? wholeScreen : free;
  const bool isCreated = playerLayer != nullptr;
  if (!isCreated) return;

  // The HUD leaves out the areas that notches cover.
  const auto& [leftInset, topInset, rightInset, bottomInset] = game_.session.safeAreaInsets;
  const double right = game_.screenWidth - double(rightInset), middle = (leftInset + right) / 2;
  playerLayer->x = leftInset;
  playerLayer->setScale(game_.screenScaleFactor);
  enemyLayer->setScale(game_.screenScaleFactor);
  enemyLayer->x = right;
  if (turnTime) {
    turnTime->setScale(game_.screenScaleFactor);
    turnTime->x = middle;
  }
  if (replayDate_) {
    replayDate_->setScale(game_.screenScaleFactor);
    replayDate_->setPosition({middle, dateHeight / 2 * game_.screenScaleFactor});
  }
}

runtime::Rectangle GUI::freeRectangle() const {
  const double scale = game_.screenScaleFactor;
  const double hand = game_.traits().has(HANDS) ? handWidth * scale : 0;
  const double top = (game_.traits().has(SKILLS_BAR) ? skillsHeight : clockHeight) * scale;
  const auto& [leftInset, topInset, rightInset, bottomInset] = game_.session.safeAreaInsets;
  const double left = hand + leftInset;
  const double width = game_.screenWidth - left - hand - rightInset;
  const double height = game_.screenHeight - top - toolsHeight * scale - bottomInset;
  return {left, top, width, height};
}

// Components and windows

void GUI::add(UIComponent* component, runtime::Container* container) {
  const bool isCreated = componentsLayer_ != nullptr;
  if (!component || !isCreated) return;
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

void GUI::CloseAllWindows() {
  const std::vector<Window*> openWindows = windows_;  // a copy, because CloseWindow changes the list
  for (Window* window : openWindows) CloseWindow(window);
}

void GUI::CloseWindowsForMessageBox(const Window* except) {
  const std::vector<Window*> openWindows = windows_;  // a copy, because CloseWindow changes the list
  for (Window* window : openWindows) {
    if (window != except && !window->staysUnderMessageBox()) CloseWindow(window);
  }
}

bool GUI::HasAnyActiveWindow() const {
  return std::any_of(windows_.begin(), windows_.end(),
                     [](const Window* window) { return window->countsAsActive(); });
}

// Requests from cards

void GUI::CardHeld(CardObject& card) {
  const bool isInHand = card.parentHub != nullptr;
  if (!isInHand) {
    if (game_.traits().has(HINTS)) ShowTooltip(&card);
  } else if (card.canShowDescription && !HasAnyActiveWindow()) {
    OpenWindow<WindowCardDescription>()->Set(card);
  }
}

void GUI::DarkenScreen() { OpenWindow<WindowDarkScreen>(); }
void GUI::BrightenScreen() { CloseWindow<WindowDarkScreen>(); }

void GUI::HealthChanged(int team, int by) {
  if (UIHealthBar* bar = health(team)) bar->ShowChange(by);
}

// The log

void GUI::Log(const CardObject& card) {
  AddLogEntry(card.team, card.cardInfo, card.isSkilled, /*isSkipped=*/false);
}

void GUI::LogPass(int team) {
  ClearLogsIfFull();
  AddLogEntry(team, nullptr, /*isSkilled=*/false, /*isSkipped=*/false);
}

void GUI::LogSkippedTurn(int team) {
  ClearLogsIfFull();
  AddLogEntry(team, nullptr, /*isSkilled=*/false, /*isSkipped=*/true);
}

void GUI::AddLogEntry(int team, const CardInfo* card, bool isSkilled, bool isSkipped) {
  const bool isCreated = playerLayer != nullptr;
  if (!isCreated) return;
  constexpr double firstX = 274, pitch = 25, y = 50;
  const double x = firstX + pitch * logs_[team].size();
  auto* entry = game_.make<UICardLoged>(card, team == 0 ? x : -x, y, team, isSkilled, isSkipped);
  logs_[team].push_back(Add(entry, team == 0 ? playerLayer : enemyLayer));
}

void GUI::ClearLogsIfFull() {
  constexpr std::size_t maxEntries = 2;
  for (int team : {0, 1}) {
    if (logs_[team].size() == maxEntries) ClearLog(team);
  }
}

void GUI::ClearPlayerLog() { ClearLog(0); }
void GUI::ClearEnemyLog() { ClearLog(1); }

void GUI::ClearLog(int team) {
  const std::vector<UICardLoged*> entries = std::exchange(logs_[team], {});
  for (UICardLoged* entry : entries) {
    auto* description = GetWindow<WindowCardLogDescription>();
    if (description && description->currentSelected == entry) description->Close();
    Remove(entry);
    game_.discard(*entry);  // frees it at the end of the frame
  }
}

// Clock and hints

void GUI::StartTurnTime(Done onTimeUp) {
  if (!turnTime) return onTimeUp.cancel();  // it will never be called
  turnTime->Start(std::move(onTimeUp));
}
void GUI::StopTurnTime() {
  if (turnTime) turnTime->Stop();
}
void GUI::ShowTooltip(CardObject* card) {
  if (tooltip_ && card && tooltip_->target != card) tooltip_->Show(*card);
}
void GUI::HideTooltip() {
  if (tooltip_) tooltip_->Hide();
}

void GUI::AddGlobalEffectIcon(const std::string& cardID) {
  const CardInfo* card = game_.cards.find(cardID);
  if (!card) return;
  const bool isShown = globalEffectIcon_ && &globalEffectIcon_->card == card;
  if (isShown) return;
  RemoveGlobalEffectIcon();
  globalEffectIcon_ = Add(game_.make<UIGlobalIcon>(*card));
}
void GUI::RemoveGlobalEffectIcon() {
  if (!globalEffectIcon_) return;
  UIGlobalIcon* icon = std::exchange(globalEffectIcon_, nullptr);
  Remove(icon);
}
void GUI::ShowGlobalHint(UIGlobalIcon* icon) {
  if (globalEffectHint_ && icon && globalEffectHint_->target != icon) globalEffectHint_->Show(*icon);
}
void GUI::HideGlobalEffectHint() {
  if (globalEffectHint_) globalEffectHint_->Hide();
}
bool GUI::isTooltipVisible() const { return tooltipTarget() != nullptr; }
CardObject* GUI::tooltipTarget() const { return tooltip_ ? tooltip_->target : nullptr; }
bool GUI::isGlobalEffectVisible() const { return globalEffectTarget() != nullptr; }
UIGlobalIcon* GUI::globalEffectTarget() const {
  return globalEffectHint_ ? globalEffectHint_->target : nullptr;
}
void GUI::CreateDebug() {
  if (game_.application.device.debug && game_.traits().has(SIDES)) Add(game_.make<DebugTools>(), playerLayer);
}

}  // namespace battle
