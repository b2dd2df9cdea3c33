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

// How far from the emitter particles appear, in both directions. One range for both axes, or one for each.
struct StartDistance {
  constexpr StartDistance(double min = 0, double max = 0) : x{min, max}, y{min, max} {}
  constexpr StartDistance(Range x, Range y) : x(x), y(y) {}
  Range x, y;
};

// Describes the particles of an emitter. Each particle gets its own random values from the ranges. Times are
// in frames of 1/60 s, and distances in pixels. Directions are in degrees: 0 is right, 90 is down.
struct EmitterPreset {
  std::string_view name;

  // Pictures. A name that ends in "_" stands for several: each particle shows one, or plays all as a clip.
  std::string_view picture;
  // If above 0, each particle plays the pictures as a clip. If they are missing, this is the clip's length.
  int clipFrames = 0;
  int animationSpeed = 30;  // frames per second
  runtime::BlendMode blend = runtime::BlendMode::inherit;
  double opacity = 1;  // opacity of the whole emitter
  Range alpha{1, 1};
  Range scale{1, 1};
  bool randomScale = true;         // mirrors some of the particles, chosen at random
  Range initialRotation{};         // degrees
  bool rotateToDirection = false;  // the picture points in the direction of flight

  // Number and lifetime
  int count = 10;
  // Whether the emitter ends after its last particle. Otherwise, particles restart until it is ended.
  bool autoDestroy = true;
  double flowTime = 0;   // time during which particles restart even if autoDestroy is set
  bool isBlown = false;  // particles move with the scene's wind, which drops while nobody plays
  Range life{30, 30};
  double fadeInSpeed = 0;  // a particle's life begins when it has faded in
  // After a burst of this many updates, a particle restarts even if its life isn't over. -1 for no bursts.
  int burst = -1;

  // Start position
  StartDistance spawn{};
  double spawnScreens = 0;  // replaces `spawn`: particles appear anywhere within this many screens
  Range radialPosition{};   // replaces `spawn`: particles appear on a ring of this radius

  // Movement
  Range direction{};
  // `magnet` makes particles fly towards the emitter, `spray` away from it.
  bool magnet = false, spray = false;
  Range speed{}, speedFade{};  // pixels per frame, and by how much this number decreases per frame
  int directionSign = 1;       // -1 if the particles fly backwards
  // Degrees by which the direction changes per frame, and by how much this number decreases per frame
  Range turbulence{}, turbulenceFade{};
  Range directionLimit{};  // largest change of direction by turbulence, in degrees
  Range gravityPower{}, gravityDirection{};
  Range rotation{};   // radians per frame, truncated to an integer
  Range scaleFade{};  // by how much the scale decreases per frame
};

// The particles' steps are only an approximation: some values are whole numbers, and some change per update
// instead of per frame. The presets rely on that, so it is part of the particles' look.
class ParticleEmitter : public EffectBase {
 public:
  using EffectBase::EffectBase;

  const EmitterPreset* preset = nullptr;
  bool spawnInstant = true;  // if false, ended particles don't restart

  void Update(double seconds) override;
  void draw(runtime::Canvas& canvas) const override;

 protected:
  void CreatePictures() override;
  void Start() override;

 private:
  struct Particle {
    double x, y, scaleX, scaleY, rotation, alpha, maxAlpha;
    double speed, speedFade, turbulence, turbulenceFade, gravityPower, gravityDirection, scaleFade;
    double life, frame;
    int direction, startDirection, directionLimit, rotationPerFrame, baseLife;
    int picture, turbulenceSign;
    int burstUpdatesLeft;  // -1 if the particle only restarts after its life
    bool visible, isFadedIn, isLifeOver, isBurstCompleted;
  };

  double RandomIn(Range range) { return game.random.between(range.min, range.max); }
  int RandomIntIn(Range range) { return game.random.wholeBetween(range.min, range.max); }
  void RememberPosition();
  void InitParticle(Particle& particle);
  void StartLife(Particle& particle);
  Point RandomStart();
  Point MovedToRing(Point point);
  void AdvanceWithWind(double seconds);
  void Advance(double seconds);

  // The steps of a particle's update. `frames` is the time in frames of 1/60 s.
  void AdvanceParticle(Particle& particle, double seconds, Point emitterMovement);
  static void Turn(Particle& particle, double frames);
  static void TurnByTurbulence(Particle& particle, double frames);
  void Move(Particle& particle, double frames, Point emitterMovement) const;
  void Fade(Particle& particle, double frames) const;
  static void SlowDown(Particle& particle, double frames);

  std::vector<runtime::TexturePtr> pictures_;
  std::vector<Particle> particles_;
  double flowTime_ = 0;
  // Counted since the wind last moved the particles. `windySeconds_` is the time multiplied by the wind's
  // speed.
  double secondsSinceMove_ = 0, windySeconds_ = 0;
  int updatesSinceMove_ = 0;
  Point previousPosition_;  // the emitter's position at the last update
};

const EmitterPreset& emitterPreset(std::string_view name);  // there must be one with this name

}  // namespace battle
