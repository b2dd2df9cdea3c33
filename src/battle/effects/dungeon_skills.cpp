// Skill effects of the dungeon's heroes and bosses: flashes, arrows, ice, teleports and transformations.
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

  const FlashLook* look = nullptr;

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

EffectHandle PlayFlash(Game& game, const FlashLook& look, Point at, Done done = {}) {
  const std::string poolOfLook = std::string("flash_") + look.picture + std::to_string(look.tint);
  return Play<Flash>(game, poolOfLook, at, std::move(done), [&](Flash& flash) { flash.look = &look; });
}

// Lightning above a unit that a single blow has killed
class DeadlyBlow : public EffectBase {
 public:
  using EffectBase::EffectBase;
  void Update(double seconds) override { FadeOut(10 * seconds); }

 protected:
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

  void Update(double seconds) override {
    constexpr double step = 1 / 60.0, distancePerStep = 50;
    secondsSinceStep_ += seconds;
    while (secondsSinceStep_ >= step && stepsLeft_ > 0) {
      --stepsLeft_;
      setPosition(position() + direction * distancePerStep);
      onStep(position());  // may end this effect
      if (isRecycled()) return;
      secondsSinceStep_ -= step;
    }
    if (stepsLeft_ > 0) return;
    onStep = nullptr;
    Recycle();
  }

 protected:
  void CreatePictures() override {
    runtime::Image& bolt = AddImage("bow_bolt");
    bolt.setScale(1.5);
    runtime::Image& star = AddImage("star_purple");
    star.setScale(2);
    star.x = bolt.width() / 2;
    star.blendMode = BlendMode::add;
  }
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

  void Update(double seconds) override {
    rotation += 2 * seconds;
    secondsLeft_ -= seconds;
    if (secondsLeft_ <= 0) Recycle();
  }

 protected:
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

  void Update(double seconds) override {
    if (hasBurst_) {
      SpreadWave(seconds);
    } else {
      GrowBall(seconds);
    }
  }

 protected:
  void CreatePictures() override {
    ball_ = &AddImage("iceball");
    wave_ = &AddImage("light_glow");
    wave_->tint = 0xBFE6F2;
    for (runtime::Image* image : {ball_, wave_}) image->blendMode = BlendMode::screen;
  }
  void Start() override {
    ballSeconds_ = 0;
    hasBurst_ = false;
    ball_->visible = true;
    wave_->visible = false;
    setScale(0);
    snow_ = AddPart(EmitParticles(game, "snowDrawnIn", *layer, position()));
    game.sounds.PlaySound("ice_wind");
  }

 private:
  void GrowBall(double seconds) {
    constexpr double duration = 1, growth = 2;
    ballSeconds_ += seconds;
    setScale(growth * ballSeconds_);
    alpha = std::min(1.0, ballSeconds_ / duration);
    if (ballSeconds_ >= duration) Burst();
  }
  void SpreadWave(double seconds) {
    constexpr double growth = 100, widest = 100;
    setScale(scaleX + growth * seconds);
    alpha = std::max(0.0, 1 - scaleX / widest);
    if (scaleX >= widest) Recycle();
  }
  void Burst() {
    hasBurst_ = true;
    ball_->visible = false;
    wave_->visible = true;
    snow_.end();
    for (const char* pieces : {"iceBurst", "iceBurstDust"}) EmitParticles(game, pieces, *layer, position());
    game.sounds.PlaySound("explosion_big");
    const Done done = std::exchange(onBurst, {});
    done();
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

  void Update(double seconds) override {
    constexpr double widest = 10, growth = 20;
    setScale(scaleX + growth * seconds);
    alpha = std::max(0.0, 1 - scaleX / widest);
    if (scaleX >= widest) Recycle();
  }

 protected:
  void CreatePictures() override {
    blendMode = BlendMode::add;
    AddImage("ice_ring");
  }
  void Start() override { rotation = game.random.RandomInt(359) * FMath::RAD; }
};

// Ice that sprays from the mage towards one cell
class FrostSpray : public HeldEffect {
 public:
  using HeldEffect::HeldEffect;

  Point wayToCell;

 protected:
  void Start() override {
    rotation = angleOf(wayToCell);
    for (const char* ice : {"frostShards", "frostDust"}) AddPart(EmitParticles(game, ice, *this));
  }
};

// A circle of light rises around a unit, which then appears in another place with a flash.
class Teleport : public EffectBase {
 public:
  using EffectBase::EffectBase;

  CardObject* owner = nullptr;

  void Update(double seconds) override {
    constexpr double brightestCircle = 0.5;
    if (circle_->visible) {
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
  void CreatePictures() override {
    blendMode = BlendMode::add;
    circle_ = &AddImage("ritual_effect");
    circle_->setScale(3);
    glow_ = &AddImage("light_glow");
    glow_->tint = gold;
  }
  void Start() override {
    circle_->visible = true;
    circle_->alpha = 0;
    glow_->visible = false;
    isGlowShrinking_ = false;
    game.sounds.PlaySound("special_use");
  }

 private:
  // The glow grows quickly, then shrinks.
  void UpdateGlow(double seconds) {
    constexpr double widest = 30, growth = 200, shrinking = 100;
    glow_->alpha = std::min(1.0, scaleX / widest);
    if (scaleX >= widest) isGlowShrinking_ = true;
    const double change = isGlowShrinking_ ? -shrinking : growth;
    const double size = scaleX + change * seconds;
    if (size <= 0) return Recycle();
    setScale(size);
  }

  runtime::Image *circle_ = nullptr, *glow_ = nullptr;
  bool isGlowShrinking_ = false;
};

// A circle of light grows brighter for two seconds. At its peak, a unit is transformed or resurrected.
class Transformation : public EffectBase {
 public:
  using EffectBase::EffectBase;

  bool isResurrection = false;  // never changes, since each value has its own effect pool

  void Update(double seconds) override {
    constexpr double widest = 20, growth = 100, shrinking = 50;
    if (alpha < 1) {  // the circle takes two seconds to appear
      alpha = std::min(1.0, alpha + 0.5 * seconds);
      return;
    }
    const double size = glow_->scaleX + (isGlowShrinking_ ? -shrinking : growth) * seconds;
    glow_->setScale(std::max(0.0, size));
    glow_->alpha = std::min(1.0, size / (2 * widest));  // half opaque at its widest
    const bool isPeak = !isGlowShrinking_ && size >= widest;
    if (isPeak) {
      isGlowShrinking_ = true;
      CallBackOnce();  // transforms the unit
    } else if (size <= 0) {
      Recycle();
    }
  }

 protected:
  void CreatePictures() override {
    blendMode = BlendMode::add;
    runtime::Image& circle = AddImage("ritual_effect");
    circle.alpha = 0.5;
    circle.setScale(isResurrection ? 2 : 3);
    circle.tint = isResurrection ? white : red;
    glow_ = &AddImage("light_glow");
    glow_->tint = isResurrection ? gold : red;
  }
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

// A skill charge flies from the hero to the boss that has stolen it.
class StolenCharge : public EffectBase {
 public:
  using EffectBase::EffectBase;

  CardObject* target = nullptr;
  int element = 0;
  double delay = 0;  // seconds

  void Update(double seconds) override {
    constexpr double speed = 1200;
    const bool hasAppeared = visible;
    if (!hasAppeared) {
      delay -= seconds;
      if (delay <= 0) Appear();
      return;
    }
    const Point way = target->position() - position();
    const double step = speed * seconds;
    if (way.length() <= 1.5 * step) return Recycle();
    setPosition(position() + way * (step / way.length()));
  }

 protected:
  void CreatePictures() override {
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
    if (delay <= 0) Appear();
  }

 private:
  void Appear() {
    visible = true;
    EffectDungeonRedFlash(game, position());
    game.sounds.PlaySound("catal_get", /*volume=*/2);
  }
};

}  // namespace

EffectHandle EffectDungeonCleave(Game& game, Point at, Done done) {
  return PlayFlash(game, vortex, at, std::move(done));
}
EffectHandle EffectDungeonRedFlash(Game& game, Point at) { return PlayFlash(game, redFlash, at); }
EffectHandle EffectDungeonAngelFlash(Game& game, Point at) { return PlayFlash(game, angelFlash, at); }
EffectHandle EffectDungeonInstantKillHit(Game& game, Point at, Done done) {
  return Play<DeadlyBlow>(game, "deadly", at, std::move(done));
}

EffectHandle EffectDungeonBowPierce(Game& game, Point start, Point target,
                                    std::function<void(Point at)> onStep, Done done) {
  return Play<PiercingArrow>(game, "pierce", start, std::move(done), [&](PiercingArrow& arrow) {
    const Point way = target - start;
    arrow.direction = way * (1 / std::max(1.0, way.length()));
    arrow.onStep = std::move(onStep);
  });
}

EffectHandle EffectDungeoStunshotCharge(Game& game, Point at, Done done) {
  return Play<Gathering>(game, "gathering", at, std::move(done));
}

EffectHandle EffectDungeonIceBlast(Game& game, Point at, Done onBurst, Done done) {
  return Play<IceBlast>(game, "iceBlast", at, std::move(done),
                        [&](IceBlast& effect) { effect.onBurst = std::move(onBurst); });
}

EffectHandle EffectDungeonIceNova(Game& game, Point at) {
  EffectCardDestroy(game, Element::WATER, at);  // a burst of ice
  return Play<IceNova>(game, "iceNova", at);
}

EffectHandle EffectDungeonFrostRain(Game& game, Point at, Point cell) {
  return Play<FrostSpray>(game, "frostSpray", at, {},
                          [&](FrostSpray& spray) { spray.wayToCell = cell - at; });
}

EffectHandle EffectDungeonTeleport(CardObject& owner, Done move) {
  return Play<Teleport>(owner.game, "teleport", owner.position(), std::move(move),
                        [&](Teleport& effect) { effect.owner = &owner; });
}

EffectHandle EffectDungeonTransformation(Game& game, Point at, Done change) {
  return Play<Transformation>(game, "transformation", at, std::move(change),
                              [](Transformation& effect) { effect.isResurrection = false; });
}

EffectHandle EffectDungeonRessurection(UnitFigure& boss, Done rise) {
  return PlayOn<Transformation>(boss, "ressurection", std::move(rise),
                                [](Transformation& effect) { effect.isResurrection = true; });
}

EffectHandle EffectDungeonStealedSkillCharge(CardObject& target, Point at, int element, double delay) {
  return Play<StolenCharge>(target.game, "stolen" + std::to_string(element), at, {},
                            [&](StolenCharge& charge) {
                              charge.target = &target;
                              charge.element = element;
                              charge.delay = delay;
                            });
}

}  // namespace battle
