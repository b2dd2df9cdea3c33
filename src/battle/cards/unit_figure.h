// A unit's figure on the board: it can be placed, glow, turn over, shake and fall. Its subclasses implement
// corners and fights.
#pragma once

#include "battle/cards/card_object.h"

namespace battle {

// Options for a unit that has arrived in its cell.
struct CellSetup {
  bool silent = false;          // without sound and particles
  bool calcImmediately = true;  // whether the board is resolved
  std::function<void()> setupCallback = {};
};

class UnitFigure : public CardObject {
 public:
  using CardObject::CardObject;

  // Placement
  void Use(CardCell* targetCell, const CardPlay& play = {}) override;
  void SetupInCell(const CellSetup& setup = {});  // to be called when the unit has arrived in its cell

  // Turns the card over. Calls `onMidway` when it is seen from the edge, and `onTurned` at the end.
  void Turn(std::function<void()> onMidway, std::function<void()> onTurned);

  // Removes a defeated unit. It bursts, and a ball of `element` flies to the screen corner of its side.
  // Destroy is called when the ball arrives.
  void Fall(const std::string& element);
  bool isFalling() const { return isFalling_; }  // defeated, but still on its way to the corner

  // Looks
  virtual void CreateEnemyGlow();
  void RemoveEnemyGlow();
  void WeaponSelectorTarget(bool show);  // shows or hides the mark of a unit that can take a weapon
  void Desaturate();                     // makes the frame grey
  bool isShaking = false;
  runtime::Container* effectsContainer = nullptr;
  runtime::Container* markersContainer = nullptr;

  void Removed() override;
  void Update(double seconds) override;

 protected:
  void Entered() override;
  virtual void PlacedOnBoard() {}  // called when the unit has been placed, before the board is resolved
  runtime::Container* enemyGlow_ = nullptr;

 private:
  void FlyOff();
  void UpdateTurn(double seconds);
  void BeginSecondHalf();
  void EndTurn();
  void Shake();

  enum class Half { none, first, second };
  Half halfOfTurn_ = Half::none;  // `none` unless the card is being turned over
  std::function<void()> onMidway_, onTurned_;

  bool isFalling_ = false;
  runtime::Container* weaponTargetMark_ = nullptr;  // see WeaponSelectorTarget
};

}  // namespace battle
