// Blood that streams from a card to the one that drains it.
#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

#include "battle/cards/card_object.h"
#include "battle/colors.h"
#include "battle/effects/effect_base.h"
#include "battle/sound_manager.h"
#include "runtime/filter.h"

namespace battle {

namespace {

// Returns the value of a grid point, from 0 to 1. It is a hash of the arguments, so it looks random, but is
// always the same. The factors are only large odd numbers, which mix the bits well.
double gridValue(double column, double row, unsigned seed) {
  unsigned hash = seed + 374761393u * static_cast<unsigned>(column) + 668265263u * static_cast<unsigned>(row);
  hash = (hash ^ (hash >> 13)) * 1274126177u;
  return (hash >> 16) / 65536.0;
}

// Eases a share from 0 to 1, so that it changes slowly at both ends.
inline double smoothstep(double share) { return share * share * (3 - 2 * share); }

// Value noise: interpolates smoothly between the values of the four surrounding grid points.
double valueNoise(double x, double y, unsigned seed) {
  const double column = std::floor(x), row = std::floor(y);
  const double shareOfRight = smoothstep(x - column);
  const double shareOfBelow = smoothstep(y - row);

  const double aboveLeft = gridValue(column, row, seed);
  const double aboveRight = gridValue(column + 1, row, seed);
  const double belowLeft = gridValue(column, row + 1, seed);
  const double belowRight = gridValue(column + 1, row + 1, seed);
  const double above = std::lerp(aboveLeft, aboveRight, shareOfRight);
  const double below = std::lerp(belowLeft, belowRight, shareOfRight);
  return std::lerp(above, below, shareOfBelow);
}

// Returns the brightness of a pixel in a picture of clouds, from 0 to 255. Each seed has other clouds.
runtime::Picture::Pixel cloudiness(int x, int y, unsigned seed) {
  constexpr double cloudSize = 50, largestSum = 1 + 1 / 2.0 + 1 / 4.0;
  double sum = 0;
  for (const int octave : {1, 2, 4}) {  // adds finer and fainter clouds to the large ones
    const double noise = valueNoise(x * octave / cloudSize, y * octave / cloudSize, seed + octave);
    sum += noise / octave;
  }
  return static_cast<runtime::Picture::Pixel>(255 * sum / largestSum);
}

// Paints a displacement map of clouds. Its red and green channels move the picture's pixels in x and y.
void paintDisplacementMap(runtime::Picture& picture) {
  constexpr runtime::Picture::Pixel opaque = 0xFF000000, unusedBlue = 0x80;
  runtime::Picture::Pixel* pixel = picture.pixels();
  for (int y = 0; y < picture.height(); ++y) {
    for (int x = 0; x < picture.width(); ++x) {
      const runtime::Picture::Pixel red = cloudiness(x, y, /*seed=*/5);
      const runtime::Picture::Pixel green = cloudiness(x, y, /*seed=*/50);
      *pixel = opaque | red << 16 | green << 8 | unusedBlue;
      ++pixel;
    }
  }
}

class LifeDrain : public EffectBase {
 public:
  using EffectBase::EffectBase;

  CardObject* owner = nullptr;
  CardObject* target = nullptr;

  // Called in each frame. Blood streams from `target` to `owner`. The effect appears within a second, and
  // then fades out. `callback` is called in between.
  void Update(double seconds) override {
    const bool isCardGone = owner->isDestroyed || target->isDestroyed;
    if (!isFading_ && isCardGone) return Recycle();  // ends the effect, and calls `callback`
    for (Streak& streak : streaks_) MoveStreak(streak);
    RippleBlood();

    if (isFading_) {
      FadeOut(seconds);
      CallBackOnce();  // calls `callback` in the first update of the fading
    } else if (alpha < 1) {
      alpha = std::min(1.0, alpha + seconds);
    } else {
      isFading_ = true;
    }
  }

 protected:
  // Called before the first use. Adds a pool of blood and the streaks that flow out of it.
  void CreatePictures() override {
    AddImage("blood_pool").setScale(2);

    const runtime::TexturePtr picture = Picture("trail");
    for (Streak& streak : streaks_) {
      streak.image = &make<runtime::Image>(picture);
      streak.image->tint = red;
      streak.image->setWidth(game.random.wholeBetween(100, 200));
      streak.image->setHeight(game.random.wholeBetween(5, 20));
    }

    // Displaces the pixels of the blood, so that it ripples.
    constexpr int mapSize = Game::MORV_SIZE;  // covers a cell of the board
    const auto map = std::make_shared<runtime::Picture>(mapSize, mapSize, paintDisplacementMap);
    waves_->map = std::make_shared<runtime::Texture>(map);
    waves_->scaleX = waves_->scaleY = 25;  // pixels move by up to half of this
    filters = {waves_};
  }

  // Called when the effect starts. The blood is invisible at first, and `Update` lets it appear.
  void Start() override {
    alpha = 0;
    isFading_ = false;
    UpdateWayToOwner();
    for (Streak& streak : streaks_) {
      streak.image->alpha = game.random.between(0.1, 0.5);
      Restart(streak);
    }
    game.sounds.PlaySound("vampiric");
  }

 private:
  struct Streak {
    runtime::Image* image;
    int updatesLeft;
    int distancePerUpdate;
  };

  void UpdateWayToOwner() {
    wayToOwner_ = owner->position() - target->position();
    directionToOwner_ = unitVector(wayToOwner_);
  }

  // Moves the streak towards the owner. After some updates, it starts again on the target.
  void MoveStreak(Streak& streak) {
    const Point step = directionToOwner_ * streak.distancePerUpdate;
    streak.image->setPosition(streak.image->position() + step);
    --streak.updatesLeft;
    if (streak.updatesLeft > 0) return;
    UpdateWayToOwner();  // the cards may have moved
    Restart(streak);
  }

  // Places the streak somewhere on the target, and points it at the owner.
  void Restart(Streak& streak) {
    const int startX = game.random.wholeBetween(-90, 90);
    const int startY = game.random.wholeBetween(-90, 90);
    streak.image->setPosition({double(startX), double(startY)});
    streak.image->rotation = angleOf(wayToOwner_);
    streak.updatesLeft = game.random.wholeBetween(1, 5);
    streak.distancePerUpdate = game.random.wholeBetween(50, 100);
  }

  // Moves the displacement map to and fro, which makes the blood ripple.
  void RippleBlood() {
    double& mapX = waves_->mapOffset.x;
    mapX += waveStep_;
    if (mapX >= 50) waveStep_ = -2;
    if (mapX <= 0) waveStep_ = 2;
  }

  std::array<Streak, 50> streaks_{};
  const std::shared_ptr<runtime::Displacement> waves_ = std::make_shared<runtime::Displacement>();
  Point wayToOwner_, directionToOwner_;
  double waveStep_ = 2;  // movement of the map per update
  bool isFading_ = false;
};

}  // namespace

// Lets blood stream from `target` to `owner`.
EffectHandle EffectParamsVampiric(CardObject& owner, CardObject& target, Done done) {
  const auto prepare = [&](LifeDrain& drain) {
    drain.owner = &owner;
    drain.target = &target;
  };
  return Play<LifeDrain>(owner.game, target.position(), std::move(done), prepare);
}

}  // namespace battle
