// Skill effects of the dungeon's heroes and bosses: flashes, arrows, ice, healing, teleports and
// transformations.
#include <algorithm>
#include <array>
#include <utility>

#include "battle/cards/card_object.h"
#include "battle/colors.h"
#include "battle/effects/effect_base.h"
#include "battle/sound_manager.h"

namespace battle {

namespace {

constexpr runtime::Rgb gold = 0xFFED8C;
using runtime::BlendMode;

// A picture that fades out
struct FlashLook {
  const char* picture;
  double scale;
  runtime::Rgb tint;
  BlendMode blend;
  double fading;    // opacity per second
  double spin = 0;  // radians per second
};
constexpr FlashLook vortex{
    .picture = "fire_vortex", .scale = 4, .tint = white, .blend = BlendMode::add, .fading = 1, .spin = -20};
constexpr FlashLook redFlash{
    .picture = "light_glow", .scale = 5, .tint = red, .blend = BlendMode::inherit, .fading = 2};
constexpr FlashLook angelFlash{
    .picture = "light_glow", .scale = 30, .tint = 0xC4CFFF, .blend = BlendMode::add, .fading = 5};

class Flash : public EffectBase {
 public:
  using EffectBase::EffectBase;

  const FlashLook* look = nullptr;  // never changes, since each look has its own effect pool

  void Update(double seconds) override {
    rotation += look->spin * seconds;
    FadeOut(look->fading * seconds);
  }

 protected:
  void CreatePictures() override {
    blendMode = look->blend;
    AddImage(look->picture).tint = look->tint;
  }
  void Start() override { setScale(look->scale); }
};

// Plays a picture that fades out.
EffectHandle PlayFlash(Game& game, const FlashLook& look, Point at, Done done = {}) {
  const std::string poolOfLook = look.picture + std::to_string(look.tint);
  const auto prepare = [&look](Flash& flash) { flash.look = &look; };
  return Play<Flash>(game, at, std::move(done), prepare, poolOfLook);
}

// Lightning above a unit that a single blow has killed
class DeadlyBlow : public EffectBase {
 public:
  using EffectBase::EffectBase;

  void Update(double seconds) override { FadeOut(10 * seconds); }

 protected:
  // Called before the first use. Adds a flash on the unit, and a bolt of lightning above it.
  void CreatePictures() override {
    blendMode = BlendMode::add;
    AddImage("air_flash").setScale(2);
    runtime::Image& bolt = AddImage("light_bolts_3");
    bolt.pivotX = 0;  // it begins at the effect's position
    bolt.rotation = -90 * FMath::RAD;
  }
  void Start() override {
    setScale(4);
    game.sounds.PlaySound("mekka_explosion");
  }
};

// An arrow that flies on past its target, in steps that don't depend on the frame rate.
class PiercingArrow : public EffectBase {
 public:
  using EffectBase::EffectBase;

  Point direction;  // a unit vector
  std::function<void(Point at)> onStep;

  // Called in each frame. Moves the arrow in steps of 1/60 s, and calls `onStep` after each of them.
  void Update(double seconds) override {
    constexpr double secondsPerStep = 1 / 60.0, distancePerStep = 50;
    secondsSinceStep_ += seconds;
    while (secondsSinceStep_ >= secondsPerStep && stepsLeft_ > 0) {
      --stepsLeft_;
      setPosition(position() + direction * distancePerStep);
      onStep(position());  // may end this effect
      if (isRecycled()) return;
      secondsSinceStep_ -= secondsPerStep;
    }

    if (stepsLeft_ > 0) return;
    onStep = nullptr;  // frees what it has captured, since the pool keeps the arrow
    Recycle();         // ends the effect, and calls `callback`
  }

 protected:
  // Called before the first use. Adds the arrow with its glowing tip.
  void CreatePictures() override {
    runtime::Image& arrow = AddImage("bow_bolt");
    arrow.setScale(1.5);

    runtime::Image& glowingTip = AddImage("star_purple");
    glowingTip.setScale(2);
    glowingTip.x = arrow.width() / 2;
    glowingTip.blendMode = BlendMode::add;
  }
  // Called when the effect starts. Turns the arrow in the direction of its flight.
  void Start() override {
    secondsSinceStep_ = 0;
    stepsLeft_ = 60;  // a second
    rotation = angleOf(direction);
    game.sounds.PlaySound("element_swing");
  }

 private:
  double secondsSinceStep_ = 0;  // less than a step, left over from the last update
  int stepsLeft_ = 0;
};

// Fire gathers around the archer until the arrow is shot.
class Gathering : public EffectBase {
 public:
  using EffectBase::EffectBase;

  // Called in each frame. The fire rotates until the arrow is shot.
  void Update(double seconds) override {
    rotation += 2 * seconds;
    secondsLeft_ -= seconds;
    if (secondsLeft_ <= 0) Recycle();  // ends the effect, and calls `callback`
  }

 protected:
  // Called when the effect starts. Draws in fire from all sides.
  void Start() override {
    secondsLeft_ = 50 / 60.0;  // 50 frames
    AddPart(EmitParticles(game, "fireDrawnIn", *this));
    game.sounds.PlaySound("titan_beam");
  }

 private:
  double secondsLeft_ = 0;
};

// A ball of ice grows around the mage for a second, then bursts and spreads over the whole room.
class IceBlast : public EffectBase {
 public:
  using EffectBase::EffectBase;

  Done onBurst;

  // Called in each frame. The ball grows until it bursts. Then a wave spreads.
  void Update(double seconds) override {
    if (hasBurst_) {
      SpreadWave(seconds);
    } else {
      GrowBall(seconds);
    }
  }

 protected:
  // Called before the first use. Adds the ball, and the wave that spreads when it bursts.
  void CreatePictures() override {
    constexpr runtime::Rgb lightBlue = 0xBFE6F2;
    ball_ = &AddImage("iceball");
    ball_->blendMode = BlendMode::screen;
    wave_ = &AddImage("light_glow");
    wave_->blendMode = BlendMode::screen;
    wave_->tint = lightBlue;
  }
  // Called when the effect starts. The ball begins to grow, and draws in the snow around it.
  void Start() override {
    ballSeconds_ = 0;
    hasBurst_ = false;
    ball_->visible = true;
    wave_->visible = false;
    setScale(0);
    snow_ = EmitParticles(game, "snowDrawnIn", *layer, position());
    AddPart(snow_);  // so that it ends with this effect, even before the burst
    game.sounds.PlaySound("ice_wind");
  }

 private:
  // Called in each frame until the ball bursts, which is after a second.
  void GrowBall(double seconds) {
    constexpr double duration = 1, growthPerSecond = 2;
    ballSeconds_ += seconds;
    setScale(growthPerSecond * ballSeconds_);
    alpha = std::min(1.0, ballSeconds_ / duration);  // the ball also fades in
    if (ballSeconds_ >= duration) Burst();
  }

  // Replaces the ball by a wave of ice.
  void Burst() {
    hasBurst_ = true;  // from now on, Update spreads the wave
    ball_->visible = false;
    wave_->visible = true;
    snow_.end();
    EmitParticles(game, "iceBurst", *layer, position());
    EmitParticles(game, "iceBurstDust", *layer, position());
    game.sounds.PlaySound("explosion_big");

    const Done done = std::exchange(onBurst, {});
    done();
  }

  // The wave gets larger and fainter.
  void SpreadWave(double seconds) {
    constexpr double growthPerSecond = 100, widest = 100;
    setScale(scaleX + growthPerSecond * seconds);
    const double reachedShare = scaleX / widest;
    alpha = std::max(0.0, 1 - reachedShare);
    if (scaleX >= widest) Recycle();  // ends the effect
  }

  runtime::Image *ball_ = nullptr, *wave_ = nullptr;
  EffectHandle snow_;
  double ballSeconds_ = 0;  // since the ball began to grow
  bool hasBurst_ = false;
};

// A wave of frost spreads from the captain.
class IceNova : public EffectBase {
 public:
  using EffectBase::EffectBase;

  // Called in each frame. The wave gets larger and fainter.
  void Update(double seconds) override {
    constexpr double widest = 10, growthPerSecond = 20;
    setScale(scaleX + growthPerSecond * seconds);
    const double reachedShare = scaleX / widest;
    alpha = std::max(0.0, 1 - reachedShare);
    if (scaleX >= widest) Recycle();  // ends the effect
  }

 protected:
  void CreatePictures() override {
    blendMode = BlendMode::add;
    AddImage("ice_ring");
  }
  void Start() override {
    const int degrees = game.random.RandomInt(359);
    rotation = degrees * FMath::RAD;
  }
};

// Ice that sprays from the mage towards one cell
class FrostSpray : public EffectBase {
 public:
  using EffectBase::EffectBase;

  Point wayToCell;

 protected:
  // Called when the effect starts. Turns the effect towards the cell, and starts the particles.
  void Start() override {
    rotation = angleOf(wayToCell);
    AddPart(EmitParticles(game, "frostShards", *this));
    AddPart(EmitParticles(game, "frostDust", *this));
  }
};

// A circle of light rises around a unit, which then appears in another place with a flash.
class Teleport : public EffectBase {
 public:
  using EffectBase::EffectBase;

  CardObject* owner = nullptr;

  // Called in each frame. First the circle gets brighter, then the unit is moved, and the flash follows.
  void Update(double seconds) override {
    constexpr double brightestCircle = 0.5;
    const bool isBeforeTeleport = circle_->visible;
    if (isBeforeTeleport) {
      circle_->alpha += seconds;
      if (circle_->alpha < brightestCircle) return;
      CallBackOnce();  // moves the unit, and may end this effect
      if (isRecycled()) return;
      setPosition(owner->position());
      circle_->visible = false;
      glow_->visible = true;
    }
    UpdateGlow(seconds);
  }

 protected:
  // Called before the first use. Adds the circle of light and the flash.
  void CreatePictures() override {
    blendMode = BlendMode::add;
    circle_ = &AddImage("ritual_effect");
    circle_->setScale(3);
    glow_ = &AddImage("light_glow");  // the flash
    glow_->tint = gold;
  }
  // Called when the effect starts. The circle of light appears first, and the flash later.
  void Start() override {
    circle_->visible = true;
    circle_->alpha = 0;
    glow_->visible = false;
    isGlowShrinking_ = false;
    game.sounds.PlaySound("special_use");
  }

 private:
  // The glow grows quickly, then shrinks. The effect ends when the glow has disappeared.
  void UpdateGlow(double seconds) {
    constexpr double widest = 30;
    glow_->alpha = std::min(1.0, scaleX / widest);
    if (scaleX >= widest) isGlowShrinking_ = true;

    const double growthPerSecond = isGlowShrinking_ ? -100 : 200;
    const double size = scaleX + growthPerSecond * seconds;
    if (size <= 0) return Recycle();  // ends the effect
    setScale(size);
  }

  runtime::Image *circle_ = nullptr, *glow_ = nullptr;
  bool isGlowShrinking_ = false;
};

// A circle of light grows brighter for two seconds. At its peak, a unit is transformed.
class Transformation : public EffectBase {
 public:
  using EffectBase::EffectBase;

  // Called in each frame. First the circle appears, then a glow grows and shrinks again.
  void Update(double seconds) override {
    const bool isAppearing = alpha < 1;
    if (isAppearing) {
      alpha = std::min(1.0, alpha + 0.5 * seconds);  // takes two seconds
      return;
    }

    constexpr double widest = 20;
    const double growthPerSecond = isGlowShrinking_ ? -50 : 100;
    const double size = glow_->scaleX + growthPerSecond * seconds;
    glow_->setScale(std::max(0.0, size));
    glow_->alpha = std::min(1.0, size / (2 * widest));  // half opaque at its widest

    const bool isPeak = !isGlowShrinking_ && size >= widest;
    if (isPeak) {
      isGlowShrinking_ = true;
      CallBackOnce();  // transforms the unit
    } else if (size <= 0) {
      Recycle();  // ends the effect
    }
  }

 protected:
  void CreatePictures() override { AddLights(/*circleSize=*/3, /*circleTint=*/red, /*glowTint=*/red); }

  void AddLights(double circleSize, runtime::Rgb circleTint, runtime::Rgb glowTint) {
    blendMode = BlendMode::add;
    runtime::Image& circle = AddImage("ritual_effect");
    circle.alpha = 0.5;
    circle.setScale(circleSize);
    circle.tint = circleTint;
    glow_ = &AddImage("light_glow");
    glow_->tint = glowTint;
  }

  // Called when the effect starts. The circle is invisible at first, and `Update` lets it appear.
  void Start() override {
    alpha = 0;
    isGlowShrinking_ = false;
    glow_->setScale(1);
    glow_->alpha = 1;
    game.sounds.PlaySound("special_use");
  }

 private:
  runtime::Image* glow_ = nullptr;
  bool isGlowShrinking_ = false;
};

// The same with other lights. At their peak, a boss rises again.
class Resurrection : public Transformation {
 public:
  using Transformation::Transformation;

 protected:
  void CreatePictures() override { AddLights(/*circleSize=*/2, /*circleTint=*/white, /*glowTint=*/gold); }
};

// A skill charge flies from the hero to the boss that has stolen it.
class StolenCharge : public EffectBase {
 public:
  using EffectBase::EffectBase;

  CardObject* target = nullptr;
  int element = 0;   // 0 fire, 1 water, 2 earth, 3 air; never changes, since each has its own effect pool
  double delay = 0;  // seconds until the charge appears

  // Called in each frame. When `delay` is over, the charge appears and flies to the boss.
  void Update(double seconds) override {
    const bool hasAppeared = visible;
    if (!hasAppeared) {
      delay -= seconds;
      if (delay <= 0) Appear();
      return;
    }

    constexpr double distancePerSecond = 1200;
    const double step = distancePerSecond * seconds;
    const Point way = target->position() - position();  // the target may be moving
    const double distance = way.length();
    const bool hasArrived = distance <= 1.5 * step;
    if (hasArrived) return Recycle();  // ends the effect
    setPosition(position() + way * (step / distance));
  }

 protected:
  // Called before the first use. Adds a ball in the colour of the element, with a star in front of it.
  void CreatePictures() override {
    // By element
    static constexpr const char* stars[] = {"star_red", "star_blue", "star_green", "star_yellow"};
    static constexpr runtime::Rgb colors[] = {0xFF0A24, 0x0081FF, 0x30D41E, 0xFF9F17};

    runtime::Image& ball = AddImage("iceball");
    ball.setScale(0.5);
    ball.tint = colors[element];
    runtime::Image& star = AddImage(stars[element]);
    star.setScale(2);
    star.blendMode = BlendMode::add;
  }
  void Start() override {
    visible = false;
    if (delay <= 0) Appear();  // otherwise, Update waits
  }

 private:
  // Called when `delay` is over.
  void Appear() {
    visible = true;
    EffectDungeonRedFlash(game, position());
    game.sounds.PlaySound("catal_get", /*volume=*/2);
  }
};

// Sparks that converge on a unit while it is healed.
class Healing : public EffectBase {
 public:
  using EffectBase::EffectBase;

  void Update(double seconds) override { FadeOut(0.6 * seconds); }

 protected:
  void Start() override {
    AddPart(EmitParticles(game, "healingSparks", *this));
    game.sounds.PlaySound("heal");
  }
};

}  // namespace

EffectHandle EffectDungeonCleave(Game& game, Point at, Done done) {
  return PlayFlash(game, vortex, at, std::move(done));
}
EffectHandle EffectDungeonRedFlash(Game& game, Point at) { return PlayFlash(game, redFlash, at); }
EffectHandle EffectDungeonAngelFlash(Game& game, Point at) { return PlayFlash(game, angelFlash, at); }
EffectHandle EffectDungeonInstantKillHit(Game& game, Point at, Done done) {
  return Play<DeadlyBlow>(game, at, std::move(done));
}

// Shoots an arrow that flies on past its target.
EffectHandle EffectDungeonBowPierce(Game& game, Point start, Point target,
                                    std::function<void(Point at)> onStep, Done done) {
  const Point way = target - start;
  const double distance = std::max(1.0, way.length());  // never 0, since it is a divisor
  const auto prepare = [&](PiercingArrow& arrow) {
    arrow.direction = way * (1 / distance);
    arrow.onStep = std::move(onStep);
  };
  return Play<PiercingArrow>(game, start, std::move(done), prepare);
}

EffectHandle EffectDungeoStunshotCharge(Game& game, Point at, Done done) {
  return Play<Gathering>(game, at, std::move(done));
}

EffectHandle EffectDungeonIceBlast(Game& game, Point at, Done onBurst, Done done) {
  const auto prepare = [&onBurst](IceBlast& blast) { blast.onBurst = std::move(onBurst); };
  return Play<IceBlast>(game, at, std::move(done), prepare);
}

EffectHandle EffectDungeonIceNova(Game& game, Point at) {
  EffectCardDestroy(game, Element::WATER, at);  // a burst of ice
  return Play<IceNova>(game, at);
}

// Sprays ice from `at` towards `cell`.
EffectHandle EffectDungeonFrostRain(Game& game, Point at, Point cell) {
  const Point wayToCell = cell - at;
  const auto prepare = [wayToCell](FrostSpray& spray) { spray.wayToCell = wayToCell; };
  return Play<FrostSpray>(game, at, /*done=*/{}, prepare);
}

EffectHandle EffectDungeonTeleport(CardObject& owner, Done move) {
  const auto prepare = [&owner](Teleport& teleport) { teleport.owner = &owner; };
  return Play<Teleport>(owner.game, owner.position(), /*done=*/std::move(move), prepare);
}

EffectHandle EffectDungeonTransformation(Game& game, Point at, Done change) {
  return Play<Transformation>(game, at, /*done=*/std::move(change));
}

EffectHandle EffectDungeonRessurection(UnitFigure& boss, Done rise) {
  return PlayOn<Resurrection>(boss, /*done=*/std::move(rise));
}

// Lets a skill charge fly from `at` to the boss that has stolen it, after `delay` seconds.
EffectHandle EffectDungeonStealedSkillCharge(CardObject& target, Point at, int element, double delay) {
  const auto prepare = [&](StolenCharge& charge) {
    charge.target = &target;
    charge.element = element;
    charge.delay = delay;
  };
  return Play<StolenCharge>(target.game, at, /*done=*/{}, prepare, /*pool=*/std::to_string(element));
}

EffectHandle EffectDungeonHeal(Game& game, Point at) { return Play<Healing>(game, at); }

}  // namespace battle
