#include "battle/cards/unit_figure.h"

#include <algorithm>
#include <utility>

#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/effects.h"
#include "battle/game.h"
#include "battle/mode.h"
#include "battle/mode_traits.h"
#include "battle/sound_manager.h"

namespace battle {

namespace {

constexpr double shaking = 5;    // pixels to each side
constexpr double turnSpeed = 5;  // change of a card's scaleX per second while it is turned over

}  // namespace

// Life cycle

void UnitFigure::Added() {
  CardObject::Added();
  if (effectsContainer) return;  // the card has only changed layers
  markersContainer = &make<runtime::Container>();
  effectsContainer = &make<runtime::Container>();

  specialTargetMark_ = &effectsContainer->make<runtime::Image>(texture("curse_glow")).center();
  specialTargetMark_->setScale(2);
  specialTargetMark_->visible = false;
  weaponTargetMark_ = &addFourQuadrants(*effectsContainer, texture("weapon_glow"));
  weaponTargetMark_->setScale(2);
  weaponTargetMark_->visible = false;
}

void UnitFigure::Removed() {
  if (isReplacing) return;  // the card is only changing layers
  effectsContainer = markersContainer = enemyGlow_ = weaponTargetMark_ = nullptr;
  specialTargetMark_ = nullptr;
  CardObject::Removed();
}

// Placement

void UnitFigure::Use(CardCell* targetCell, const CardPlay& play) {
  if (!targetCell) return;
  CardObject::Use(targetCell, play);
  const bool isFreeUnitCell = targetCell->isForUnits() && !targetCell->childCard;
  if (!isFreeUnitCell || !game.scene.unitsContainer) return;

  MoveToLayer(*game.scene.unitsContainer, play);
  TakeCell(*targetCell);
  // CardObject::Use has turned the card face up, but in raids the enemy's units are placed face down.
  const bool isPlacedFaceDown = game.traits().has(COVERED_UNITS) && !isShowing;
  if (isPlacedFaceDown) CreateCover();
  SetDestination(targetCell->x, targetCell->y, Movement::steady, [this, play] {
    SetupInCell({.calcImmediately = play.calcImmidiatly, .setupCallback = play.useCallback});
  });
}

void UnitFigure::SetupInCell(const CellSetup& setup) {
  if (!setup.silent) {
    EmitParticles(game, "pe_cardset", *game.scene.CONTAINER_EFFECTS, position());
    game.sounds.PlaySound("card_unit_setup");
  }
  if (!isClone) SkillContainerVisibility(!isCovered());
  if (!isPlayers()) CreateEnemyGlow();
  PlacedOnBoard();
  if (setup.calcImmediately) game.mode->StartCalcs();
  if (setup.setupCallback) setup.setupCallback();
}

// Turning over

void UnitFigure::Turn(std::function<void()> onMidway, std::function<void()> onTurned) {
  halfOfTurn_ = Half::first;
  onMidway_ = std::move(onMidway);
  onTurned_ = std::move(onTurned);
  setUpdatable(true);
}

// Narrows the card until it is seen from the edge, then widens it again.
void UnitFigure::UpdateTurn(double seconds) {
  const double change = turnSpeed * seconds;
  if (halfOfTurn_ == Half::second) {
    scaleX += change;
    if (scaleX <= 0.95) return;
    scaleX = 1;
    halfOfTurn_ = Half::none;
    const auto onTurned = std::exchange(onTurned_, nullptr);
    onTurned();
  } else if (scaleX > 0.025) {
    scaleX = std::max(0.0, scaleX - change);
  } else {
    scaleX = 0.1;
    halfOfTurn_ = Half::second;
    const auto onMidway = std::exchange(onMidway_, nullptr);
    onMidway();
  }
}

// Removal

void UnitFigure::Fall(const std::string& element) {
  visible = false;
  LeaveCell();
  EffectElementBall(element, *this);  // shown in place of the invisible unit, which it follows
  const auto onBurst = [this] { FlyOff(); };
  EffectCardDestroy(game, element, position(), game.callback(onBurst));
}

// Moves the unit, followed by its ball, to the screen corner of its side, and destroys it there.
void UnitFigure::FlyOff() {
  StopMove();  // ends an earlier movement, during which the new destination would be ignored
  const runtime::Point corner = game.scene.cornerOf(team);
  SetDestination(corner.x, corner.y, Movement::steady, [this] { Destroy(); });
}

// Looks

void UnitFigure::CreateEnemyGlow() {
  if (!effectsContainer) return;
  RemoveEnemyGlow();
  enemyGlow_ = &effectsContainer->make<runtime::Container>();
  enemyGlow_->setScale(2);
  enemyGlow_->alpha = 0.5;
  const auto half = texture("corner_compare_marker_1");  // null in battles without card pictures
  const double height = half ? half->height() : 0;
  for (const int direction : {1, -1}) {  // the right half, and its mirror image on the left
    auto& image = enemyGlow_->make<runtime::Image>(half);
    image.scaleX = direction;
    image.y = -height / 2;
  }
  setUpdatable(true);  // lets the glow pulse
}

void UnitFigure::RemoveEnemyGlow() {
  if (enemyGlow_) enemyGlow_->removeFromParent();
  enemyGlow_ = nullptr;
}

void UnitFigure::SpecialSelectorTarget(bool show, int allowedTeam) {
  const bool isAllowed = allowedTeam == team || allowedTeam < 0;  // -1 allows both teams
  if (specialTargetMark_) specialTargetMark_->visible = show && isAllowed;
}

void UnitFigure::WeaponSelectorTarget(bool show) {
  if (weaponTargetMark_ && isPlayers()) weaponTargetMark_->visible = show;
}

void UnitFigure::Desaturate() {
  if (face) face->tintFrame(0xFFFFFF);
}

void UnitFigure::Update(double seconds) {
  CardObject::Update(seconds);
  const bool isInHand = parentHub != nullptr;
  if (isInHand || isDestroyed) return;
  if (isShaking && parentCell) Shake();
  // These marks never fade out completely, because they always have to be visible.
  const double pulse = game.scene.tick;  // rises from 0 to 1 in a second, then falls back
  for (runtime::Container* mark : {enemyGlow_, weaponTargetMark_}) {
    if (mark) mark->alpha = (1 + pulse) / 2;
  }
  if (specialTargetMark_ && specialTargetMark_->visible) specialTargetMark_->rotation += seconds;
  if (halfOfTurn_ != Half::none) UpdateTurn(seconds);
}

void UnitFigure::Shake() {
  x = parentCell->x + game.random.RandomNumber(shaking) * game.random.RandomSign();
  y = parentCell->y + game.random.RandomNumber(shaking) * game.random.RandomSign();
}

}  // namespace battle
