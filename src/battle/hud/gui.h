// The battle's interface: both sides' hands and health, the windows, the log, the turn clock.
#pragma once

#include <array>
#include <vector>

#include "battle/hud.h"
#include "battle/hud/turn_log.h"
#include "battle/hud/window_manager.h"

namespace battle {

class CardObject;
class DebugProcs;
class UIAvatar;
class UICardsHub;
class UIGlobalEffectHint;
class UIGlobalIcon;
class UIHealthBar;
class UIMessage;
class UIPlayerName;
class UITooltip;
class UITurnTime;
struct CardInfo;

class GUI : public WindowManager, public Hud {
 public:
  explicit GUI(Game& game);

  void Create();  // creates what the running mode shows
  void Clear();
  void StageResized();
  // The part of the stage for the board. Hands, clock and tool bar never cover it.
  runtime::Rectangle freeRectangle() const;

  // Components. Without a container, Add uses the layer behind all others.
  template <class T>
  T* Add(T* component, runtime::Container* container = nullptr) {
    AddToLayer(component, container);
    return component;
  }
  void Remove(UIComponent* component);
  runtime::Container* playerLayer = nullptr;
  runtime::Container* enemyLayer = nullptr;  // its origin is the top right corner of the screen

  // The sides; null if the mode doesn't show them
  UICardsHub* myHub = nullptr;
  UICardsHub* enemyHub = nullptr;
  UIHealthBar* myHealth = nullptr;
  UIHealthBar* enemyHealth = nullptr;
  UIAvatar* myAvatar = nullptr;
  UIAvatar* enemyAvatar = nullptr;
  UIPlayerName* myName = nullptr;
  UIPlayerName* enemyName = nullptr;
  std::array<UIMessage*, 2> messages{};  // emote bubbles
  UICardsHub* hub(int team) const { return team == 0 ? myHub : enemyHub; }
  UIHealthBar* health(int team) const { return team == 0 ? myHealth : enemyHealth; }

  TurnLog turnLog;  // what both sides did in their latest turns

  // Requests from cards
  void CardHeld(CardObject& card) override;
  void DarkenScreen() override;
  void BrightenScreen() override;
  runtime::Container& layerAboveWindows() override { return *this; }
  void HealthChanged(int team, int by) override;

  // Turn clock, tooltips, and the icon for an effect on the whole board
  void StartTurnTime(Done onTimeUp);
  void StopTurnTime();
  UITurnTime* turnTime = nullptr;
  void ShowTooltip(CardObject* card);
  void HideTooltip();
  bool isTooltipVisible() const;
  CardObject* tooltipTarget() const;  // null once the tooltip has faded out
  // Shows an icon for a card whose skill changes the whole board. No card uses this yet.
  void AddGlobalEffectIcon(const std::string& cardID);
  void RemoveGlobalEffectIcon();
  void ShowGlobalHint(UIGlobalIcon* icon);
  void HideGlobalEffectHint();
  bool isGlobalEffectVisible() const;
  UIGlobalIcon* globalEffectTarget() const;
  void CreateDebug();                // adds buttons for developers, if the game runs in debug mode
  DebugProcs* debugProcs = nullptr;  // null unless in debug mode

 private:
  void AddToLayer(UIComponent* component, runtime::Container* layer);
  void CreateSide(int team);
  void CreateReplayDate();

  runtime::Container* componentsLayer_ = nullptr;
  std::vector<UIComponent*> components_;
  UITooltip* tooltip_ = nullptr;
  UIGlobalEffectHint* globalEffectHint_ = nullptr;
  UIGlobalIcon* globalEffectIcon_ = nullptr;
  runtime::Container* replayDate_ = nullptr;
};

}  // namespace battle
