// A fighting unit: its four corners, hits and defeat, and everything that changes it.
#pragma once

#include <map>
#include <optional>

#include "battle/cards/unit_figure.h"
#include "battle/effects.h"

namespace battle {

class CardObjectUnit : public UnitFigure {
 public:
  CardObjectUnit(Game& game, const CardInfo& cardInfo, double x = 0, double y = 0, int team = 0);
  ~CardObjectUnit() override;

  // Corners. Changes are added to the current values; taking one back subtracts exactly what it added.
  void ChangeParams(int value, Done callback = {}, bool canBeNegative = true,
                    const Corners* separated = nullptr);
  // Raises the corners until the comparison or the end step of the current resolution. Call EndRaises before
  // copying the corners, and before the unit leaves the board.
  enum class Until { comparison, endStep };
  void Raise(const Corners& values, Until until);
  void EndRaises(Until until = Until::endStep);  // endStep also ends the raises until the comparison
  void CacheParams(const Corners& corners);      // corners to set when the unit is next added to the scene
  const std::optional<Corners>& cachedParams() const { return cachedParams_; }
  void UpdateParamsTexts();
  int GetPower(bool onlybase = false) const;  // the sum of all corners

  // Hits. A hit on the last life queues the unit for its defeat; further hits are ignored then.
  void TakeHit(CardObject* instigator, bool autoDefeat = false, bool alwaysCheckResults = false,
               int subtractedIndex = -1, int subtractableValue = 0);
  void Defeat(bool forced = false, bool restartCalcs = false);
  void Destroy() override;  // reduces its side's health and notifies the mode
  bool isAttacked = false;
  bool isImmune = false;
  bool isHealer = false;    // its destruction heals its side
  bool canHitOwner = true;  // its destruction changes its side's health
  bool canLooseAssistsOnTakingHit = true;
  std::string instigatorElement;  // the attacker's element, which its burst shows
  // Called when the unit is hit. Used by mines and the special card "suicide".
  std::function<void(CardObject* instigator, CardObjectUnit& unit)> specialToggleHandler;

  // Spells
  void Debuff(int value, const std::string& element, Done callback);  // takes effect after 500 ms
  void RemoveDebuff(int value, const std::string& element);
  void RemoveAllDebuffs();
  std::map<std::string, bool> inflictedDebuffs;  // by element: whether such a spell weakens the unit
  const std::optional<Corners>& debuffValues() const { return debuffValues_; }

  // Assist links between neighbouring units of one side. Each link adds 1 to all corners of both units.
  void Assist(Done callback = {});
  void RemoveAllAssists();
  void RemoveAssisted(CardObjectUnit& partner);
  // Called when the chain to `partner` has closed. Raises the corners.
  void CompleteLink(const CardObjectUnit& partner, Done counted);
  bool canAssist = true;
  std::vector<CardObjectUnit*> assisted;

  // A unit has one place for a weapon or a special card's marker: adding one removes the other first.
  void EquipWeapon(const CardInfo& weapon, int power);
  void RemoveWeapon(Done callback = {});
  int weaponPower = 0;
  std::string weaponName;
  struct Marker {
    std::string action;
    std::function<void(CardObjectUnit& unit, Done undone)> undo = {};  // reverts the special card's changes
  };
  void SetMarker(Marker marker, Done callback = {}, bool silent = false, bool showAnim = true);
  void CompleteMarkerEquiping();
  void RemoveMarker(Done callback = {});
  void SetCoercionValues(const Corners& values);  // added to the corners until the marker is removed
  EffectUse frozenFx;

  // Turning over. FlipTo decides whether the unit changes sides at the end.
  enum class FlipTo { otherSide, sameSide, face };  // face: uncovers an opponent's card
  void Flip(FlipTo to, Done callback = {}, std::function<void()> midflip = {});
  void ChangeTeam();

  void SwapCorners(int one, int other, Done callback);  // swaps the values of two opposite corners

  void SetGlobalEffect(GlobalEffect* effect);
  void RemoveGlobalEffect(GlobalEffect* effect = nullptr);

  // Looks
  void CreateSkilledImages() override;
  void ShowParams(bool visible);  // while they are hidden, changes aren't animated either
  bool areParamsShown() const { return face && face->values.visible; }

  void Removed() override;
  void Update(double seconds) override;

 protected:
  void CreateParams() override;
  void PlacedOnBoard() override;

 private:
  void LinkNext();
  void Link(CardObjectUnit& partner, Done shown);
  void Unlink(CardObjectUnit& partner);
  void ShowArmed();

  std::optional<Corners> cachedParams_, debuffValues_, coercionValues_;
  std::array<Corners, 2> raises_{};  // by the value of Until
  std::function<void(CardObjectUnit& unit, Done undone)> undoMarker_;
  GlobalEffect* globalEffect_ = nullptr;
  bool isAutodefeated_ = false, alwaysCheckResults_ = false, restartCalcs_ = false;

  // Links to partners
  struct Chain {
    EffectUse effect;
    bool hasRaisedCorners = false;
  };
  std::vector<Chain> assistChains_;  // one for each partner in `assisted`
  std::vector<CardObjectUnit*> toAssist_;
  CardObjectUnit* linking_ = nullptr;
  Done assistCallback_;

  // Pictures in markersContainer
  runtime::Image* armed_ = nullptr;
  runtime::Image* marker_ = nullptr;
  runtime::Image* markerGlow_ = nullptr;
};

}  // namespace battle
