// Blows and shots in the dungeon.
#include <algorithm>
#include <utility>

#include "battle/cards/card_object.h"
#include "battle/effects/effect_base.h"
#include "battle/sound_manager.h"

namespace battle {

namespace {

constexpr double arrowSpeed = 3000;  // per second

void ShowImpact(Game& game, Point at, bool isCrit) {
  EffectCompareHit(game, at);  // a flash with sparks
  game.sounds.PlaySound(isCrit ? "card_comparing_hit" : "sword_hit");
}

// An arrow that flies straight to `end`. It hits as soon as its distance to `end` is two steps or less.
class FlyingArrow : public EffectBase {
 public:
  using EffectBase::EffectBase;

  Point end;

 protected:
  virtual void ShowHit() = 0;

  // Moves the arrow by this distance. If its end is near, shows the hit and ends the effect instead.
  void Fly(double distance) {
    const int remainingDistance = FMath::Dist(x, y, end.x, end.y);
    const bool hasArrived = remainingDistance <= 2 * distance;
    if (!hasArrived) return setPosition(position() + direction_ * distance);
    ShowHit();
    Recycle();  // ends the effect, and calls `callback`
  }

  // Called when the effect starts. Turns the arrow towards its end.
  void Start() override {
    const Point way = end - position();
    direction_ = unitVector(way);
    rotation = angleOf(way);
  }

  runtime::Image& AddArrow() {
    runtime::Image& arrow = AddImage("bow_bolt");
    arrow.setScale(1.5);
    return arrow;
  }

 private:
  Point direction_;
};

// An arrow that one unit shoots at another.
class ShotArrow : public FlyingArrow {
 public:
  using FlyingArrow::FlyingArrow;

  bool isCrit = false;
  bool isAvoided = false;  // the target blocks or evades the hit
  double speed = 0;
  runtime::Rgb glowColor = 0;  // 0 for no glow

  void Update(double seconds) override { Fly(speed * seconds); }

 protected:
  void ShowHit() override {
    if (!isAvoided) ShowImpact(game, position(), isCrit);
  }

  // Called before the first use. Adds the arrow and its glow.
  void CreatePictures() override {
    glow_ = &AddImage("light_glow");
    glow_->setWidth(360);
    glow_->setHeight(130);
    glow_->blendMode = runtime::BlendMode::add;
    AddArrow();
  }
  void Start() override {
    FlyingArrow::Start();
    glow_->visible = glowColor != 0;
    glow_->tint = glowColor;
    game.sounds.PlaySound("element_swing");
  }

 private:
  runtime::Image* glow_ = nullptr;
};

// The poisoned arrow of a trap, which may hit the hero on its way.
class TrapArrow : public FlyingArrow {
 public:
  using FlyingArrow::FlyingArrow;

  std::function<void(Point at)> onStep;

  // Called in each frame. The time of a step is fixed, so that the frame rate doesn't affect which units are
  // hit.
  void Update(double seconds) override {
    constexpr double secondsPerStep = 1 / 60.0;
    secondsSinceStep_ += seconds;
    while (secondsSinceStep_ >= secondsPerStep && !isRecycled()) {
      onStep(position());  // may end the effect
      if (!isRecycled()) Fly(arrowSpeed * secondsPerStep);
      secondsSinceStep_ -= secondsPerStep;
    }
  }

 protected:
  void ShowHit() override {
    EffectCompareHit(game, position());
    game.sounds.PlaySound("card_comparing_hit", /*volume=*/0.5);
    onStep = nullptr;  // frees what it has captured, since the pool keeps the arrow
  }

  // Called before the first use. Adds the arrow and the star at its tip.
  void CreatePictures() override {
    const runtime::Image& arrow = AddArrow();
    runtime::Image& star = AddImage("star_purple");
    star.setScale(2);
    star.x = arrow.width() / 2;
    star.blendMode = runtime::BlendMode::add;
  }
  void Start() override {
    FlyingArrow::Start();
    secondsSinceStep_ = 0;
    game.sounds.PlaySound("element_swing", /*volume=*/0.6);
  }

 private:
  double secondsSinceStep_ = 0;  // less than a step, left over from the last update
};

// A blade stabs from the attacker's card into the target, and is drawn back. If the hit is avoided,
// `callback` is called when the blade reaches the target, otherwise when it has been drawn back.
class MeleeStrike : public EffectBase {
 public:
  using EffectBase::EffectBase;

  Point targetPoint;
  bool isCrit = false;
  bool isAvoided = false;  // the target blocks or evades the hit

  // Called in each frame. The blade grows until it reaches the target, and then shrinks.
  void Update(double seconds) override {
    const bool isDrawnBack = !isStabbing_ && blade_->scaleX <= smallestBlade;
    if (isDrawnBack) return Recycle();  // ends the effect, and calls `callback`
    if (isStabbing_) {
      Stab(seconds);
    } else {
      DrawBack(seconds);
    }
  }

 protected:
  // Called before the first use. Adds the blade, and the light of its sweep over the target.
  void CreatePictures() override {
    blade_ = &AddImage("blade");
    blade_->pivotY = blade_->height();    // it grows from its lower end
    blade_->y = -0.45 * Game::MORV_SIZE;  // near the edge of the attacker's card

    sweep_ = &AddImage("slash");
    sweep_->center();
    sweep_->blendMode = runtime::BlendMode::add;
  }
  // Called when the effect starts. Turns the blade towards the target.
  void Start() override {
    isStabbing_ = true;
    blade_->setScale(smallestBlade);
    sweep_->alpha = 0;
    const Point wayToTarget = targetPoint - position();
    rotation = angleOf(wayToTarget) + 90 * FMath::RAD;  // a quarter turn more, because the pictures point up
    // In the rotated effect, the target is straight above the attacker, who is at (0, 0).
    const double distanceToTarget = wayToTarget.length();
    sweep_->y = -distanceToTarget;
    game.sounds.PlaySound("melee_swing");
  }

 private:
  static constexpr double smallestBlade = 0.1, scalePerSecond = 5;

  // Lets the blade grow until it reaches the target.
  void Stab(double seconds) {
    const double size = std::min(1.0, blade_->scaleX + scalePerSecond * seconds);
    blade_->setScale(size);
    sweep_->alpha = size;                   // appears while the blade grows
    const double degrees = 60 * size - 50;  // from about -45 to 10
    sweep_->rotation = degrees * FMath::RAD;

    const bool hasReachedTarget = size >= 1;
    if (!hasReachedTarget) return;
    isStabbing_ = false;  // from now on, Update draws the blade back
    if (isAvoided) {
      CallBackOnce();
    } else {
      ShowImpact(game, targetPoint, isCrit);
    }
  }

  // Called in each frame after the stab.
  void DrawBack(double seconds) {
    const double size = std::max(smallestBlade, blade_->scaleX - scalePerSecond * seconds);
    blade_->setScale(size);
    sweep_->alpha = size;  // fades while the blade shrinks
  }

  runtime::Image *blade_ = nullptr, *sweep_ = nullptr;
  bool isStabbing_ = true;  // false while the blade is drawn back
};

}  // namespace

// Shoots an arrow at a unit.
EffectHandle EffectDungeonBowAtttack(Game& game, Blow blow) {
  const auto prepare = [&blow](ShotArrow& arrow) {
    arrow.end = blow.end;
    arrow.isCrit = blow.isCrit;
    arrow.isAvoided = blow.isAvoided();
    arrow.speed = arrowSpeed * blow.speedMult;
    arrow.glowColor = blow.glow;
  };
  return Play<ShotArrow>(game, blow.start, blow.done(), prepare);
}

// Shoots an arrow out of a trap.
EffectHandle EffectDungeonTrapArrow(Game& game, Point start, Point end, std::function<void(Point at)> onStep,
                                    Done done) {
  const auto prepare = [&](TrapArrow& arrow) {
    arrow.end = end;
    arrow.onStep = std::move(onStep);
  };
  return Play<TrapArrow>(game, start, std::move(done), prepare);
}

// Stabs the target with a blade.
EffectHandle EffectDungeonMeleeHit(Game& game, Blow blow) {
  const auto prepare = [&blow](MeleeStrike& strike) {
    strike.targetPoint = blow.end;
    strike.isCrit = blow.isCrit;
    strike.isAvoided = blow.isAvoided();
  };
  return Play<MeleeStrike>(game, blow.start, blow.done(), prepare);
}

}  // namespace battle
