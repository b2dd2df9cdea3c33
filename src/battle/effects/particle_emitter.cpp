#include "battle/effects/particle_emitter.h"

#include <algorithm>
#include <cmath>
#include <nlohmann/json.hpp>

#include "battle/angle_table.h"
#include "runtime/canvas.h"
#include "runtime/record.h"

namespace battle {

namespace {

constexpr double framesPerSecond = 60;
constexpr double enlargement = 1.05;  // of the view, so that particles only disappear outside of it

// Returns the direction in whole degrees: 0 is right, 90 is down.
int degreesOf(Point way) {
  const double degrees = angleOf(way) * FMath::DEG;
  return static_cast<int>(degrees);
}

// Tells which particles stay alive. Particles outside of the view end early. All areas are in the emitter's
// coordinates.
class View {
 public:
  explicit View(const ParticleEmitter& emitter)
      : nearEmitter_(areaNearEmitter(emitter.game)), visible_(visibleArea(emitter)) {}

  bool contains(Point point) const { return isInside(nearEmitter_, point) || isInside(visible_, point); }

 private:
  // Returns the screen with a small margin.
  static runtime::Rectangle visibleArea(const ParticleEmitter& emitter) {
    const double screenWidth = emitter.game.screenWidth;
    const double screenHeight = emitter.game.screenHeight;
    const double left = screenWidth * (1 - enlargement) / 2;  // less than 0, which is the screen's edge
    const double top = screenHeight * (1 - enlargement) / 2;
    const runtime::Rectangle enlargedScreen{left, top, screenWidth * enlargement, screenHeight * enlargement};

    const runtime::Matrix screenToEmitter = emitter.globalMatrix().inverted();
    return screenToEmitter.boundsOf(enlargedScreen);
  }

  // In this box around their emitter, which is at (0, 0), even invisible particles stay alive. It is as large
  // as the view, and roughly follows the board's position on the screen.
  static runtime::Rectangle areaNearEmitter(const Game& game) {
    const Scene& scene = game.scene;
    const double screenWidth = game.screenWidth;
    const double screenHeight = game.screenHeight;
    const double halfWidth = std::trunc(screenWidth / 2 / scene.zoom);
    const double halfHeight = std::trunc(screenHeight / 2 / scene.zoom);
    const double shiftX = std::trunc((scene.worldX() - screenWidth / 2) * scene.zoom);
    const double shiftY = std::trunc((scene.worldY() - screenHeight / 2) * scene.zoom);

    const double left = shiftX - enlargement * halfWidth;
    const double top = shiftY - enlargement * halfHeight;
    return {left, top, 2 * enlargement * halfWidth, 2 * enlargement * halfHeight};
  }

  static bool isInside(const runtime::Rectangle& box, Point point) {
    return box.x < point.x && point.x < box.right() && box.y < point.y && point.y < box.bottom();
  }

  runtime::Rectangle nearEmitter_, visible_;
};

}  // namespace

std::string Range::toString() const {
  return "(min=" + runtime::toText(min) + ", max=" + runtime::toText(max) + ")";
}

// Called before the emitter's first use. It is used again later, but always with the same preset.
void ParticleEmitter::CreatePictures() {
  const std::string name(preset->picture);
  const bool standsForSeveral = name.ends_with('_');  // such as "flame_", the beginning of many names
  if (standsForSeveral) {
    // If the files are missing, empty pictures take their place, so that particles still end at the right
    // time.
    const int numEmptyPictures = std::max(1, preset->clipFrames);
    pictures_ = Pictures(name, numEmptyPictures);
  } else {
    pictures_ = {Picture(name)};
  }
  blendMode = preset->blend;
  particles_.resize(preset->count);
}

// Called for each use. All particles appear at once.
void ParticleEmitter::Start() {
  alpha = preset->opacity;
  spawnInstant = true;
  flowTime_ = preset->flowTime;
  RememberPosition();
  for (Particle& particle : particles_) InitParticle(particle);
}

// Stores the position without its fraction. An emitter that rests at x = 10.5 therefore seems to move by 0.5
// in each update, and its particles drift.
void ParticleEmitter::RememberPosition() { previousPosition_ = {std::trunc(x), std::trunc(y)}; }

// Sets the values that a particle keeps while the emitter runs, and starts its first life.
void ParticleEmitter::InitParticle(Particle& particle) {
  StartLife(particle);
  particle.burstUpdatesLeft = -1;  // no burst ends its first life early
  particle.startDirection = particle.direction;
  particle.baseLife = static_cast<int>(particle.life);

  particle.maxAlpha = RandomIn(preset->alpha);
  particle.scaleX = particle.scaleY = RandomIn(preset->scale);
  if (preset->randomScale) {  // mirrors some of the particles
    particle.scaleX *= game.random.RandomSign();
    particle.scaleY *= game.random.RandomSign();
  }
  if (!preset->rotateToDirection) {  // otherwise, StartLife has set the rotation
    const double degrees = RandomIn(preset->initialRotation);
    particle.rotation = degrees * FMath::RAD;
  }
  particle.rotationPerFrame = static_cast<int>(RandomIn(preset->rotation));

  particle.speedFade = RandomIn(preset->speedFade);
  particle.turbulence = RandomIn(preset->turbulence);
  particle.turbulenceFade = RandomIn(preset->turbulenceFade);
  particle.turbulenceSign = game.random.RandomSign();
  particle.gravityPower = RandomIn(preset->gravityPower);
  particle.gravityDirection = RandomIn(preset->gravityDirection);
  particle.scaleFade = RandomIn(preset->scaleFade);
  particle.picture = game.random.RandomIndex(pictures_.size());
}

// Returns the point where a particle appears, in the emitter's coordinates. It is chosen at random, with the
// distances that the preset allows.
Point ParticleEmitter::RandomStart() {
  Range distanceX = preset->spawn.x;
  Range distanceY = preset->spawn.y;
  if (preset->spawnScreens > 0) {  // the particles are spread over the view
    distanceX.max = preset->spawnScreens * game.screenWidth;
    distanceY.max = preset->spawnScreens * game.screenHeight;
  }

  // The signs are random, too, so that particles appear on all sides.
  const int startX = RandomIntIn(distanceX) * game.random.RandomSign();
  const int startY = RandomIntIn(distanceY) * game.random.RandomSign();
  const Point start{double(startX), double(startY)};
  const bool startsOnRing = preset->radialPosition.max > 0;
  return startsOnRing ? MovedToRing(start) : start;
}

// Moves a point to the ring on which particles appear. Each axis gets a radius and a sign of its own, so the
// ring is irregular.
Point ParticleEmitter::MovedToRing(Point point) {
  double distance = point.length();
  if (distance == 0) {  // the centre has no direction, so a random one is taken
    const double angle = RandomIn({0, 360}) * FMath::RAD;
    point = {std::cos(angle), std::sin(angle)};
    distance = 1;
  }

  const double radiusX = RandomIntIn(preset->radialPosition) * game.random.RandomSign();
  const double radiusY = RandomIntIn(preset->radialPosition) * game.random.RandomSign();
  return {point.x * (radiusX / distance), point.y * (radiusY / distance)};
}

// Starts a new life of the particle, with new random values.
void ParticleEmitter::StartLife(Particle& particle) {
  const Point start = RandomStart();  // the emitter is at (0, 0)
  particle.x = start.x;
  particle.y = start.y;

  if (preset->spray) {
    particle.direction = degreesOf(start);  // away from the emitter
  } else if (preset->magnet) {
    particle.direction = degreesOf(start * -1);  // towards the emitter
  } else {
    particle.direction = RandomIntIn(preset->direction);
  }
  if (preset->rotateToDirection) particle.rotation = particle.direction * FMath::RAD;
  particle.directionLimit = RandomIntIn(preset->directionLimit);  // how far turbulence may turn it
  particle.speed = RandomIn(preset->speed) * preset->directionSign;

  particle.life = RandomIn(preset->life);
  particle.isLifeOver = false;
  particle.burstUpdatesLeft = preset->burst;  // after these, it restarts even if its life isn't over
  particle.isBurstCompleted = false;

  const bool fadesIn = preset->fadeInSpeed > 0;
  particle.isFadedIn = !fadesIn;
  particle.alpha = particle.isFadedIn ? 1 : 0;
  particle.frame = 0;
  particle.visible = true;
}

// Called in each frame. Moves the particles.
void ParticleEmitter::Update(double seconds) {
  // Endless emitters only affect the picture, so they are skipped if nothing is drawn.
  const bool isEndless = !preset->autoDestroy;
  if (isEndless && !game.application.draws()) return;
  if (preset->isBlown) {
    AdvanceWithWind(seconds);
  } else {
    Advance(seconds);
  }
}

// Moves the particles at the speed of the wind. Haze consists of large pictures and covers most of the view.
// To save redraws, it is only moved every `pause` seconds. Other particles are moved in every update.
void ParticleEmitter::AdvanceWithWind(double seconds) {
  constexpr double pause = 0.045, smallestHazeScale = 3;
  secondsSinceMove_ += seconds;
  windySeconds_ += seconds * game.scene.wind;  // `wind` is 1 normally, and drops to 0 while nobody plays
  ++updatesSinceMove_;
  const bool isHaze = preset->scale.max > smallestHazeScale;
  if (isHaze && secondsSinceMove_ < pause) return;

  // Makes up for the skipped updates one by one. A single long step would move the particles too far, because
  // a step of double length moves them four times as far (see Move).
  const int numSteps = updatesSinceMove_;
  const double secondsPerStep = windySeconds_ / numSteps;
  secondsSinceMove_ = 0;
  windySeconds_ = 0;
  updatesSinceMove_ = 0;

  if (secondsPerStep <= 0) return;  // there is no wind
  for (int step = 0; step < numSteps; ++step) Advance(secondsPerStep);
}

// Moves the particles. Ended ones restart after a burst, and as long as the emitter flows: without end if its
// preset doesn't set `autoDestroy`, otherwise only during its `flowTime`.
void ParticleEmitter::Advance(double seconds) {
  if (flowTime_ > 0) flowTime_ -= seconds * framesPerSecond;
  const bool isFlowing = !preset->autoDestroy || flowTime_ > 0;
  const Point emitterMovement = position() - previousPosition_;  // since the last update
  RememberPosition();

  const View view(*this);
  std::size_t numEnded = 0;
  for (Particle& particle : particles_) {
    const bool hasEnded =
        particle.isLifeOver || particle.isBurstCompleted || !view.contains({particle.x, particle.y});
    if (!hasEnded) {
      AdvanceParticle(particle, seconds, emitterMovement);
      continue;
    }
    ++numEnded;
    const bool restarts = isFlowing || particle.isBurstCompleted;
    if (restarts && spawnInstant) StartLife(particle);
  }

  const bool haveAllEnded = numEnded == particles_.size();
  if (haveAllEnded && !isFlowing) Recycle();  // ends the emitter
}

// This function and its steps run for each particle in each frame, so they are inlined.
inline void ParticleEmitter::AdvanceParticle(Particle& particle, double seconds, Point emitterMovement) {
  const double frames = seconds * framesPerSecond;
  // In a burst, a particle restarts after a fixed number of updates, even if its life is not over.
  if (particle.burstUpdatesLeft > 0) {
    --particle.burstUpdatesLeft;
    if (particle.burstUpdatesLeft == 0) particle.isBurstCompleted = true;  // it restarts in the next update
  }

  const bool isAnimated = preset->clipFrames > 0;
  if (isAnimated) {  // the particle plays all pictures once, and ends with the last one
    const double realSeconds = seconds / game.gamespeed;  // a faster game doesn't play them faster
    particle.frame += realSeconds * preset->animationSpeed;
    const auto numPictures = static_cast<double>(pictures_.size());
    if (particle.frame >= numPictures) particle.isLifeOver = true;
  }

  Turn(particle, frames);
  Move(particle, frames, emitterMovement);
  Fade(particle, frames);
  SlowDown(particle, frames);
}

// Turns the particle to one side, up to a limit that a long update may exceed. Directions are whole degrees,
// so small turns may have no effect.
inline void ParticleEmitter::TurnByTurbulence(Particle& p, double frames) {
  const double turnPerFrame = p.turbulence * p.turbulenceSign;
  const int limit = p.startDirection + p.turbulenceSign * p.directionLimit;  // in degrees
  const double nextDirection = p.direction + turnPerFrame;
  const bool isWithinLimit = p.turbulenceSign > 0 ? nextDirection < limit : nextDirection > limit;
  if (isWithinLimit) p.direction = static_cast<int>(p.direction + turnPerFrame * frames);
}

// Changes the direction of flight, in degrees.
inline void ParticleEmitter::Turn(Particle& p, double frames) {
  TurnByTurbulence(p, frames);
  // Each update turns the particle halfway to the direction of gravity, however long the update is.
  if (p.gravityPower != 0) {
    const double halfway = (p.direction + p.gravityDirection) / 2;
    p.direction = static_cast<int>(halfway);
  }
  if (p.direction > 360) p.direction -= 360;
  if (p.direction < 0) p.direction += 360;
}

// Moves and rotates the particle. `emitterMovement` is the way of the emitter since the last update. The way
// of a particle grows with the square of `frames`: twice as fast at 30 frames per second as at 60.
inline void ParticleEmitter::Move(Particle& p, double frames, Point emitterMovement) const {
  const double angle = p.direction * FMath::RAD;
  if (p.speed != 0) {
    const double pull = p.gravityPower * frames;  // equally to the right and down
    const double velocityX = p.speed * COSINUS_LUT.at(angle) * frames + pull;
    const double velocityY = p.speed * SINUS_LUT.at(angle) * frames + pull;
    // The emitter's movement is subtracted, so that particles stay behind when it moves.
    p.x += (velocityX - emitterMovement.x) * frames;
    p.y += (velocityY - emitterMovement.y) * frames;
  }
  if (p.rotationPerFrame != 0) {
    p.rotation += p.rotationPerFrame * frames;
  } else if (preset->rotateToDirection) {
    p.rotation = angle;  // the picture points in the direction of flight
  }
}

// Fades the particle in. Then its life begins, during which it fades out.
inline void ParticleEmitter::Fade(Particle& p, double frames) const {
  if (p.isFadedIn) {
    const double remainingShare = p.life / p.baseLife;
    p.alpha = remainingShare * p.maxAlpha;
  } else {
    p.alpha += preset->fadeInSpeed * frames;
    p.isFadedIn = p.alpha >= p.maxAlpha;
  }
  p.alpha = std::min(p.alpha, p.maxAlpha);

  if (!p.isFadedIn) return;
  if (p.life > 0) {
    p.life -= frames;
  } else {
    p.isLifeOver = true;
    p.visible = false;
  }
}

// Reduces the particle's speed, turbulence and size. The turbulence decreases per update, not per frame.
inline void ParticleEmitter::SlowDown(Particle& p, double frames) {
  if (p.speedFade > 0) p.speed = std::max(0.0, p.speed - p.speedFade * frames);
  if (p.turbulenceFade > 0) p.turbulence = std::max(0.0, p.turbulence - p.turbulenceFade);
  if (p.scaleFade != 0 && p.scaleX > 0) {  // it doesn't shrink if it is mirrored in x
    p.scaleX -= p.scaleFade * frames;
    p.scaleY -= p.scaleFade * frames;
  }
}

// Called when the layer is drawn.
void ParticleEmitter::draw(runtime::Canvas& canvas) const {
  const int lastFrame = static_cast<int>(pictures_.size()) - 1;
  const bool playsClip = preset->clipFrames > 0;
  for (const Particle& particle : particles_) {
    int index = particle.picture;
    if (playsClip) index = std::min(static_cast<int>(particle.frame), lastFrame);
    const runtime::TexturePtr& picture = pictures_[index];
    if (!picture || !particle.visible || !(particle.alpha > 0)) continue;

    // The matrix scales and rotates the picture around its middle, and places the middle at (x, y).
    const double cosine = std::cos(particle.rotation), sine = std::sin(particle.rotation);
    const double a = particle.scaleX * cosine, b = particle.scaleX * sine;
    const double c = -particle.scaleY * sine, d = particle.scaleY * cosine;
    const double middleX = picture->width() / 2, middleY = picture->height() / 2;
    const double left = particle.x - a * middleX - c * middleY;
    const double top = particle.y - b * middleX - d * middleY;
    const runtime::Matrix matrix{a, b, c, d, left, top};
    const auto opacity = static_cast<float>(particle.alpha);
    canvas.draw(*picture, matrix, /*color=*/{}, /*smoothing=*/true, opacity);
  }
}

// Starts an emitter with this preset. Emitters of the same preset are reused.
EffectHandle EmitParticles(Game& game, const std::string& preset, runtime::Container& layer, Point at) {
  const auto prepare = [&](ParticleEmitter& emitter) {
    emitter.preset = &emitterPreset(preset);
    emitter.layer = &layer;
  };
  return Play<ParticleEmitter>(game, at, /*done=*/{}, prepare, /*pool=*/preset);
}

}  // namespace battle
