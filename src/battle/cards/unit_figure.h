// A unit as a figure on the board: it is set down, glows, turns over, shakes and falls. What a fight does to
// its corners is up to the unit that stands in it.
#pragma once

#include "battle/cards/card_object.h"

namespace battle {

class UnitFigure : public CardObject {
 public:
  using CardObject::CardObject;

  // Onto the board
  void Use(CardCell* targetCell, const CardPlay& play = {}) override;
  void SetupInCell(bool silent = false, bool calcImmediately = true,
                   std::function<void()> setupCallback = {});

  // Turning over
  void Turn(std::function<void()> midway, std::function<void()> turned);

  // Off the board: bursts, and its ball flies to the corner of its side, where it is destroyed.
  void Fall(const std::string& element);
  bool isFalling() const { return !visible && !parentCell; }  // not yet paid for

  // Looks
  virtual void CreateEnemyGlow();
  void RemoveEnemyGlow();
  void SpecialSelectorTarget(bool show, int allowedTeam = -1);
  void WeaponSelectorTarget(bool show);
  void Desaturate();  // grey frame
  bool isShaking = false;
  runtime::Container* effectsContainer = nullptr;
  runtime::Container* markersContainer = nullptr;

  void Added() override;
  void Removed() override;
  void Update(double seconds) override;

 protected:
  virtual void PlacedOnBoard() {}  // set down, before the board is resolved
  runtime::Container* enemyGlow_ = nullptr;

 private:
  void FlyOff();
  void UpdateTurn(double seconds);

  enum class Half { none, first, second };
  Half turning_ = Half::none;
  std::function<void()> midway_, turned_;

  // Marks of what the selected card may go to
  runtime::Image* specialTarget_ = nullptr;
  runtime::Container* weaponTarget_ = nullptr;
};

}  // namespace battle
