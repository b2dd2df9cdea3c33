#include "battle/effects/particle_emitter.h"

#include <algorithm>
#include <cmath>
#include <nlohmann/json.hpp>
#include <utility>

#include "runtime/canvas.h"
#include "runtime/record.h"

namespace battle {

namespace {

constexpr double framesPerSecond = 60;
constexpr double viewMargin = 1.05;  // enlarges the view, so that particles only disappear outside of it

int degrees(Point way) { return static_cast<int>(std::atan2(way.y, way.x) * FMath::DEG); }

// The visible area, in the emitter's coordinates.
class View {
 public:
  explicit View(const ParticleEmitter& emitter) {
    const Game& game = emitter.game;
    const double width = game.screenWidth, height = game.screenHeight;
    camera_ = emitter.globalMatrix().inverted().boundsOf({width * (1 - viewMargin) / 2,
                                                          height * (1 - viewMargin) / 2, width * viewMargin,
                                                          height * viewMargin});

    // Particles near their emitter stay alive even if it is slightly outside the view.
    const Scene& scene = game.scene;
    const auto whole = [](double value) { return std::trunc(value); };
    const double halfWidth = whole(width / 2 / scene.zoom), halfHeight = whole(height / 2 / scene.zoom);
    const double x = whole((scene.worldX() - width / 2) * scene.zoom);
    const double y = whole((scene.worldY() - height / 2) * scene.zoom);
    near_ = {x - viewMargin * halfWidth, y - viewMargin * halfHeight, 2 * viewMargin * halfWidth,
             2 * viewMargin * halfHeight};
  }
  bool shows(Point point) const { return isInside(near_, point) || isInside(camera_, point); }

 private:
  static bool isInside(const runtime::Rectangle& box, Point point) {
    return box.x < point.x && point.x < box.right() && box.y < point.y && point.y < box.bottom();
  }
  runtime::Rectangle near_, camera_;
};

}  // namespace

std::string Range::toString() const {
  return "(min=" + runtime::toText(min) + ", max=" + runtime::toText(max) + ")";
}

void ParticleEmitter::Build() {
  const std::string name(preset->picture);
  if (name.ends_with('_')) {
    pictures_ = Pictures(name, std::max(1, preset->clipFrames));
  } else {
    pictures_ = {Picture(name)};
  }
  blendMode = preset->blend;
  particles_.resize(preset->count);
}

void ParticleEmitter::Start() {
  alpha = preset->opacity;
  spawnInstant = true;
  flowTime_ = preset->flowTime;
  previousX_ = static_cast<int>(x);
  previousY_ = static_cast<int>(y);
  for (Particle& particle : particles_) InitParticle(particle);
}

void ParticleEmitter::InitParticle(Particle& particle) {
  Spawn(particle);
  particle.startDirection = particle.direction;
  particle.baseLife = static_cast<int>(particle.life);
  particle.burst = -1;
  particle.maxAlpha = RandomIn(preset->alpha);
  particle.scaleX = particle.scaleY = RandomIn(preset->scale);
  if (preset->randomScale) {
    particle.scaleX *= game.random.RandomSign();
    particle.scaleY *= game.random.RandomSign();
  }
  if (!preset->rotateToDirection) particle.rotation = RandomIn(preset->initialRotation) * FMath::RAD;
  particle.spin = static_cast<int>(RandomIn(preset->rotation));
  particle.speedFade = RandomIn(preset->speedFade);
  particle.turbulence = RandomIn(preset->turbulence);
  particle.turbulenceFade = RandomIn(preset->turbulenceFade);
  particle.turbulenceSign = game.random.RandomSign();
  particle.gravityPower = RandomIn(preset->gravityPower);
  particle.gravityDirection = RandomIn(preset->gravityDirection);
  particle.scaleFade = RandomIn(preset->scaleFade);
  particle.picture = game.random.RandomIndex(pictures_.size());
}

void ParticleEmitter::Spawn(Particle& particle) {
  auto [spawnX, spawnY] = preset->spawn;
  if (preset->spawnScreens > 0) {
    spawnX.max = preset->spawnScreens * game.screenWidth;
    spawnY.max = preset->spawnScreens * game.screenHeight;
  }
  Point place{double(RandomIntIn(spawnX) * game.random.RandomSign()),
              double(RandomIntIn(spawnY) * game.random.RandomSign())};
  if (preset->radialPosition.max > 0) {
    double distance = place.length();
    if (distance == 0) {
      const double angle = RandomIn({0, 360}) * FMath::RAD;
      place = {std::cos(angle), std::sin(angle)};
      distance = 1;
    }
    place.x *= RandomIntIn(preset->radialPosition) * game.random.RandomSign() / distance;
    place.y *= RandomIntIn(preset->radialPosition) * game.random.RandomSign() / distance;
  }
  particle.x = place.x;
  particle.y = place.y;
  particle.direction = preset->spray    ? degrees(place)
                       : preset->magnet ? degrees(place * -1)
                                        : RandomIntIn(preset->direction);
  if (preset->rotateToDirection) particle.rotation = particle.direction * FMath::RAD;
  particle.directionLimit = RandomIntIn(preset->directionLimit);
  particle.speed = RandomIn(preset->speed) * preset->directionSign;
  particle.life = RandomIn(preset->life);
  particle.isFadedIn = preset->fadeInSpeed <= 0;
  particle.alpha = particle.isFadedIn ? 1 : 0;
  particle.burst = preset->burst;
  particle.frame = 0;
  particle.visible = true;
  particle.isCompleted = particle.isBurstCompleted = false;
}

void ParticleEmitter::Update(double seconds) {
  // Endless emitters only affect the picture, so they are skipped if nothing is drawn.
  if (!preset->autoDestroy && !game.application.draws()) return;
  if (!preset->isBlown) return Advance(seconds);
  // Haze consists of pictures that are enlarged more than `wide` times, and covers most of the view. To save
  // redraws, it is only moved every `pace` seconds, by several steps at once.
  constexpr double pace = 0.045, wide = 3;
  waited_ += seconds;
  blown_ += seconds * game.scene.wind;
  ++steps_;
  if (preset->scale.max > wide && waited_ < pace) return;
  waited_ = 0;
  const double step = std::exchange(blown_, 0) / steps_;
  for (int left = std::exchange(steps_, 0); step > 0 && left > 0; --left) Advance(step);
}

void ParticleEmitter::Advance(double seconds) {
  if (flowTime_ > 0) flowTime_ -= seconds * framesPerSecond;
  const View view(*this);
  const Point moved{x - previousX_, y - previousY_};
  std::size_t ended = 0;
  for (Particle& particle : particles_) {
    if (!particle.isCompleted && !particle.isBurstCompleted && view.shows({particle.x, particle.y})) {
      Step(particle, seconds, moved);
      continue;
    }
    ++ended;
    const bool comesAgain = !preset->autoDestroy || flowTime_ > 0 || particle.isBurstCompleted;
    if (comesAgain && spawnInstant) Spawn(particle);
  }
  previousX_ = static_cast<int>(x);
  previousY_ = static_cast<int>(y);
  if (ended == particles_.size() && preset->autoDestroy && flowTime_ <= 0) Recycle();
}

void ParticleEmitter::Step(Particle& particle, double seconds, Point moved) {
  Particle& p = particle;
  const double frames = seconds * framesPerSecond;

  if (p.burst > 0 && --p.burst == 0) p.isBurstCompleted = true;
  if (preset->clipFrames > 0) {  // the clip's speed doesn't depend on the game's speed
    p.frame += seconds / game.gamespeed * preset->animationSpeed;
    if (p.frame >= static_cast<double>(pictures_.size())) p.isCompleted = true;
  }

  const double turn = p.turbulence * p.turbulenceSign;
  const int limit = p.startDirection + p.turbulenceSign * p.directionLimit;
  if (p.turbulenceSign > 0 ? p.direction + turn < limit : p.direction + turn > limit) {
    p.direction = static_cast<int>(p.direction + turn * frames);
  }
  if (p.gravityPower != 0) p.direction = static_cast<int>((p.direction + p.gravityDirection) / 2);
  if (p.direction > 360) p.direction -= 360;
  if (p.direction < 0) p.direction += 360;

  const double angle = p.direction * FMath::RAD;
  if (p.speed != 0) {
    const double pull = p.gravityPower * frames;
    p.x += (p.speed * COSINUS_LUT.at(angle) * frames + pull - moved.x) * frames;
    p.y += (p.speed * SINUS_LUT.at(angle) * frames + pull - moved.y) * frames;
  }
  if (p.spin != 0) {
    p.rotation += p.spin * frames;
  } else if (preset->rotateToDirection) {
    p.rotation = angle;
  }

  if (!p.isFadedIn) {
    p.alpha += preset->fadeInSpeed * frames;
    p.isFadedIn = p.alpha >= p.maxAlpha;
  } else {
    p.alpha = p.life / p.baseLife * p.maxAlpha;
  }
  p.alpha = std::min(p.alpha, p.maxAlpha);
  if (p.isFadedIn) {
    if (p.life > 0) {
      p.life -= frames;
    } else {
      p.isCompleted = true;
      p.visible = false;
    }
  }

  if (p.speedFade > 0) p.speed = std::max(0.0, p.speed - p.speedFade * frames);
  if (p.turbulenceFade > 0) p.turbulence = std::max(0.0, p.turbulence - p.turbulenceFade);
  if (p.scaleFade != 0 && p.scaleX > 0) {
    p.scaleX -= p.scaleFade * frames;
    p.scaleY -= p.scaleFade * frames;
  }
}

void ParticleEmitter::draw(runtime::Canvas& canvas) const {
  for (const Particle& particle : particles_) {
    const int last = static_cast<int>(pictures_.size()) - 1;
    const auto& picture = pictures_[preset->clipFrames > 0 ? std::min(static_cast<int>(particle.frame), last)
                                                           : particle.picture];
    if (!picture || !particle.visible || !(particle.alpha > 0)) continue;
    const double cosine = std::cos(particle.rotation), sine = std::sin(particle.rotation);
    const double a = particle.scaleX * cosine, b = particle.scaleX * sine;
    const double c = -particle.scaleY * sine, d = particle.scaleY * cosine;
    const double middleX = picture->width() / 2, middleY = picture->height() / 2;
    canvas.draw(*picture,
                {a, b, c, d, particle.x - a * middleX - c * middleY, particle.y - b * middleX - d * middleY},
                {}, true, static_cast<float>(particle.alpha));
  }
}

EffectHandle EmitParticles(Game& game, const std::string& preset, runtime::Container& layer, Point at) {
  return Play<ParticleEmitter>(game, preset, at, {}, [&](ParticleEmitter& emitter) {
    emitter.preset = &emitterPreset(preset);
    emitter.layer = &layer;
  });
}

}  // namespace battle
