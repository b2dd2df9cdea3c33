// A cloud of small pictures that fly, turn and fade. Most effects are made of them.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "battle/effects/effect_base.h"

namespace battle {

struct Range {
  double min = 0, max = 0;
  std::string toString() const;  // for the log
};

// How far from the emitter, to either side: the same on both axes, or a range for each
struct Spawn {
  constexpr Spawn(double min = 0, double max = 0) : x{min, max}, y{min, max} {}
  constexpr Spawn(Range x, Range y) : x(x), y(y) {}
  Range x, y;
};

// What an emitter sends out; each particle draws its own values from the ranges. Time counts in frames of
// 1/60 s. Directions are degrees: 0 is to the right, 90 down.
struct EmitterPreset {
  std::string_view name;

  // Pictures. A name that ends in "_" stands for several: each particle shows one of them, or plays them all.
  std::string_view picture;
  int clipFrames = 0;  // plays them: as long as so many frames if there are none
  int animationSpeed = 30;
  runtime::BlendMode blend = runtime::BlendMode::inherit;
  double opacity = 1;  // of the whole cloud
  Range alpha{1, 1};
  Range scale{1, 1};
  bool randomScale = true;  // mirrored at random
  Range initialRotation{};  // degrees
  bool rotateToDirection = false;

  // How many and how long
  int count = 10;
  bool autoDestroy = true;  // ends when all particles have; otherwise they come again until somebody ends it
  double flowTime = 0;      // so long they come again all the same
  bool isBlown = false;     // by the scene's wind, which drops while nobody plays
  Range life{30, 30};
  double fadeInSpeed = 0;  // life begins when the particle has faded in
  int burst = -1;          // updates after which a particle comes again, whatever its life

  // Where they start
  Spawn spawn{};
  double spawnScreens = 0;  // or anywhere up to so many screens away
  Range radialPosition{};   // or on a ring

  // How they move
  Range direction{};
  bool magnet = false, spray = false;  // towards the emitter, away from it
  Range speed{}, speedFade{};
  int directionSign = 1;                 // -1 flies backwards
  Range turbulence{}, turbulenceFade{};  // turns the direction by so many degrees,
  Range directionLimit{};                // in all by less than this
  Range gravityPower{}, gravityDirection{};
  Range rotation{};  // whole radians
  Range scaleFade{};
};

class ParticleEmitter : public EffectBase {
 public:
  using EffectBase::EffectBase;

  const EmitterPreset* preset = nullptr;
  bool spawnInstant = true;  // false: for now no particle comes again

  void Update(double seconds) override;
  void draw(runtime::Canvas& canvas) const override;

 protected:
  void Build() override;
  void Start() override;

 private:
  struct Particle {
    double x, y, scaleX, scaleY, rotation, alpha, maxAlpha;
    double speed, speedFade, turbulence, turbulenceFade, gravityPower, gravityDirection, scaleFade;
    double life, frame;
    // Cut to whole numbers, which is part of the motion
    int direction, startDirection, directionLimit, spin, baseLife;
    int picture, turbulenceSign, burst;
    bool visible, isFadedIn, isCompleted, isBurstCompleted;
  };

  double RandomIn(Range range) { return game.random.RandomNumber(range.max, range.min); }
  int RandomIntIn(Range range) { return game.random.RandomInt(range.max, range.min); }
  void InitParticle(Particle& particle);  // what a particle keeps while the emitter runs
  void Spawn(Particle& particle);         // what each of its lives draws anew
  void Advance(double seconds);
  void Step(Particle& particle, double seconds, Point moved);

  std::vector<runtime::TexturePtr> pictures_;
  std::vector<Particle> particles_;
  double flowTime_ = 0;
  double waited_ = 0, blown_ = 0;  // seconds since haze has moved, and those of them for which the wind blew
  int steps_ = 0;                  // which it has to make
  int previousX_ = 0, previousY_ = 0;
};

const EmitterPreset& emitterPreset(std::string_view name);

}  // namespace battle
