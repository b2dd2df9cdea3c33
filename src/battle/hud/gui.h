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

  // What is shown of each side. Parts that the mode doesn't show are null.
  struct Side {
    runtime::Container* layer = nullptr;  // its origin is the side's upper corner of the screen
    UIAvatar* avatar = nullptr;
    UIPlayerName* name = nullptr;
    UIHealthBar* health = nullptr;
    UIMessage* message = nullptr;  // the emote bubble
    UICardsHub* hub = nullptr;     // the hand
  };
  const Side& side(int team) const { return parts_.sides[team]; }
  UIAvatar* myAvatar() const { return side(0).avatar; }
  UIAvatar* enemyAvatar() const { return side(1).avatar; }
  UIPlayerName* myName() const { return side(0).name; }
  UIPlayerName* enemyName() const { return side(1).name; }
  UIHealthBar* myHealth() const { return side(0).health; }
  UIHealthBar* enemyHealth() const { return side(1).health; }
  UICardsHub* myHub() const { return side(0).hub; }
  UICardsHub* enemyHub() const { return side(1).hub; }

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
  UITurnTime* turnTime() const { return parts_.turnTime; }  // null if the mode has no clock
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

  // For developers

  void CreateDebug();  // adds their buttons, if the game runs in debug mode
  DebugProcs* debugProcs() const { return parts_.debugProcs; }  // null unless in debug mode

 private:
  void AddToLayer(UIComponent* component, runtime::Container* layer);
  void CreateSide(int team);
  void CreateReplayDate();
  bool isForDevelopers() const;

  // All that `Create` adds. Parts that the mode doesn't show are null.
  struct Parts {
    runtime::Container* componentsLayer = nullptr;
    std::array<Side, 2> sides;  // by team
    UITurnTime* turnTime = nullptr;
    runtime::Container* replayDate = nullptr;
    UITooltip* tooltip = nullptr;
    UIGlobalEffectHint* globalEffectHint = nullptr;
    UIGlobalIcon* globalEffectIcon = nullptr;
    DebugProcs* debugProcs = nullptr;
  };
  Parts parts_;
  std::vector<UIComponent*> components_;
};

}  // namespace battle
