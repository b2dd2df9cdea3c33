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

  specialTarget_ = &effectsContainer->make<runtime::Image>(texture("curse_glow")).center();
  specialTarget_->setScale(2);
  specialTarget_->visible = false;
  weaponTarget_ = &addFourQuadrants(*effectsContainer, texture("weapon_glow"));
  weaponTarget_->setScale(2);
  weaponTarget_->visible = false;
}

void UnitFigure::Removed() {
  if (isReplacing) return;  // the card is only changing layers
  effectsContainer = markersContainer = enemyGlow_ = weaponTarget_ = nullptr;
  specialTarget_ = nullptr;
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
  if (game.traits().has(COVERED_UNITS) && !isShowing) CreateCover();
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
  EffectElementBall(element, *this);
  EffectCardDestroy(game, element, position(), game.callback([this] { FlyOff(); }));
}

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
  const double width = half ? half->width() : 0, height = half ? half->height() : 0;
  // The picture is 100 pixels wide, so this is 0, and the two halves meet in the centre.
  const double distanceFromCentre = Game::MORV_SIZE / 2 - 1.8 * width;
  constexpr int rightSide = 1, leftSide = -1;  // the left half is mirrored
  for (const int side : {rightSide, leftSide}) {
    auto& image = enemyGlow_->make<runtime::Image>(half);
    image.scaleX = side;
    image.x = side * distanceFromCentre;
    image.y = -height / 2;
  }
  setUpdatable(true);
}

void UnitFigure::RemoveEnemyGlow() {
  if (enemyGlow_) enemyGlow_->removeFromParent();
  enemyGlow_ = nullptr;
}

void UnitFigure::SpecialSelectorTarget(bool show, int allowedTeam) {
  const bool isAllowed = allowedTeam < 0 || allowedTeam == team;
  if (specialTarget_) specialTarget_->visible = show && isAllowed;
}

void UnitFigure::WeaponSelectorTarget(bool show) {
  if (weaponTarget_ && isPlayers()) weaponTarget_->visible = show;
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
  for (runtime::Container* mark : {enemyGlow_, weaponTarget_}) {
    if (mark) mark->alpha = (1 + game.scene.tick) / 2;
  }
  if (specialTarget_ && specialTarget_->visible) specialTarget_->rotation += seconds;
  if (halfOfTurn_ != Half::none) UpdateTurn(seconds);
}

void UnitFigure::Shake() {
  x = parentCell->x + game.random.RandomNumber(shaking) * game.random.RandomSign();
  y = parentCell->y + game.random.RandomNumber(shaking) * game.random.RandomSign();
}

}  // namespace battle
