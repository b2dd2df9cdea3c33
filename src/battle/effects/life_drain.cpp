// Blood that streams from a card to the one that drains it.
#include <algorithm>
#include <array>
#include <utility>

#include "battle/cards/card_object.h"
#include "battle/colors.h"
#include "battle/effects/cloud_map.h"
#include "battle/effects/effect_base.h"
#include "battle/sound_manager.h"
#include "runtime/filter.h"

namespace battle {

namespace {

// A rippling pool of blood on one card, out of which streaks flash towards the other. Each streak is only
// seen for a few frames, so its life and speed are measured in frames.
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

    // Displaces the pixels of the blood by a map of clouds, so that it ripples.
    constexpr int mapSize = Game::MORV_SIZE;  // covers a cell of the board
    const auto map = std::make_shared<runtime::Picture>(mapSize, mapSize, paintCloudMap);
    waves_->map = std::make_shared<runtime::Texture>(map);
    waves_->scaleX = waves_->scaleY = 25;  // pixels move by up to half of this
    filters = {waves_};
  }

  // Called when the effect starts. The blood is invisible at first, and `Update` lets it appear.
  void Start() override {
    alpha = 0;
    isFading_ = false;
    waves_->mapOffset.x = 0;
    waveDirection_ = 1;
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
    int framesLeft;
    int distancePerFrame;
  };

  void UpdateWayToOwner() {
    wayToOwner_ = owner->position() - target->position();
    directionToOwner_ = unitVector(wayToOwner_);
  }

  // Moves the streak towards the owner. After a few frames, it starts again on the target.
  void MoveStreak(Streak& streak) {
    const Point step = directionToOwner_ * streak.distancePerFrame;
    streak.image->setPosition(streak.image->position() + step);
    --streak.framesLeft;
    if (streak.framesLeft > 0) return;
    UpdateWayToOwner();  // the cards may have moved
    Restart(streak);
  }

  // Places the streak somewhere on the target, and points it at the owner.
  void Restart(Streak& streak) {
    const int startX = game.random.wholeBetween(-90, 90);
    const int startY = game.random.wholeBetween(-90, 90);
    streak.image->setPosition({double(startX), double(startY)});
    streak.image->rotation = angleOf(wayToOwner_);
    streak.framesLeft = game.random.wholeBetween(1, 5);
    streak.distancePerFrame = game.random.wholeBetween(50, 100);
  }

  // Moves the displacement map to and fro, which makes the blood ripple.
  void RippleBlood() {
    constexpr double distancePerFrame = 2, farthest = 50;
    double& mapX = waves_->mapOffset.x;
    mapX += waveDirection_ * distancePerFrame;
    if (mapX >= farthest) waveDirection_ = -1;
    if (mapX <= 0) waveDirection_ = 1;
  }

  std::array<Streak, 50> streaks_{};
  const std::shared_ptr<runtime::Displacement> waves_ = std::make_shared<runtime::Displacement>();
  Point wayToOwner_, directionToOwner_;
  int waveDirection_ = 1;  // of the map; -1 while it moves back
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
