#include "battle/hud/gui.h"

#include <algorithm>
#include <utility>

#include "battle/board/player_input.h"
#include "battle/board/scene.h"
#include "battle/cards/card_object.h"
#include "battle/hud/debug_procs.h"
#include "battle/hud/debug_tools.h"
#include "battle/hud/emotes.h"
#include "battle/hud/global_effect.h"
#include "battle/hud/side_status.h"
#include "battle/hud/ui_cards_hub.h"
#include "battle/hud/ui_tooltip.h"
#include "battle/hud/ui_turn_time.h"
#include "battle/hud/window_card_description.h"
#include "battle/hud/window_dark_screen.h"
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

GUI::GUI(Game& game) : WindowManager(game), turnLog(game) {}

// Life cycle

void GUI::Create() {
  parts_.componentsLayer = &make<runtime::Container>();
  for (Side& side : parts_.sides) side.layer = &make<runtime::Container>();
  windowsLayer_ = &make<runtime::Container>();

  // In front of all components, but behind the windows that are opened later
  parts_.tooltip = Add(game_.make<UITooltip>(), windowsLayer_);
  const ModeTraits& mode = game_.traits();
  if (mode.has(SIDES)) {
    parts_.globalEffectHint = Add(game_.make<UIGlobalEffectHint>());
    CreateSide(/*team=*/0);
    CreateSide(/*team=*/1);
  }
  if (mode.has(HANDS)) {
    parts_.sides[0].hub = Add(game_.make<UICardsHub>(/*x=*/0, /*y=*/0, /*team=*/0));
    parts_.sides[1].hub = Add(game_.make<UICardsHub>(/*x=*/game_.screenWidth, /*y=*/0, /*team=*/1));
  }
  game_.mode->RebuildHubs();  // hubs are hands: sorts the order in which their cards are drawn
  if (mode.has(TURN_CLOCK)) {
    const double middle = game_.screenWidth / 2.0;
    parts_.turnTime = Add(game_.make<UITurnTime>(middle, /*y=*/0));
    // The clock is at the back, so that the hands aren't redrawn when it changes.
    parts_.componentsLayer->setChildIndex(*parts_.turnTime, /*index=*/0);
  }
  if (mode.has(REPLAYED)) CreateReplayDate();
  if (isForDevelopers()) parts_.debugProcs = Add(game_.make<DebugProcs>());
  StageResized();
  if (mode.tools != ToolSet::none) OpenWindow<WindowTools>();
}

// Creates what the upper corner of the screen shows about a side.
void GUI::CreateSide(int team) {
  const bool isPlayer = team == 0;
  Side& side = parts_.sides[team];
  side.avatar = Add(game_.make<UIAvatar>(/*x=*/0, /*y=*/0, team), side.layer);
  side.name = Add(game_.make<UIPlayerName>(/*x=*/0, /*y=*/0, team), side.layer);
  if (game_.traits().has(HEALTH_BARS)) {
    side.health = Add(game_.make<UIHealthBar>(/*x=*/0, /*y=*/35, team), side.layer);
  }
  if (game_.traits().has(EMOTES)) {
    // The emote bubble covers the name, because the cards below and the log beside it have to stay visible.
    const double x = isPlayer ? 3 : -3;
    side.message = Add(game_.make<UIMessage>(x, /*y=*/42, team), side.layer);
  }
}

// A replay has no turn clock. The date of the duel is shown in its place.
void GUI::CreateReplayDate() {
  parts_.replayDate = &parts_.componentsLayer->make<runtime::Container>();
  auto& background = parts_.replayDate->make<runtime::Image>(game_.texture("turnTextPlask")).center();
  background.setScale(0.75);
  const auto style = runtime::TextField::Style::centered(/*size=*/25, dateWidth, dateHeight);
  const std::string& date = game_.replay.timeData;
  auto& text = parts_.replayDate->make<runtime::TextField>(game_.font, date, style);
  text.setPosition({-dateWidth / 2, -dateHeight / 2});
}

// Removes the whole interface.
void GUI::Clear() {
  StopTurnTime();
  turnLog.ClearPlayerLog();
  turnLog.ClearEnemyLog();
  while (!components_.empty()) {
    UIComponent* newest = components_.back();
    Remove(newest);
  }
  CloseAllWindows();
  removeChildren();

  parts_ = {};
  windowsLayer_ = nullptr;
  isTouched = false;  // the player may still be touching a button that was removed
}

// Called when the size of the screen changes, and when the battle is shown. The components that this doesn't
// place do it themselves.
void GUI::StageResized() {
  const runtime::Rectangle free = freeRectangle();
  const runtime::Rectangle wholeScreen{0, 0, double(game_.screenWidth), double(game_.screenHeight)};
  game_.scene.freeScreen = free.empty() ? wholeScreen : free;  // empty on a tiny screen
  const bool isCreated = parts_.componentsLayer != nullptr;
  if (!isCreated) return;

  // The HUD leaves out the areas that notches cover.
  const auto& [leftInset, topInset, rightInset, bottomInset] = game_.session.safeAreaInsets;
  const double left = leftInset;
  const double right = game_.screenWidth - double(rightInset);
  const double middle = (left + right) / 2;
  const double scale = game_.screenScaleFactor;
  side(0).layer->x = left;
  side(1).layer->x = right;
  for (const Side& side : parts_.sides) side.layer->setScale(scale);
  if (parts_.turnTime) {
    parts_.turnTime->x = middle;
    parts_.turnTime->setScale(scale);
  }
  if (parts_.replayDate) {
    parts_.replayDate->setPosition({middle, dateHeight / 2 * scale});
    parts_.replayDate->setScale(scale);
  }
}

runtime::Rectangle GUI::freeRectangle() const {
  const ModeTraits& mode = game_.traits();
  const double scale = game_.screenScaleFactor;
  const double hand = mode.has(HANDS) ? handWidth * scale : 0;
  const double upperPart = (mode.has(SKILLS_BAR) ? skillsHeight : clockHeight) * scale;
  const double toolBar = toolsHeight * scale;

  // Notches may cover further areas.
  const auto& [leftInset, topInset, rightInset, bottomInset] = game_.session.safeAreaInsets;
  const double left = hand + leftInset;
  const double width = game_.screenWidth - left - hand - rightInset;
  const double height = game_.screenHeight - upperPart - toolBar - bottomInset;
  return {left, upperPart, width, height};
}

// Components

// Adds the component to the scene, in front of those that the layer already contains. `layer` may be null.
void GUI::AddToLayer(UIComponent* component, runtime::Container* layer) {
  const bool isCreated = parts_.componentsLayer != nullptr;
  if (!component || !isCreated) return;
  if (!layer) layer = parts_.componentsLayer;
  components_.push_back(component);
  game_.scene.Add(component, layer);
}

void GUI::Remove(UIComponent* component) {
  std::erase(components_, component);
  game_.scene.Remove(component);
}

// Requests from cards

// Called when the player has held a card for half a second. Describes the card.
void GUI::CardHeld(CardObject& card) {
  const bool isInHand = card.parentHub != nullptr;
  if (!isInHand) {
    if (game_.traits().has(HINTS)) ShowTooltip(&card);
    return;
  }
  const bool canOpenDescription = card.canShowDescription && !HasAnyActiveWindow();
  if (!canOpenDescription) return;
  auto* description = OpenWindow<WindowCardDescription>();
  description->Set(card);
}

// These two are called before and after a special card is shown in front of the battle.
void GUI::DarkenScreen() { OpenWindow<WindowDarkScreen>(); }
void GUI::BrightenScreen() { CloseWindow<WindowDarkScreen>(); }

// Called when a side has lost or gained health.
void GUI::HealthChanged(int team, int by) {
  UIHealthBar* bar = side(team).health;
  if (bar) bar->ShowChange(by);
}

// Clock and hints

void GUI::StartTurnTime(Done onTimeUp) {
  if (!parts_.turnTime) return onTimeUp.cancel();  // it will never be called
  parts_.turnTime->Start(std::move(onTimeUp));
}
void GUI::StopTurnTime() {
  if (parts_.turnTime) parts_.turnTime->Stop();
}

// Describes the card, unless the tooltip already does.
void GUI::ShowTooltip(CardObject* card) {
  if (!parts_.tooltip || !card) return;
  const bool isShown = parts_.tooltip->target() == card;
  if (!isShown) parts_.tooltip->Show(*card);
}
void GUI::HideTooltip() {
  if (parts_.tooltip) parts_.tooltip->Hide();
}
bool GUI::isTooltipVisible() const { return tooltipTarget() != nullptr; }
CardObject* GUI::tooltipTarget() const { return parts_.tooltip ? parts_.tooltip->target() : nullptr; }

void GUI::AddGlobalEffectIcon(const std::string& cardID) {
  const CardInfo* card = game_.cards.find(cardID);
  if (!card) return;
  const bool isShown = parts_.globalEffectIcon && &parts_.globalEffectIcon->card == card;
  if (isShown) return;
  RemoveGlobalEffectIcon();  // there is only room for one
  parts_.globalEffectIcon = Add(game_.make<UIGlobalIcon>(*card));
}
void GUI::RemoveGlobalEffectIcon() {
  if (!parts_.globalEffectIcon) return;
  UIGlobalIcon* icon = std::exchange(parts_.globalEffectIcon, nullptr);
  Remove(icon);
}

// Describes the effect of the icon, unless the hint already does.
void GUI::ShowGlobalHint(UIGlobalIcon* icon) {
  if (!parts_.globalEffectHint || !icon) return;
  const bool isShown = parts_.globalEffectHint->target() == icon;
  if (!isShown) parts_.globalEffectHint->Show(*icon);
}
void GUI::HideGlobalEffectHint() {
  if (parts_.globalEffectHint) parts_.globalEffectHint->Hide();
}
bool GUI::isGlobalEffectVisible() const { return globalEffectTarget() != nullptr; }
UIGlobalIcon* GUI::globalEffectTarget() const {
  return parts_.globalEffectHint ? parts_.globalEffectHint->target() : nullptr;
}

// For developers

bool GUI::isForDevelopers() const { return game_.application.device.debug && game_.traits().has(SIDES); }

// Called last, because DebugTools adds its buttons to other parts of the interface.
void GUI::CreateDebug() {
  if (isForDevelopers()) Add(game_.make<DebugTools>(), side(0).layer);
}

}  // namespace battle
