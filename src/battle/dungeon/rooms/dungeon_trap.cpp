#include "battle/dungeon/rooms/dungeon_trap.h"

#include <algorithm>

#include "battle/board/grid.h"
#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/checked_reader.h"
#include "battle/dungeon/mode_dungeon.h"
#include "battle/sound_manager.h"
#include "bridge/card_face.h"

namespace battle {

namespace {

constexpr double meleeDamage = 0.05, arrowDamage = 0.02;  // shares of the hero's health
constexpr double poisonShare = 0.1;                       // share of an arrow's damage
constexpr int trapReach = 180;                            // pixels
constexpr const char *spikes = "trap_spike", *saw = "trap_saw", *launcher = "trap_arrows";

}  // namespace

// Throws an error if the map describes no valid trap.
DungeonTrap::DungeonTrap(Game& game, Room& room, const RoomObject& object)
    : Entity(game, object.x, object.y),
      properties(object),
      kind(object.name),
      isMelee(object.name != launcher),
      room_(room),
      angle_(object.rotation * FMath::RAD),
      isActived_(properties.startActived),
      isOut_(properties.startOpened) {
  const std::vector<CardCell*>& cells = game.scene.unitCells;
  const CheckedReader reader(object.source);
  for (const int id : properties.path) {
    const int lastID = static_cast<int>(cells.size()) - 1;
    const int validID = reader.inRange("path", id, /*least=*/0, lastID);
    path_.push_back(cells[validID]);
  }
  if (!isMelee && path_.empty()) reader.fail("path", "a launcher needs a goal");
  const bool isKnown = kind == spikes || kind == saw || kind == launcher;
  if (!isKnown) reader.fail("name", "no trap is named " + kind);
}

void DungeonTrap::ActivateAsPenalty() {
  isActived_ = true;
  isPenalty_ = true;
}

void DungeonTrap::EndPenalty() {
  if (isPenalty_) isActived_ = false;
  isPenalty_ = false;
}

// The dungeon phase

void DungeonTrap::UpdateState(Done done) {
  const int turn = room_.mode.turn;     // `done` may begin the next one
  const bool hasPath = !path_.empty();  // false for spikes, and for a saw that stays where it is
  if (!isActived_) {
    lastActionTurn_ = turn;  // so that the trap's delay begins when it is activated
    done();
  } else if (!isMelee) {
    Shoot(turn, done);
  } else if (hasPath) {
    Move(turn, done);
  } else {
    done();  // first, because the next trap doesn't have to wait for spikes
    UpdateSpikes(turn);
  }
}

void DungeonTrap::UpdateSpikes(int turn) {
  const int delay = isOut_ ? properties.delay_opened : properties.delay_closed;
  const bool isDelayOver = turn > lastActionTurn_ + delay;
  if (isDelayOver) {  // the spikes move instead of hitting
    lastActionTurn_ = turn;
    isOut_ = !isOut_;
    trapContainer_->visible = isOut_;
    if (!isOut_) EndPenalty();  // spikes that a wrong step in the puzzle has activated only extend once
  } else if (isOut_) {
    game.sounds.PlaySound("card_comparing_start", /*volume=*/0.6);
    HitIfInReach(turn);
  }
}

void DungeonTrap::Move(int turn, const Done& done) {
  // The map has two delays for each trap. Saws wait for one and the other in turn.
  const int delay = usesOpenedDelay_ ? properties.delay_opened : properties.delay_closed;
  const bool isWaiting = turn <= lastActionTurn_ + delay;
  if (isWaiting) return done();

  lastActionTurn_ = turn;
  usesOpenedDelay_ = !usesOpenedDelay_;
  pathIndex_ = (pathIndex_ + 1) % path_.size();  // after the path's end, the saw returns to its first cell
  letNextTrapAct_ = done;
  game.sounds.PlaySound("saw");
  sparks_ = EmitParticles(game, "sawSparks", /*layer=*/*this);
  if (sparks_.running()) sparks_.get()->color = runtime::Color(0xFFA800);
  setUpdatable(true);  // Update moves the saw
}

// Called in each frame while a saw moves.
void DungeonTrap::Update(double seconds) {
  constexpr double nearEnough = 2;  // pixels
  const runtime::Point goal = path_[pathIndex_]->position();
  const runtime::Point remainingWay = goal - position();
  if (remainingWay.length() >= nearEnough) {
    constexpr double spin = 10;   // radians per second
    constexpr double easing = 8;  // share of the remaining way per second
    const runtime::Point step = remainingWay * std::min(1.0, easing * seconds);
    rotation += spin * seconds;
    HitInPassing(step);
    setPosition(position() + step);
    return;
  }

  setUpdatable(false);
  sparks_.end();
  EndPenalty();  // a saw that a wrong step in the puzzle has activated only moves by one cell
  HitIfInReach(lastActionTurn_);  // at most one hit for the turn in which the saw began to move
  LetNextTrapAct();
  setPosition(goal);  // less than two pixels away
}

// Hits the hero if the saw passes the hero in this step, however far it moves in one frame.
void DungeonTrap::HitInPassing(runtime::Point step) {
  const runtime::Point toHero = room_.playerUnit->position() - position();
  // The share of the step after which the saw is nearest to the hero (a projection)
  const double dotProduct = toHero.x * step.x + toHero.y * step.y;
  const double squaredLength = step.x * step.x + step.y * step.y;
  const double share = dotProduct / squaredLength;
  const bool isApproaching = share > 0;
  if (!isApproaching) return;

  const runtime::Point nearestPoint = position() + step * std::min(1.0, share);
  HitIfInReach(nearestPoint, lastActionTurn_);
}

// Shoots an arrow, which calls `done` at its target. If the launcher has to wait, calls `done` at once.
void DungeonTrap::Shoot(int turn, const Done& done) {
  EndPenalty();  // a launcher that a wrong step has activated only gets this turn, even if it has to wait
  const bool isWaiting = turn <= lastActionTurn_ + properties.delay_opened;
  if (isWaiting) return done();
  lastActionTurn_ = turn;
  const runtime::Point target = path_[0]->position();
  const auto onStep = [this, turn](Point arrow) { HitIfInReach(arrow, turn); };
  EffectDungeonTrapArrow(game, position(), target, onStep, done);
}

// Hits

void DungeonTrap::LetNextTrapAct() {
  if (!room_.phases.isDungeonPhase()) return;
  const Done callback = letNextTrapAct_;
  letNextTrapAct_ = {};
  callback();  // does nothing if no trap is waiting
}

// `at` is the position of the trap, or of its arrow.
void DungeonTrap::HitIfInReach(runtime::Point at, int turn) {
  const CardObjectUnitDungeon& hero = *room_.playerUnit;
  const bool hasHit = hitTurnID_ == turn;  // in this turn
  if (!isOut_ || hasHit) return;
  const int distance = FMath::Dist(at.x, at.y, hero.x, hero.y);
  if (distance > trapReach) return;
  hitTurnID_ = turn;
  HitHero();
}

// Hurts the hero, unless the hero blocks the blade or evades the arrow. Arrows are poisoned.
void DungeonTrap::HitHero() {
  CardObjectUnitDungeon& hero = *room_.playerUnit;
  const int saveChance = isMelee ? hero.block : hero.evasion;  // blades can be blocked, and arrows evaded
  const bool isSaved = game.random.RandomInt(99) < saveChance;
  const double damageShare = isMelee ? meleeDamage : arrowDamage;

  CardObjectUnitDungeon::Hit hit;
  hit.damage = static_cast<int>(hero.maxHealth * damageShare);
  hit.isBlocked = isSaved && isMelee;
  hit.isEvaded = isSaved && !isMelee;
  if (!isSaved) game.sounds.PlaySound("sword_hit");
  hero.Take(hit);

  const bool isPoisoned = !isMelee && !isSaved;
  if (isPoisoned) room_.statuses.Harm(Status::poisoning, hero, hit.damage * poisonShare);
}

// Appearance

// Called when the trap has been added to the room. Creates its pictures.
void DungeonTrap::Added() {
  Entity::Added();
  visible = properties.startVisible;
  if (kind == spikes) {
    AddSpikes();
  } else {
    trapContainer_ = &make<runtime::Container>();
    if (kind == saw) {
      bridge::addFourQuadrants(*trapContainer_, game.texture(saw));
    } else {
      trapContainer_->make<runtime::Image>(game.texture(launcher)).center();
      rotation = angle_;
    }
  }
  trapContainer_->visible = isOut_;
}

// Adds four holes, which always stay visible, and a spike in each of them.
void DungeonTrap::AddSpikes() {
  // The rear ones come first, because the front spikes cover them.
  const std::array places{Point{-54, -54}, Point{54, -54}, Point{-54, 54}, Point{54, 54}};
  for (const Point place : places) {
    auto& hole = make<runtime::Image>(game.texture("trap_hole")).center();
    hole.setPosition(place);
  }
  trapContainer_ = &make<runtime::Container>();
  for (const Point place : places) {
    auto& spike = trapContainer_->make<runtime::Image>(game.texture(spikes)).center();
    spike.pivotY = 0.7 * spike.height();  // near its lower end, which is in the hole
    spike.setPosition(place);
  }
}

}  // namespace battle
