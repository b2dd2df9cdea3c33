#include "battle/dungeon/rooms/dungeon_trap.h"

#include <algorithm>

#include "battle/board/grid.h"
#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/checked_reader.h"
#include "battle/dungeon/mode_dungeon.h"
#include "battle/sound_manager.h"
#include "bridge/four_quadrants.h"

namespace battle {

namespace {

constexpr int trapReach = 180;  // pixels
constexpr const char *spikes = "trap_spike", *saw = "trap_saw", *launcher = "trap_arrows";

// Returns the damage of a trap that takes this share of the hero's full health: at least 1, since new heroes
// have little health.
int trapDamage(const DungeonHero& hero, double share) {
  return std::max(1, static_cast<int>(hero.maxHealth * share));
}

}  // namespace

DungeonTrap::DungeonTrap(Game& game, Room& room, const RoomObject& object,
                         const DungeonProperties& properties)
    : Entity(game, object.x, object.y),
      properties(properties),
      kind(object.name),
      room_(room),
      activity_(properties.startActived ? Activity::active : Activity::inactive),
      isOut_(properties.startOpened) {
  const std::vector<CardCell*>& cells = game.scene.unitCells;
  const CheckedReader reader(object.source);
  for (const int id : properties.path) {
    const int lastID = static_cast<int>(cells.size()) - 1;
    const int validID = reader.inRange("path", id, /*least=*/0, lastID);
    path_.push_back(cells[validID]);
  }
}

// Called when the trap has been added to the room. Creates its pictures.
void DungeonTrap::Added() {
  Entity::Added();
  visible = properties.startVisible;
  trapContainer_ = &AddPictures();
  trapContainer_->visible = isOut_;
}

void DungeonTrap::UpdateState(const Done& done) {
  const int turn = room_.mode.turn;
  if (activity_ != Activity::inactive) return Act(turn, done);
  lastActionTurn_ = turn;  // so that the trap's delay begins when it is activated
  done();
}

void DungeonTrap::ActivateAsPenalty() { activity_ = Activity::activeForOneCycle; }

void DungeonTrap::EndPenalty() {
  if (activity_ == Activity::activeForOneCycle) activity_ = Activity::inactive;
}

void DungeonTrap::SetOut(bool isOut) {
  isOut_ = isOut;
  trapContainer_->visible = isOut;
}

void DungeonTrap::HitIfInReach(runtime::Point at, int turn) {
  const DungeonHero& hero = *room_.playerUnit();
  const bool hasHit = hitTurnID_ == turn;  // in this turn
  if (!isOut_ || hasHit) return;
  const int distance = FMath::Dist(at.x, at.y, hero.x, hero.y);
  if (distance > trapReach) return;
  hitTurnID_ = turn;
  HitHero();
}

namespace {

// Spikes or a saw. The hero can block their hits. What a blade does depends on whether it has a path; its
// kind only determines the picture.
class Blade : public DungeonTrap {
 public:
  Blade(Game& game, Room& room, const RoomObject& object, const DungeonProperties& properties)
      : DungeonTrap(game, room, object, properties) {
    const bool isKnown = kind == spikes || kind == saw;
    if (!isKnown) CheckedReader(object.source).fail("name", "no trap is named " + kind);
  }
  bool isMelee() const override { return true; }
  void HeroHasStepped(int turn) override { HitIfInReach(position(), turn); }

 protected:
  void HitHero() override {
    constexpr double damageShare = 0.05;  // of the hero's health
    DungeonHero& hero = *room_.playerUnit();
    const bool isBlocked = game.random.RandomInt(99) < hero.block;
    if (!isBlocked) game.sounds.PlaySound("sword_hit");
    hero.Take({.damage = trapDamage(hero, damageShare), .isBlocked = isBlocked});
  }

  runtime::DisplayObject& AddPictures() override {
    if (kind == spikes) return AddSpikes();
    return make<bridge::FourQuadrants>(game.texture(saw));
  }

 private:
  // Adds four holes, which always stay visible, and a spike in each of them.
  runtime::Container& AddSpikes() {
    // The rear ones come first, because the front spikes cover them.
    const std::array places{Point{-54, -54}, Point{54, -54}, Point{-54, 54}, Point{54, 54}};
    for (const Point place : places) {
      auto& hole = make<runtime::Image>(game.texture("trap_hole")).center();
      hole.setPosition(place);
    }
    auto& group = make<runtime::Container>();
    for (const Point place : places) {
      auto& spike = group.make<runtime::Image>(game.texture(spikes)).center();
      spike.pivotY = 0.7 * spike.height();  // near its lower end, which is in the hole
      spike.setPosition(place);
    }
    return group;
  }
};

// A blade without a path, usually spikes. It extends and retracts, each after a delay of its own.
class FixedBlade : public Blade {
 public:
  using Blade::Blade;

 protected:
  void Act(int turn, const Done& done) override {
    done();  // first, because the next trap doesn't have to wait for this one
    const int delay = isOut() ? properties.delay_opened : properties.delay_closed;
    if (isDelayOver(turn, delay)) {  // the blade moves instead of hitting
      lastActionTurn_ = turn;
      SetOut(!isOut());
      if (!isOut()) EndPenalty();  // blades that a wrong step in the riddle has activated only extend once
    } else if (isOut()) {
      game.sounds.PlaySound("card_comparing_start", /*volume=*/0.6);
      HitIfInReach(position(), turn);
    }
  }
};

// A blade with a path, usually a saw. After a delay, it moves to the next cell of the path. It hits the
// hero if it comes near on the way.
class MovingBlade : public Blade {
 public:
  using Blade::Blade;

  void LetNextTrapAct() override {
    const bool isDungeonPhase = room_.dungeonPhase.isActive();
    if (!isDungeonPhase) return;
    const Done callback = letNextTrapAct_;
    letNextTrapAct_ = {};
    callback();  // does nothing if no trap is waiting for this saw
  }

  // Called in each frame while the saw moves.
  void Update(double seconds) override {
    constexpr double nearEnough = 2;  // pixels
    const runtime::Point goal = path_[pathIndex_]->position();
    const runtime::Point remainingWay = goal - position();
    if (remainingWay.length() < nearEnough) return Stop(goal);

    constexpr double spin = 10;   // radians per second
    constexpr double easing = 8;  // share of the remaining way per second
    const runtime::Point step = remainingWay * std::min(1.0, easing * seconds);
    rotation += spin * seconds;
    HitInPassing(step);
    setPosition(position() + step);
  }

 protected:
  void Act(int turn, const Done& done) override {
    // The map has two delays for each trap. Saws wait for one and the other in turn.
    const int delay = usesOpenedDelay_ ? properties.delay_opened : properties.delay_closed;
    if (!isDelayOver(turn, delay)) return done();

    lastActionTurn_ = turn;
    usesOpenedDelay_ = !usesOpenedDelay_;
    pathIndex_ = (pathIndex_ + 1) % path_.size();  // after the path's end, the saw returns to its first cell
    letNextTrapAct_ = done;
    game.sounds.PlaySound("saw");
    sparks_ = EmitParticles(game, "sawSparks", /*layer=*/*this);
    if (sparks_.running()) sparks_.get()->color = runtime::Color(0xFFA800);
    setUpdatable(true);  // Update moves the saw
  }

 private:
  // Hits the hero if the saw passes the hero in this step, however far it moves in one frame.
  void HitInPassing(runtime::Point step) {
    const runtime::Point toHero = room_.playerUnit()->position() - position();
    // The share of the step after which the saw is nearest to the hero (a projection)
    const double dotProduct = toHero.x * step.x + toHero.y * step.y;
    const double squaredLength = step.x * step.x + step.y * step.y;
    const double share = dotProduct / squaredLength;
    const bool isApproaching = share > 0;
    if (!isApproaching) return;

    const runtime::Point nearestPoint = position() + step * std::min(1.0, share);
    HitIfInReach(nearestPoint, lastActionTurn_);
  }

  void Stop(runtime::Point goal) {
    setUpdatable(false);
    sparks_.end();
    EndPenalty();  // a saw that a wrong step in the riddle has activated only moves by one cell
    HitIfInReach(position(), lastActionTurn_);  // at most one hit for the turn in which the saw began to move
    LetNextTrapAct();
    setPosition(goal);  // less than two pixels away
  }

  std::size_t pathIndex_ = 0;    // the cell of the path where the saw is, or to which it is moving
  bool usesOpenedDelay_ = true;  // which of its two delays the saw waits for next
  Done letNextTrapAct_;          // set while the saw moves, otherwise empty
  EffectHandle sparks_;          // shown while the saw moves
};

// Shoots an arrow at a cell, again and again after the same delay. The arrow can be evaded; if it hits, it
// also poisons.
class ArrowLauncher : public DungeonTrap {
 public:
  ArrowLauncher(Game& game, Room& room, const RoomObject& object, const DungeonProperties& properties)
      : DungeonTrap(game, room, object, properties), angle_(object.rotation * FMath::RAD) {
    if (path_.empty()) CheckedReader(object.source).fail("path", "a launcher needs a goal");
  }
  bool isMelee() const override { return false; }

 protected:
  void Act(int turn, const Done& done) override {
    EndPenalty();  // a launcher that a wrong step has activated only gets this turn, even if it has to wait
    if (!isDelayOver(turn, properties.delay_opened)) return done();
    lastActionTurn_ = turn;
    const runtime::Point target = path_[0]->position();
    const auto onStep = [this, turn](Point arrow) { HitIfInReach(arrow, turn); };
    EffectDungeonTrapArrow(game, position(), target, onStep, done);
  }

  void HitHero() override {
    constexpr double damageShare = 0.02;  // of the hero's health
    constexpr double poisonShare = 0.1;   // of the arrow's damage
    DungeonHero& hero = *room_.playerUnit();
    const bool isEvaded = game.random.RandomInt(99) < hero.evasion;
    const int damage = trapDamage(hero, damageShare);
    if (!isEvaded) game.sounds.PlaySound("sword_hit");
    hero.Take({.damage = damage, .isEvaded = isEvaded});
    if (!isEvaded) room_.statuses.Harm(Status::poisoning, hero, damage * poisonShare);
  }

  runtime::DisplayObject& AddPictures() override {
    rotation = angle_;
    return make<runtime::Image>(game.texture(launcher)).center();
  }

 private:
  const double angle_;
};

}  // namespace

DungeonTrap* MakeTrap(Room& room, const RoomObject& object) {
  Game& game = room.game;
  const DungeonProperties properties(object);
  const bool hasPath = !properties.path.empty();
  if (object.name == launcher) return game.make<ArrowLauncher>(room, object, properties);
  if (hasPath) return game.make<MovingBlade>(room, object, properties);
  return game.make<FixedBlade>(room, object, properties);
}

}  // namespace battle
