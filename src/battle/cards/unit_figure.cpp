#include "battle/cards/unit_figure.h"

#include <algorithm>
#include <utility>

#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/effects.h"
#include "battle/game.h"
#include "battle/mode.h"
#include "battle/sound_manager.h"

namespace battle {

namespace {

constexpr double shaking = 5;  // pixels to each side

// The width of a card that is turned over, in relation to its usual width
constexpr double turnSpeed = 5;           // by how much it changes per second
constexpr double widthOfEdge = 0.025;     // the card counts as seen from the edge
constexpr double widthAfterMidway = 0.1;  // the second half begins with this width
constexpr double widthAtEnd = 0.95;       // the turn ends

}  // namespace

// Life cycle

void UnitFigure::Entered() {
  CardObject::Entered();
  markersContainer = &make<runtime::Container>();
  effectsContainer = &make<runtime::Container>();
  AddSpecialTargetMark(*effectsContainer);
  weaponTargetMark_ = &effectsContainer->make<FourQuadrants>(texture("weapon_glow"));
  weaponTargetMark_->setScale(2);
  weaponTargetMark_->visible = false;
}

// Called when the unit has been removed from a hand or from the board.
void UnitFigure::Removed() {
  effectsContainer = markersContainer = enemyGlow_ = weaponTargetMark_ = nullptr;
  CardObject::Removed();
}

// Placement

// Plays the card: moves it from the hand to a free unit cell.
void UnitFigure::Use(CardCell* targetCell, const CardPlay& play) {
  if (!targetCell) return;
  CardObject::Use(targetCell, play);
  const bool isFreeUnitCell = targetCell->isForUnits() && !targetCell->childCard;
  if (!isFreeUnitCell || !game.scene.unitsContainer) return;  // the container is null after the battle

  MoveToLayer(*game.scene.unitsContainer, play);
  TakeCell(*targetCell);
  const auto onArrival = [this, play] {
    SetupInCell({.calcImmediately = play.calcImmidiatly, .setupCallback = play.useCallback});
  };
  SetDestination(targetCell->x, targetCell->y, Movement::steady, onArrival);
}

void UnitFigure::SetupInCell(const CellSetup& setup) {
  if (!setup.silent) {
    EmitParticles(game, "placementDust", *game.scene.CONTAINER_EFFECTS, position());
    game.sounds.PlaySound("card_unit_setup");
  }
  if (!isClone) SkillContainerVisibility(!isCovered());  // copies have no skill to show
  if (!isPlayers()) CreateEnemyGlow();
  PlacedOnBoard();
  if (setup.calcImmediately) game.mode->StartCalcs();  // resolves the board
  if (setup.setupCallback) setup.setupCallback();
}

// Turning over

void UnitFigure::Turn(std::function<void()> onMidway, std::function<void()> onTurned) {
  halfOfTurn_ = Half::first;
  onMidway_ = std::move(onMidway);
  onTurned_ = std::move(onTurned);
  setUpdatable(true);  // lets Update call UpdateTurn in each frame
}

// Narrows the card until it is seen from the edge, then widens it again.
void UnitFigure::UpdateTurn(double seconds) {
  const double change = turnSpeed * seconds;
  if (halfOfTurn_ == Half::first) {
    if (scaleX <= widthOfEdge) return BeginSecondHalf();
    scaleX = std::max(0.0, scaleX - change);
  } else {
    scaleX += change;
    if (scaleX > widthAtEnd) EndTurn();
  }
}

void UnitFigure::BeginSecondHalf() {
  scaleX = widthAfterMidway;
  halfOfTurn_ = Half::second;
  const auto onMidway = std::exchange(onMidway_, nullptr);
  onMidway();
}

void UnitFigure::EndTurn() {
  scaleX = 1;
  halfOfTurn_ = Half::none;
  const auto onTurned = std::exchange(onTurned_, nullptr);
  onTurned();
}

// Removal

void UnitFigure::Fall(const std::string& element) {
  isFalling_ = true;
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

// Adds the glow that marks the opponent's units.
void UnitFigure::CreateEnemyGlow() {
  if (!effectsContainer) return;
  RemoveEnemyGlow();
  enemyGlow_ = &effectsContainer->make<runtime::Container>();
  enemyGlow_->setScale(2);
  enemyGlow_->alpha = 0.5;

  const auto rightHalf = texture("corner_compare_marker_1");  // null in battles without card pictures
  const double height = rightHalf ? rightHalf->height() : 0;
  for (const int direction : {1, -1}) {  // the right half, and its mirror image on the left
    auto& image = enemyGlow_->make<runtime::Image>(rightHalf);
    image.scaleX = direction;
    image.y = -height / 2;  // centred
  }
  setUpdatable(true);  // lets Update change the glow's brightness in each frame
}

void UnitFigure::RemoveEnemyGlow() {
  if (enemyGlow_) enemyGlow_->removeFromParent();
  enemyGlow_ = nullptr;
}

void UnitFigure::WeaponSelectorTarget(bool show) {
  const bool canTakeWeapon = isPlayers();  // weapons are only played on units of their own side
  if (weaponTargetMark_ && canTakeWeapon) weaponTargetMark_->visible = show;
}

void UnitFigure::Desaturate() {
  constexpr runtime::Rgb untinted = 0xFFFFFF;  // the frame's picture is grey
  if (face) face->tintFrame(untinted);
}

// Called in each frame. Animates the unit's marks, and the unit itself while it is shaking or turned over.
void UnitFigure::Update(double seconds) {
  CardObject::Update(seconds);
  const bool isInHand = parentHub != nullptr;
  if (isInHand || isDestroyed) return;
  if (isShaking && parentCell) Shake();

  const double pulse = game.scene.tick;  // rises from 0 to 1 in a second, then falls back
  const double alpha = (1 + pulse) / 2;  // never 0, because these marks always have to be visible
  if (enemyGlow_) enemyGlow_->alpha = alpha;
  if (weaponTargetMark_) weaponTargetMark_->alpha = alpha;
  if (halfOfTurn_ != Half::none) UpdateTurn(seconds);
}

// Moves the unit to a random place near the centre of its cell.
void UnitFigure::Shake() {
  x = parentCell->x + game.random.RandomNumber(shaking) * game.random.RandomSign();
  y = parentCell->y + game.random.RandomNumber(shaking) * game.random.RandomSign();
}

}  // namespace battle
