// Effects that show a skill or a status effect on a unit of the dungeon while it lasts.
#include <array>
#include <cmath>

#include "battle/cards/unit_figure.h"
#include "battle/colors.h"
#include "battle/effects/effect_base.h"
#include "battle/sound_manager.h"

namespace battle {

namespace {

constexpr runtime::Rgb purple = 0xDC39FF;

struct AuraLook {
  // A picture on the unit, or null if there are only particles
  const char* picture = nullptr;
  double opacity = 1;
  bool pulses = false;
  // Particles that rise from the unit or circle it
  const char* emitter = nullptr;
  runtime::Rgb emitterColor = white;
  Point emitterAt = {};
  double spin = 0;  // radians a second
  const char* sound = nullptr;
};

constexpr double orbit = 0.45 * Game::MORV_SIZE;  // the distance of a circling arrow from its ranger

// clang-format off
constexpr AuraLook
    stealth{.picture = "ghost", .opacity = 0.25},
    hypothermia{.picture = "freezing_effect", .pulses = true, .emitter = "coldRing", .emitterColor = 0x007EFF},
    angelHypothermia{.picture = "freezing_effect", .pulses = true},
    bleeding{.emitter = "woundDrops"},
    poisoning{.picture = "venom", .emitter = "poisonCloud", .emitterColor = purple},
    burning{.emitter = "burningFlames"},
    freeze{.picture = "freezing_effect"},
    stun{.emitter = "stunRing", .spin = 2},
    rootsStun{.emitter = "rootsRing", .spin = 2},
    berserking{.emitter = "burningFlames", .emitterColor = 0xFF4A38},
    bossSparks{.emitter = "bossSparks"},
    fear{.picture = "fear", .pulses = true, .sound = "vampiric"},
    // These also have a class of their own, which adds more pictures.
    faintAssassins{.emitter = "evasionDust"},
    circlingArrow{.emitter = "pierceSparks", .emitterAt = {orbit, 0}, .spin = 2, .sound = "card_weapon_set"},
    thunderball{.sound = "card_spell_air_fadeIn"};
// clang-format on

// An effect around a unit. It also ends when the unit is defeated.
class Aura : public HeldEffect {
 public:
  using HeldEffect::HeldEffect;

  UnitFigure* owner = nullptr;
  AuraLook look;

  // Called in each frame. Rotates the aura, and lets it pulse.
  void Update(double seconds) override {
    const bool isOwnerDefeated = !owner->visible || !owner->parentCell;
    if (isOwnerDefeated) return Finish();  // ends the effect, and calls `callback`
    rotation += look.spin * seconds;
    if (look.pulses) alpha = pulsingValue();
  }

 protected:
  // Called before the first use. Adds the picture of the aura. Some auras only consist of particles.
  void CreatePictures() override {
    if (!look.picture) return;
    runtime::Image& image = AddImage(look.picture);
    image.setScale(2);
    image.alpha = look.opacity;
  }
  // Called when the effect starts. Plays the sound and adds the particles, if this aura has any.
  void Start() override {
    if (look.pulses) alpha = pulsingValue();
    if (look.sound) game.sounds.PlaySound(look.sound);
    if (look.emitter) AddEmitter();
  }

  EffectHandle emitter_;

 private:
  // Adds the particles, which end together with the aura.
  void AddEmitter() {
    emitter_ = EmitParticles(game, look.emitter, *this, look.emitterAt);
    AddPart(emitter_);
    if (emitter_.running()) emitter_.get()->color = runtime::Color(look.emitterColor);
  }
};

class FaintAssassins : public Aura {
 public:
  using Aura::Aura;

  // Called in each frame. Faint pictures of the assassin flicker on both sides of the hero, one after
  // another.
  void Update(double seconds) override {
    Aura::Update(seconds);  // ends the effect if the hero is defeated

    constexpr double dustSpin = -5;  // radians per second
    IRecycle* dust = emitter_.get();
    if (dust) dust->rotation += dustSpin * seconds;

    constexpr double pause = 0.045;  // between two pictures: about three frames at 60 frames per second
    secondsSinceLastPicture_ += seconds;
    if (secondsSinceLastPicture_ < pause || isRecycled()) return;
    secondsSinceLastPicture_ = 0;
    ShowAssassin(nextPicture_);
    nextPicture_ = (nextPicture_ + 1) % assassins_.size();  // after the last one, the first follows again
  }

 protected:
  // Called before the first use. Adds the faint pictures.
  void CreatePictures() override {
    for (std::size_t i = 0; i < assassins_.size(); ++i) {
      const double distanceFromHero = std::abs(assassinX_[i]);
      assassins_[i] = &AddCardImage("c_yellow_assassin_hero");
      assassins_[i]->alpha = 0.5 - distanceFromHero / 400;  // the outer ones are fainter
    }
  }
  void Start() override {
    Aura::Start();
    for (runtime::Image* assassin : assassins_) assassin->visible = false;
    nextPicture_ = 0;
    secondsSinceLastPicture_ = 0;
  }

 private:
  // Shows the picture with this index near its usual place.
  void ShowAssassin(std::size_t index) {
    const int offsetX = game.random.wholeBetween(-10, 10);
    const int offsetY = game.random.wholeBetween(-10, 10);
    assassins_[index]->visible = true;
    assassins_[index]->setPosition({assassinX_[index] + offsetX, double(offsetY)});
  }

  // Usual places of the pictures, relative to the hero
  static constexpr std::array assassinX_{-120.0, 120.0, -70.0, 70.0, 0.0};
  std::array<runtime::Image*, assassinX_.size()> assassins_{};
  std::size_t nextPicture_ = 0;
  double secondsSinceLastPicture_ = 0;
};

// An arrow with a glowing tip circles the ranger.
class CirclingArrow : public Aura {
 public:
  using Aura::Aura;

 protected:
  // Called before the first use. Adds the arrow, which circles because the whole effect rotates.
  void CreatePictures() override {
    runtime::Image& arrow = AddImage("bow_bolt");
    arrow.rotation = 90 * FMath::RAD;
    arrow.setScale(1.5);
    arrow.x = orbit;

    runtime::Image& glowingTip = AddImage("star_purple");
    glowingTip.blendMode = runtime::BlendMode::add;
    glowingTip.setScale(2);
    glowingTip.x = orbit;
  }
};

// A ball of lightning with flickering bolts
class Thunderball : public Aura {
 public:
  using Aura::Aura;

  // Called in each frame. Lets the bolts around the ball flicker.
  void Update(double seconds) override {
    Aura::Update(seconds);  // ends the effect if the hero is defeated

    constexpr double secondsPerFlicker = 1 / 60.0;
    secondsSinceFlicker_ += seconds;
    if (secondsSinceFlicker_ < secondsPerFlicker || isRecycled()) return;
    secondsSinceFlicker_ = 0;
    for (runtime::Image* bolt : bolts_) Flicker(*bolt);
  }

 protected:
  // Called before the first use. Adds the ball, and the bolts that flicker around it.
  void CreatePictures() override {
    const runtime::Clip& ball = AddLoopingClip("airball", /*frameRate=*/20);
    for (runtime::Image*& bolt : bolts_) {
      bolt = &AddImage("thunderbolt");
      bolt->pivotX = -0.4 * ball.width();  // the bolts start near the ball's edge
    }
  }
  // Called when the effect starts. The bolts stay hidden until they flicker.
  void Start() override {
    Aura::Start();
    setScale(6);
    alpha = 0.6;  // so that the hero stays visible
    for (runtime::Image* bolt : bolts_) bolt->visible = false;
  }

 private:
  // Shows the bolt one time in 20, always in another direction and size.
  void Flicker(runtime::Image& bolt) {
    RandomNumbers& random = game.random;
    const auto randomSize = [&random] {
      return random.between(0.1, 0.5) * random.RandomSign();  // negative sizes mirror the bolt
    };
    bolt.visible = random.between(0, 1) < 0.05;
    bolt.rotation = RandomRotation();
    bolt.scaleX = randomSize();
    bolt.scaleY = randomSize();
    bolt.alpha = random.between(0.25, 1);
  }

  std::array<runtime::Image*, 3> bolts_{};
  double secondsSinceFlicker_ = 0;
};

// Plays an aura on the unit. If the unit is defeated, the aura ends, and `onOwnerGone` is called.
template <class AuraClass = Aura>
EffectHandle ShowAura(UnitFigure& owner, const AuraLook& look, Done onOwnerGone = {}) {
  const auto prepare = [&](AuraClass& aura) {
    aura.owner = &owner;
    aura.look = look;
  };
  const char* poolOfPicture = look.picture ? look.picture : "";
  return PlayOn<AuraClass>(owner, std::move(onOwnerGone), prepare, poolOfPicture);
}

}  // namespace

EffectHandle EffectDungeonStealth(UnitFigure& owner) { return ShowAura(owner, stealth); }
EffectHandle EffectDungeonHypothermia(UnitFigure& owner) { return ShowAura(owner, hypothermia); }
EffectHandle EffectDungeonAngelHypothermia(UnitFigure& owner) { return ShowAura(owner, angelHypothermia); }
EffectHandle EffectDungeonUltimateEvasion(UnitFigure& owner, Done onOwnerGone) {
  return ShowAura<FaintAssassins>(owner, faintAssassins, std::move(onOwnerGone));
}
EffectHandle EffectDungeonPierceAura(UnitFigure& owner) {
  return ShowAura<CirclingArrow>(owner, circlingArrow);
}
EffectHandle EffectDungeonInstantKillAura(UnitFigure& owner) {
  return ShowAura<Thunderball>(owner, thunderball);
}

EffectHandle EffectDungeonBleeding(UnitFigure& owner) { return ShowAura(owner, bleeding); }
EffectHandle EffectDungeonPoisoning(UnitFigure& owner) { return ShowAura(owner, poisoning); }
EffectHandle EffectDungeonBurning(UnitFigure& owner) { return ShowAura(owner, burning); }
EffectHandle EffectDungeonFreeze(UnitFigure& owner) { return ShowAura(owner, freeze); }
EffectHandle EffectDungeonStun(UnitFigure& owner) { return ShowAura(owner, stun); }
EffectHandle EffectDungeonRootsStun(UnitFigure& owner) { return ShowAura(owner, rootsStun); }
EffectHandle EffectDungeonBerserking(UnitFigure& owner) { return ShowAura(owner, berserking); }
EffectHandle EffectDungeonBossSparks(UnitFigure& owner) { return ShowAura(owner, bossSparks); }
EffectHandle EffectDungeonDebuffFear(UnitFigure& owner) { return ShowAura(owner, fear); }

}  // namespace battle
