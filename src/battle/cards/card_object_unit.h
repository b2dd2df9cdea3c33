// A fighting unit: its four corners, hits and defeat, and everything that changes it.
#pragma once

#include <optional>

#include "battle/cards/assist_links.h"
#include "battle/cards/debuffs.h"
#include "battle/cards/equipment.h"
#include "battle/cards/unit_figure.h"
#include "battle/effects.h"

namespace battle {

// Options for a change of the corners.
struct ParamsChange {
  bool canBeNegative = true;
  Done callback = {};
};

// Options for a hit.
struct HitOptions {
  bool autoDefeat = false;          // defeats the unit at once, not in the course of the resolution
  bool alwaysCheckResults = false;  // notifies the mode of the defeat even with `autoDefeat`
};

struct DefeatOptions {
  bool forced = false;        // notifies the mode even if the unit survives
  bool restartCalcs = false;  // resolves the board when the unit has been destroyed
  bool sendsEvent = true;     // notifies skills that react to defeats
};

class CardObjectUnit : public UnitFigure {
 public:
  using UnitFigure::UnitFigure;

  // The values at the four corners. Every change is added to the current values, and undone by subtracting
  // the same amounts.
  void ChangeParams(int value, Done callback = {}) {
    ChangeParams(value, ParamsChange{.callback = std::move(callback)});
  }
  void ChangeParams(int value, const ParamsChange& change);
  void ChangeParams(const Corners& separated, CornerChange animation, const ParamsChange& change = {});
  void ReduceCorner(int subtractedIndex, int subtractableValue);
  // Temporary raises of the corners. They end when neighbouring units have been compared, or in the last step
  // of the resolution. Call EndCornerRaises before copying the corners, and before the unit leaves the board.
  enum class Until { comparison, endStep };
  void Raise(const Corners& values, Until until);      // adds the values to the corners until then
  void EndCornerRaises(Until until = Until::endStep);  // endStep ends both kinds of raises
  void CacheParams(const Corners& corners);  // sets the corners when the unit is next added to the scene
  const std::optional<Corners>& cachedParams() const { return cachedParams_; }
  void UpdateParamsTexts();
  int GetPower(bool onlybase = false) const;  // the sum of all corners

  // Hits. If the unit is hit on its last life, it waits for its defeat and ignores further hits.
  void TakeHit(CardObject* instigator, const HitOptions& options = {});
  void CallOffDefeat();  // for a unit that was hit and waits for its defeat: it can fight again
  void Defeat(const DefeatOptions& options = {});  // takes a life
  int hitPoints = 1;                               // lives; shields add more
  int damage = 1;                                  // the unit attacks only while this is above 0
  bool isAttacked = false;                         // waits for its defeat
  bool isImmune = false;                           // survives all hits
  bool isTargeted = false;  // a wreck has aimed at it, so no wreck does so again (see ShootAsWreck)
  bool canLooseAssistsOnTakingHit = true;
  std::string instigatorElement;  // the attacker's element, which determines how this unit bursts
  // Called when the unit is hit. Used by mines and the special card "suicide".
  std::function<void(CardObject* instigator, CardObjectUnit& unit)> specialToggleHandler;

  // Destruction, which usually costs the unit's side 1 health
  void Destroy() override;
  bool isHealer = false;  // the side gains 1 health instead
  void CostNoHealthWhenDestroyed() { canHitOwner_ = false; }
  bool canHitOwner() const { return canHitOwner_; }  // whether its side's health changes at all

  Debuffs debuffs{*this};      // spells that weaken the unit
  AssistLinks links{*this};    // to neighbouring units of its side
  Equipment equipment{*this};  // a weapon or the marker of a special card
  EffectHandle frozenFx;       // the ice on a frozen unit

  // Turns the unit over. FlipTo decides whether the unit changes sides.
  enum class FlipTo { otherTeam, sameTeam, face };  // `face` only uncovers a face-down unit
  void Flip(FlipTo to, Done callback = {}, std::function<void()> midflip = {});
  void ChangeTeam();

  void SetGlobalEffect(GlobalEffect* effect);
  void RemoveGlobalEffect(GlobalEffect* effect = nullptr);

  // Looks
  void CreateSkilledImages() override;
  // Shows or hides the corner values. Changes aren't animated while the values are hidden.
  void ShowParams(bool visible);
  bool areParamsShown() const { return face && face->values().visible; }

  void Removed() override;
  void Update(double seconds) override;

 protected:
  void CreateParams() override;
  void Register() override;
  void Unregister() override;
  void PlacedOnBoard() override;

 private:
  void EndRaisesOfKind(Until kind);
  void WaitForDefeat(const CardObject* instigator);
  enum class NextStep { none, checkResults, resolveBoard };
  void LoseLife(NextStep whenDestroyed, bool sendsEvent = true);

  std::optional<Corners> cachedParams_;
  std::array<Corners, 2> raises_{};  // temporary raises, indexed by Until
  NextStep whenDestroyed_ = NextStep::checkResults;
  bool canHitOwner_ = true;
  GlobalEffect* globalEffect_ = nullptr;
};

}  // namespace battle
