// Effects that show how a unit's corners change.
#include <algorithm>
#include <array>
#include <utility>

#include "battle/cards/card_object_unit.h"
#include "battle/colors.h"
#include "battle/effects/effect_base.h"
#include "battle/sound_manager.h"

namespace battle {

namespace {

constexpr double cornerDistance = Game::MORV_SIZE / 2;  // from a card's centre
// The directions of a card's corners, seen from its centre: top, right, bottom, left
constexpr Point cornerDirections[] = {{0, -1}, {1, 0}, {0, 1}, {-1, 0}};
constexpr double quarterTurn = 90 * FMath::RAD;

// Signs that grow out of a card's four corners, stay for a second while they fade, and disappear.
class CornerSigns : public EffectBase {
 public:
  using EffectBase::EffectBase;

  CardObject* cardOwner = nullptr;
  std::string picture;  // never changes, since each picture has its own effect pool

  // Called in each frame.
  void Update(double seconds) override {
    if (alpha <= 0) return Recycle();  // ends the effect

    if (isFading_) {
      alpha -= seconds;
    } else if (size_ < fullSize) {
      SetSize(std::min(fullSize, size_ + 2 * seconds));
    } else {
      StartFading();
    }

    const bool isCardGone = !cardOwner->visible || cardOwner->isDestroyed;
    if (isCardGone) alpha = 0;  // ends the effect in the next update
  }

 protected:
  // Called before the first use. Adds a sign for each corner.
  void CreatePictures() override {
    for (int corner = 0; corner < 4; ++corner) {
      runtime::Image& sign = AddCardImage(picture);
      sign.pivotY = 84;  // the point from which it grows
      sign.rotation = corner * quarterTurn;
      sign.setPosition(cornerDirections[corner] * cornerDistance);
      signs_[corner] = &sign;
    }
  }

  // Called when the effect starts. The signs have no size yet.
  void Start() override {
    blendMode = runtime::BlendMode::normal;
    isFading_ = false;
    SetSize(0);
    game.sounds.PlaySound("card_comparing_start");
  }

 private:
  static constexpr double fullSize = 0.5;

  void SetSize(double size) {
    size_ = size;
    for (runtime::Image* sign : signs_) sign->setScale(size);
  }

  // The rules wait for `callback`, so a timer calls it: unlike the fading, it doesn't depend on the frames
  // and the game's speed. If the signs have disappeared before that, the end of the effect has called it.
  void StartFading() {
    isFading_ = true;
    const EffectHandle thisUse(*this);
    const auto onSecondPassed = [this, thisUse] {
      if (!thisUse.running()) return;       // the object may already show the signs of another card
      blendMode = runtime::BlendMode::add;  // the signs glow in their last frames
      CallBackOnce();
    };
    game.after(/*milliseconds=*/1000, onSecondPassed);
  }

  std::array<runtime::Image*, 4> signs_{};
  double size_ = 0;  // of each sign
  bool isFading_ = false;
};

// A green or red flash on the corners of a unit
class CornerFlash : public EffectBase {
 public:
  using EffectBase::EffectBase;

  bool isPositive = true;

  void Update(double seconds) override { FadeOut(seconds); }

 protected:
  void CreatePictures() override { image_ = &AddImage("corners_effect"); }
  void Start() override {
    image_->tint = isPositive ? green : red;
    setScale(2);
  }

 private:
  runtime::Image* image_ = nullptr;
};

class DriftingMinuses : public EffectBase {
 public:
  using EffectBase::EffectBase;

  // Called in each frame. Minus signs drift out of a card's four corners, more and more slowly. The effect
  // ends after a second.
  void Update(double seconds) override {
    const double lostShareOfSpeed = std::min(1.0, 4 * seconds);
    speed_ -= speed_ * lostShareOfSpeed;
    distanceFromCentre_ += speed_ * seconds;
    PlaceMinusSigns();

    if (secondsLeft_ <= 0) return Recycle();  // ends the effect
    secondsLeft_ -= seconds;
  }

 protected:
  // Called before the first use. Adds a minus sign for each corner.
  void CreatePictures() override {
    for (runtime::Image*& minus : minuses_) {
      minus = &AddImage("debuff_minus");
      minus->setScale(2);
    }
  }
  // Called when the effect starts. The signs begin close to the corners.
  void Start() override {
    secondsLeft_ = 1;
    distanceFromCentre_ = cornerDistance - 36;  // inside the corners
    speed_ = 200;
    PlaceMinusSigns();
  }

 private:
  void PlaceMinusSigns() {
    for (int corner = 0; corner < 4; ++corner) {
      minuses_[corner]->setPosition(cornerDirections[corner] * distanceFromCentre_);
    }
  }

  std::array<runtime::Image*, 4> minuses_{};
  double secondsLeft_ = 0;
  double distanceFromCentre_ = 0, speed_ = 0;  // of the signs; the speed is in pixels per second
};

// A wide yellow glow
class GlobalGlow : public EffectBase {
 public:
  using EffectBase::EffectBase;

  void Update(double seconds) override { FadeOut(2 * seconds); }

 protected:
  void CreatePictures() override {
    AddImage("hp_glow_dec").tint = yellow;
    blendMode = runtime::BlendMode::add;
  }
  void Start() override { scaleX = 4; }
};

}  // namespace

// Lets signs grow at the card's corners, whose values have risen or dropped.
EffectHandle EffectParamsChange(CardObject& cardOwner, CornerChange change, Done done) {
  const std::string picture = change == CornerChange::rise ? "card_corner_powerup" : "card_corner_powerdown";
  const auto prepare = [&](CornerSigns& signs) {
    signs.cardOwner = &cardOwner;
    signs.picture = picture;
    signs.layer = &cardOwner;  // so that the signs move with the card
  };
  constexpr Point centreOfCard{};
  return Play<CornerSigns>(cardOwner.game, centreOfCard, std::move(done), prepare, /*pool=*/picture);
}

// Lets a unit's corners flash, in green if their values have risen and in red if they have dropped.
EffectHandle EffectCornerBuff(Game& game, Point at, CornerChange change) {
  const bool isPositive = change == CornerChange::rise;
  const auto prepare = [isPositive](CornerFlash& flash) { flash.isPositive = isPositive; };
  return Play<CornerFlash>(game, at, /*done=*/{}, prepare);
}

EffectHandle EffectDebuff(Game& game, Point at) { return Play<DriftingMinuses>(game, at); }

EffectHandle EffectGlobalBuffChange(Game& game, runtime::Container& layer, Point at) {
  const auto prepare = [&layer](GlobalGlow& glow) { glow.layer = &layer; };
  return Play<GlobalGlow>(game, at, /*done=*/{}, prepare);
}

}  // namespace battle
