// The unit that fights: four corners, hits, defeat, and everything that changes it.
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

  // Corners. Changes add up in place; taking one away subtracts exactly what it added.
  void ChangeParams(int value, Done callback = {}, bool canBeNegative = true,
                    const Corners* separated = nullptr);
  // For one pass. Whoever takes the corners along ends this first.
  enum class Until { comparison, endStep };
  void Raise(const Corners& values, Until until);
  void EndRaises(Until until = Until::endStep);  // those of the comparison end with the others
  void CacheParams(const Corners& corners);      // what the card has when it is built anew
  const std::optional<Corners>& cachedParams() const { return cachedParams_; }
  void UpdateParamsTexts();
  int GetPower(bool onlybase = false) const;  // the sum

  // Hits. A hit on the last life queues the unit for its defeat; an attacked unit ignores further hits.
  void TakeHit(CardObject* instigator, bool autoDefeat = false, bool alwaysCheckResults = false,
               int subtractedIndex = -1, int subtractableValue = 0);
  void Defeat(bool forced = false, bool restartCalcs = false);
  void Destroy() override;  // costs its side health and reports
  bool isAttacked = false;
  bool isImmune = false;
  bool isHealer = false;    // its destruction heals its side
  bool canHitOwner = true;  // its destruction changes its side's health
  bool canLooseAssistsOnTakingHit = true;
  std::string instigatorElement;  // how it is destroyed
  std::function<void(CardObject* instigator, CardObjectUnit& unit)> specialToggleHandler;  // a mine goes off

  // Spells
  void Debuff(int value, const std::string& element, Done callback);  // after 500 ms
  void RemoveDebuff(int value, const std::string& element);
  void RemoveAllDebuffs();
  std::map<std::string, bool> inflictedDebuffs;  // by element
  const std::optional<Corners>& debuffValues() const { return debuffValues_; }

  // Assist links between neighbours of one side, each worth 1 on all corners of both
  void Assist(Done callback = {});
  void RemoveAllAssists();
  void RemoveAssisted(CardObjectUnit& partner);
  void CompleteLink(const CardObjectUnit& partner, Done counted);  // its chain has swung shut
  bool canAssist = true;
  std::vector<CardObjectUnit*> assisted;

  // One place for a weapon or a special's marker: putting one on takes the other off first
  void EquipWeapon(const CardInfo& weapon, int power);
  void RemoveWeapon(Done callback = {});
  int weaponPower = 0;
  std::string weaponName;
  struct Marker {
    std::string action;
    std::function<void(CardObjectUnit& unit, Done undone)> undo = {};  // takes back what its card has changed
  };
  void SetMarker(Marker marker, Done callback = {}, bool silent = false, bool showAnim = true);
  void CompleteMarkerEquiping();
  void RemoveMarker(Done callback = {});
  void SetCoercionValues(const Corners& values);  // added to the corners, until the marker goes
  EffectUse frozenFx;

  // Turning over. Who starts a flip says whether the side changes at its end.
  enum class FlipTo { otherSide, sameSide, face };  // face: an opponent's covered card is shown
  void Flip(FlipTo to, Done callback = {}, std::function<void()> midflip = {});
  void ChangeTeam();

  void SwapCorners(int one, int other, Done callback);  // opposite ones; their values pass each other

  void SetGlobalEffect(GlobalEffect* effect);
  void RemoveGlobalEffect(GlobalEffect* effect = nullptr);

  // Looks
  void CreateSkilledImages() override;
  void ShowParams(bool visible);  // hidden values don't tell about changes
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
  std::array<Corners, 2> raises_{};  // by their end
  std::function<void(CardObjectUnit& unit, Done undone)> undoMarker_;
  GlobalEffect* globalEffect_ = nullptr;
  bool isAutodefeated_ = false, alwaysCheckResults_ = false, restartCalcs_ = false;

  // Links under way
  struct Chain {
    EffectUse effect;
    bool hasRaisedCorners = false;  // has raised the corners
  };
  std::vector<Chain> assistChains_;  // one for each partner in `assisted`
  std::vector<CardObjectUnit*> toAssist_;
  CardObjectUnit* linking_ = nullptr;
  Done assistCallback_;

  // Pictures in the upper layer
  runtime::Image* armed_ = nullptr;
  runtime::Image* marker_ = nullptr;
  runtime::Image* markerGlow_ = nullptr;
};

}  // namespace battle
