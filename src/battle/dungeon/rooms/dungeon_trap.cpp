#include "battle/dungeon/rooms/dungeon_trap.h"

#include <algorithm>
#include <utility>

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

DungeonTrap::DungeonTrap(Game& game, Room& room, const RoomObject& object)
    : Entity(game, object.x, object.y),
      properties(object),
      kind(object.name),
      isMelee(object.name != launcher),
      room_(room),
      angle_(object.rotation * FMath::RAD),
      isActived_(properties.startActived),
      isOut_(properties.startOpened) {
  const auto& cells = game.scene.unitCells;
  const CheckedReader reader(object.source);
  for (const int id : properties.path) {
    path_.push_back(cells[reader.inRange("path", id, 0, static_cast<int>(cells.size()) - 1)]);
  }
  if (!isMelee && path_.empty()) reader.fail("path", "a launcher needs a goal");
  if (kind != spikes && kind != saw && kind != launcher) reader.fail("name", "no trap is named " + kind);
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
  const int turn = room_.mode.turn;
  if (!isActived_) {
    lastActionTurn_ = turn;  // so that the trap's delay begins when it is activated
    done();
  } else if (path_.empty()) {  // spikes, or a saw that doesn't move
    done();  // first, because no trap has to wait for spikes; this may even begin the next turn
    UpdateSpikes(turn);
  } else if (isMelee) {
    Move(turn, std::move(done));
  } else {
    Shoot(turn, done);
  }
}

void DungeonTrap::UpdateSpikes(int turn) {
  const int delay = isOut_ ? properties.delay_opened : properties.delay_closed;
  if (turn > lastActionTurn_ + delay) {  // the spikes move instead of hitting
    lastActionTurn_ = turn;
    isOut_ = !isOut_;
    trapContainer_->visible = isOut_;
    if (!isOut_) EndPenalty();  // spikes that a wrong step in the puzzle has activated only extend once
  } else if (isOut_) {
    game.sounds.PlaySound("card_comparing_start", 0.6);
    HitIfInReach(turn);
  }
}

void DungeonTrap::Move(int turn, Done done) {
  // Saws don't open or close: they wait for the map's two delays in turn.
  const int delay = usesOpenedDelay_ ? properties.delay_opened : properties.delay_closed;
  if (turn <= lastActionTurn_ + delay) return done();
  lastActionTurn_ = turn;
  usesOpenedDelay_ = !usesOpenedDelay_;
  pathIndex_ = (pathIndex_ + 1) % path_.size();
  letNextTrapAct_ = std::move(done);
  game.sounds.PlaySound("saw");
  sparks_ = EmitParticles(game, "sawSparks", *this);
  if (sparks_.running()) sparks_.get()->color = runtime::Color(0xFFA800);
  setUpdatable(true);
}

void DungeonTrap::Update(double seconds) {
  constexpr double spin = 10, easing = 8;  // radians per second; share of the remaining way per second
  constexpr double nearEnough = 2;         // pixels
  const runtime::Point goal = path_[pathIndex_]->position();
  const runtime::Point way = goal - position();
  if (way.length() >= nearEnough) {
    rotation += spin * seconds;
    const runtime::Point step = way * std::min(1.0, easing * seconds);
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

// Hits the hero if the saw passes him in this step, however far it moves in one frame.
void DungeonTrap::HitInPassing(runtime::Point step) {
  const runtime::Point toHero = room_.playerUnit->position() - position();
  // The share of the step after which the saw is nearest to the hero (a projection)
  const double share = (toHero.x * step.x + toHero.y * step.y) / (step.x * step.x + step.y * step.y);
  const bool isApproaching = share > 0;
  if (isApproaching) HitIfInReach(position() + step * std::min(1.0, share), lastActionTurn_);
}

void DungeonTrap::Shoot(int turn, const Done& done) {
  EndPenalty();  // a wrong step in the puzzle activates a launcher for one turn, even if it must still wait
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
  const Done letNextTrapAct = std::exchange(letNextTrapAct_, {});
  letNextTrapAct();  // does nothing if no trap is waiting
}

void DungeonTrap::HitIfInReach(runtime::Point at, int turn) {
  CardObjectUnitDungeon& hero = *room_.playerUnit;
  if (!isOut_ || hitTurnID_ == turn || FMath::Dist(at.x, at.y, hero.x, hero.y) > trapReach) return;
  hitTurnID_ = turn;

  // The hero can block blades and evade arrows.
  const int saveChance = isMelee ? hero.block : hero.evasion;
  const bool isSaved = game.random.RandomInt(99) < saveChance;
  const double damageShare = isMelee ? meleeDamage : arrowDamage;
  const CardObjectUnitDungeon::Hit hit{.damage = static_cast<int>(hero.maxHealth * damageShare),
                                       .isBlocked = isSaved && isMelee,
                                       .isEvaded = isSaved && !isMelee};
  if (!isSaved) game.sounds.PlaySound("sword_hit");
  hero.Take(hit);
  if (!isMelee && !isSaved) room_.statuses.Harm(Status::poisoning, hero, hit.damage * poisonShare);
}

// Appearance

void DungeonTrap::Added() {
  Entity::Added();
  visible = properties.startVisible;
  if (kind == spikes) {
    // The rear ones come first, because the front spikes cover them.
    const std::array places{Point{-54, -54}, Point{54, -54}, Point{-54, 54}, Point{54, 54}};
    for (const Point at : places) make<runtime::Image>(game.texture("trap_hole")).center().setPosition(at);
    trapContainer_ = &make<runtime::Container>();
    for (const Point at : places) {
      auto& spike = trapContainer_->make<runtime::Image>(game.texture(spikes)).center();
      spike.pivotY = 0.7 * spike.height();
      spike.setPosition(at);
    }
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

}  // namespace battle
