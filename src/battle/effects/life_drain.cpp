// Blood that streams from a card to the one that drains it.
#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

#include "battle/cards/card_object.h"
#include "battle/effects/effect_base.h"
#include "battle/sound_manager.h"
#include "runtime/filter.h"

namespace battle {

namespace {

// Returns smooth noise for a displacement map. The map's red and green channels move the picture's pixels in
// x and y.
double cloud(double x, double y, unsigned seed) {
  const auto corner = [seed](double column, double row) {
    unsigned hash =
        seed + 374761393u * static_cast<unsigned>(column) + 668265263u * static_cast<unsigned>(row);
    hash = (hash ^ (hash >> 13)) * 1274126177u;
    return (hash >> 16) / 65536.0;
  };
  const double column = std::floor(x), row = std::floor(y);
  const auto soft = [](double share) { return share * share * (3 - 2 * share); };
  const double right = soft(x - column), down = soft(y - row);
  return std::lerp(std::lerp(corner(column, row), corner(column + 1, row), right),
                   std::lerp(corner(column, row + 1), corner(column + 1, row + 1), right), down);
}

void paintClouds(runtime::Picture& picture) {
  constexpr double size = 50;
  const auto channel = [](int x, int y, unsigned seed) {
    double sum = 0;
    for (const int octave : {1, 2, 4})
      sum += cloud(x * octave / size, y * octave / size, seed + octave) / octave;
    return static_cast<runtime::Picture::Pixel>(255 * sum / 1.75);
  };
  runtime::Picture::Pixel* pixel = picture.pixels();
  for (int y = 0; y < picture.height(); ++y) {
    for (int x = 0; x < picture.width(); ++x)
      *pixel++ = 0xFF000080 | channel(x, y, 5) << 16 | channel(x, y, 50) << 8;
  }
}

// Blood streams from `target` to `owner`. `callback` is called when the effect is strongest.
class LifeDrain : public EffectBase {
 public:
  using EffectBase::EffectBase;

  CardObject* owner = nullptr;
  CardObject* target = nullptr;

  void Update(double seconds) override {
    if (!isFading_ && (owner->isDestroyed || target->isDestroyed)) return Recycle();
    for (Streak& streak : streaks_) {
      streak.image->setPosition(streak.image->position() + direction_ * streak.speed);
      if (--streak.life <= 0) Restart(streak);
    }
    Point& offset = waves_->mapOffset;
    offset.x += swing_;
    if (offset.x >= 50 || offset.x <= 0) swing_ = offset.x > 0 ? -2 : 2;

    if (isFading_) {
      const Done done = std::exchange(callback, {});
      FadeOut(seconds);
      done();
    } else if (alpha < 1) {
      alpha = std::min(1.0, alpha + seconds);
    } else {
      isFading_ = true;
    }
  }

 protected:
  void Build() override {
    AddImage("blood_pool").setScale(2);
    const runtime::TexturePtr picture = Picture("trail");
    for (Streak& streak : streaks_) {
      streak.image = &make<runtime::Image>(picture);
      streak.image->tint = 0xFF0000;
      streak.image->setWidth(game.random.RandomInt(200, 100));
      streak.image->setHeight(game.random.RandomInt(20, 5));
    }
    waves_->map = std::make_shared<runtime::Texture>(
        std::make_shared<runtime::Picture>(Game::MORV_SIZE, Game::MORV_SIZE, paintClouds));
    waves_->scaleX = waves_->scaleY = 25;
    filters = {waves_};
  }

  void Start() override {
    alpha = 0;
    isFading_ = false;
    for (Streak& streak : streaks_) {
      streak.image->alpha = game.random.RandomNumber(0.5, 0.1);
      Restart(streak);
    }
    game.sounds.PlaySound("vampiric");
  }

 private:
  struct Streak {
    runtime::Image* image;
    int life, speed;  // life in updates, speed in units per update
  };

  void Restart(Streak& streak) {
    const Point way = owner->position() - target->position();
    direction_ = way.length() > 0 ? way * (1 / way.length()) : Point{};
    streak.image->setPosition(
        {double(game.random.RandomInt(90, -90)), double(game.random.RandomInt(90, -90))});
    streak.image->rotation = std::atan2(way.y, way.x);
    streak.life = game.random.RandomInt(5, 1);
    streak.speed = game.random.RandomInt(100, 50);
  }

  std::array<Streak, 50> streaks_{};
  const std::shared_ptr<runtime::Displacement> waves_ = std::make_shared<runtime::Displacement>();
  Point direction_;
  double swing_ = 2;
  bool isFading_ = false;
};

}  // namespace

EffectHandle EffectParamsVampiric(CardObject& owner, CardObject& target, Done done) {
  return Play<LifeDrain>(owner.game, "lifeDrain", target.position(), std::move(done), [&](LifeDrain& drain) {
    drain.owner = &owner;
    drain.target = &target;
  });
}

}  // namespace battle
