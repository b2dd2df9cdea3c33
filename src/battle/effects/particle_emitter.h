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

// Distance from the emitter in either direction: one range for both axes, or one for each
struct Spawn {
  constexpr Spawn(double min = 0, double max = 0) : x{min, max}, y{min, max} {}
  constexpr Spawn(Range x, Range y) : x(x), y(y) {}
  Range x, y;
};

// Describes the particles of an emitter. Each particle gets its own random values from the ranges. Times are
// in frames of 1/60 s. Directions are in degrees: 0 is right, 90 is down.
struct EmitterPreset {
  std::string_view name;

  // Pictures. A name that ends in "_" stands for several: each particle shows one of them, or plays all as a
  // clip.
  std::string_view picture;
  int clipFrames = 0;  // above 0: plays the pictures as a clip; its length if the pictures are missing
  int animationSpeed = 30;
  runtime::BlendMode blend = runtime::BlendMode::inherit;
  double opacity = 1;  // of all particles together
  Range alpha{1, 1};
  Range scale{1, 1};
  bool randomScale = true;  // mirrors particles at random
  Range initialRotation{};  // degrees
  bool rotateToDirection = false;

  // Number and lifetime
  int count = 10;
  bool autoDestroy = true;  // ends after its last particle; otherwise they restart until it is ended
  double flowTime = 0;      // for this time particles restart even with autoDestroy
  bool isBlown = false;     // particles move with the scene's wind, which drops while nobody plays
  Range life{30, 30};
  double fadeInSpeed = 0;  // a particle's life begins when it has faded in
  int burst = -1;          // updates after which a particle restarts, whatever its life; -1: never

  // Start position
  Spawn spawn{};
  double spawnScreens = 0;  // instead of `spawn`: anywhere within this many screens
  Range radialPosition{};   // instead of `spawn`: on a ring of this radius

  // Movement
  Range direction{};
  bool magnet = false, spray = false;  // fly towards the emitter, or away from it
  Range speed{}, speedFade{};
  int directionSign = 1;                 // -1 flies backwards
  Range turbulence{}, turbulenceFade{};  // degrees by which the direction turns per frame
  Range directionLimit{};                // largest change of direction by turbulence, in degrees
  Range gravityPower{}, gravityDirection{};
  Range rotation{};  // radians per frame, truncated to an integer
  Range scaleFade{};
};

class ParticleEmitter : public EffectBase {
 public:
  using EffectBase::EffectBase;

  const EmitterPreset* preset = nullptr;
  bool spawnInstant = true;  // false: no particle restarts for now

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
    // Truncated to integers, which affects the movement
    int direction, startDirection, directionLimit, spin, baseLife;
    int picture, turbulenceSign, burst;
    bool visible, isFadedIn, isCompleted, isBurstCompleted;
  };

  double RandomIn(Range range) { return game.random.RandomNumber(range.max, range.min); }
  int RandomIntIn(Range range) { return game.random.RandomInt(range.max, range.min); }
  void InitParticle(Particle& particle);  // sets the values that a particle keeps while the emitter runs
  void Spawn(Particle& particle);         // starts a new life of the particle, with new random values
  void Advance(double seconds);
  void Step(Particle& particle, double seconds, Point moved);

  std::vector<runtime::TexturePtr> pictures_;
  std::vector<Particle> particles_;
  double flowTime_ = 0;
  double waited_ = 0, blown_ = 0;  // seconds since the haze last moved, and the same multiplied by the wind
  int steps_ = 0;                  // updates since then
  int previousX_ = 0, previousY_ = 0;
};

const EmitterPreset& emitterPreset(std::string_view name);

}  // namespace battle
