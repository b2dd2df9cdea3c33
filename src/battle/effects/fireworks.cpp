// Fireworks for a victory: stars with trails shoot out of one explosion after another.
#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

#include "battle/effects/effect_base.h"
#include "battle/sound_manager.h"

namespace battle {

namespace {

constexpr double fireworkStepsPerSecond = 25;  // the unit in which fireworks measure time

// A star that shoots through the sky with a trail behind it.
class Star {
 public:
  Star(runtime::Container& sky, const runtime::TexturePtr& star, const runtime::TexturePtr& trail)
      : head_(&sky.make<runtime::Image>(star)) {
    head_->center();
    for (Segment& segment : trail_) {
      segment.image = &sky.make<runtime::Image>(trail).center();
      segment.image->pivotX *= 1.5;  // most of the segment is behind the star
    }
  }

  // Lets the star shoot out of an explosion, in a random direction.
  void Launch(Point explosion, RandomNumbers& random) {
    life_ = random.wholeBetween(30, 40);
    segmentLife_ = std::floor(life_ / 2);
    const double wayX = random.between(-1, 1);
    const double wayY = random.between(-1, 1);
    const Point way{wayX, wayY};
    const double length = std::max(way.length(), 0.001);  // never 0, since it is a divisor
    const int speed = random.wholeBetween(25, 30);
    velocity_ = way * (speed / length);
    head_->setPosition(explosion);
    head_->rotation = random.RandomNumber(359);  // radians: many full turns, and so any angle

    const auto numSegments = static_cast<double>(trail_.size());
    for (std::size_t i = 0; i < trail_.size(); ++i) {
      // The lives are spread evenly, so that the segments return to the star one after another.
      trail_[i].life = segmentLife_ * static_cast<double>(i) / numSegments;
      trail_[i].image->setPosition(explosion);
      trail_[i].image->rotation = angleOf(way);
    }
  }

  // Called in each frame. Moves the star, which twinkles, and its trail.
  void Update(double seconds, RandomNumbers& random) {
    const double steps = fireworkStepsPerSecond * seconds;
    life_ -= steps;
    head_->visible = life_ > 0;
    head_->setPosition(head_->position() + velocity_ * steps);
    head_->setScale(random.wholeBetween(2, 5));
    for (Segment& segment : trail_) UpdateSegment(segment, steps);
  }

 private:
  struct Segment {
    runtime::Image* image;
    double life;  // while it lasts, the segment stays in place, shrinks and fades
  };

  // Lets the segment shrink and fade where it is. When its life is over, it starts again at the star.
  void UpdateSegment(Segment& segment, double steps) {
    constexpr double fullLength = 150, fullHeight = 30;
    runtime::Image& image = *segment.image;
    if (segment.life > 0) {
      segment.life -= steps;
    } else {
      image.setPosition(head_->position());
      segment.life = segmentLife_;
    }

    const double remainingShare = std::max(0.0, segment.life / segmentLife_);
    image.visible = head_->visible;
    image.alpha = remainingShare;
    image.setScale(1);
    if (!image.texture) return;  // the picture is missing
    image.scaleX = fullLength * remainingShare / image.texture->width();
    image.scaleY = fullHeight * remainingShare / image.texture->height();
  }

  runtime::Image* head_;
  std::array<Segment, 10> trail_{};
  Point velocity_;                     // distance per step
  double life_ = 0, segmentLife_ = 0;  // in steps
};

// Fireworks that continue until the battle is closed.
class Fireworks : public EffectBase {
 public:
  using EffectBase::EffectBase;

  // Called in each frame. Moves the stars. When the pause is over, lets them explode again.
  void Update(double seconds) override {
    if (stepsUntilExplosion_ <= 0) {
      Explode();  // also starts the next pause
    } else {
      stepsUntilExplosion_ -= fireworkStepsPerSecond * seconds;
    }

    if (flash_->alpha > 0) flash_->alpha -= 10 * seconds;
    for (Star& star : stars_) star.Update(seconds, game.random);
  }

 protected:
  // Called before the first use. Adds the flash of the explosions, and the stars that fly out of it.
  void CreatePictures() override {
    flash_ = &AddImage("fireworks_flash");
    flash_->blendMode = runtime::BlendMode::add;
    flash_->setScale(30);

    constexpr const char* pictures[] = {"star_yellow", "star_red", "star_blue", "star_purple", "star_ocean"};
    const runtime::TexturePtr trail = Picture("trail");
    const int numStars = game.random.wholeBetween(10, 15);
    for (int i = 0; i < numStars; ++i) {
      const int pictureIndex = game.random.RandomIndex(std::size(pictures));
      const runtime::TexturePtr star = Picture(pictures[pictureIndex]);
      stars_.emplace_back(*this, star, trail);
    }
  }
  void Start() override {
    visible = false;           // until the first explosion
    stepsUntilExplosion_ = 0;  // explodes in the next frame
  }

 private:
  // Lets all stars shoot out of a flash, which is anywhere in the sky. Then chooses the time until the next
  // explosion.
  void Explode() {
    const double heightOfSky = game.screenHeight / game.screenScaleFactor;  // before the layer is scaled
    const double farthest = heightOfSky / 2;                                // from the effect's position
    const int placeX = game.random.wholeBetween(-farthest, farthest);
    const int placeY = game.random.wholeBetween(-farthest, farthest);
    const Point place{double(placeX), double(placeY)};
    flash_->setPosition(place);
    flash_->alpha = 1;
    visible = true;
    for (Star& star : stars_) star.Launch(place, game.random);

    constexpr const char* sounds[] = {"fireworks_0", "fireworks_1", "fireworks_2"};
    const int soundIndex = game.random.RandomIndex(std::size(sounds));
    game.sounds.PlaySound(sounds[soundIndex]);
    stepsUntilExplosion_ = game.random.wholeBetween(10, 40);
  }

  runtime::Image* flash_ = nullptr;
  std::vector<Star> stars_;
  double stepsUntilExplosion_ = 0;
};

}  // namespace

EffectHandle EffectFireworks(Game& game, runtime::Container& layer) {
  const auto prepare = [&layer](Fireworks& fireworks) { fireworks.layer = &layer; };
  return Play<Fireworks>(game, /*at=*/{}, /*done=*/{}, prepare);
}

}  // namespace battle
