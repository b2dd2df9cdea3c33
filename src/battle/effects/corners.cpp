// Effects that show how a unit's corners change.
#include <algorithm>
#include <array>
#include <utility>

#include "battle/cards/card_object_unit.h"
#include "battle/effects/effect_base.h"
#include "battle/sound_manager.h"

namespace battle {

namespace {

constexpr double cornerDistance = Game::MORV_SIZE / 2;              // from a card's centre
constexpr Point directions[] = {{0, -1}, {1, 0}, {0, 1}, {-1, 0}};  // of the corners
constexpr double quarterTurn = 90 * FMath::RAD;

class CornerSigns : public EffectBase {
 public:
  using EffectBase::EffectBase;

  CardObject* cardOwner = nullptr;
  bool isPositive = true;  // never changes, since each value has its own effect pool

  // Lets the signs at the card's four corners grow, then fade. `callback` is called a second after they have
  // stopped growing.
  void Update(double seconds) override {
    if (alpha <= 0) return Recycle();  // ends the effect
    constexpr double fullSize = 0.5;
    const double size = signs_[0]->scaleX;
    if (size < fullSize) {
      for (runtime::Image* sign : signs_) sign->setScale(std::min(fullSize, size + 2 * seconds));
    } else if (!hasGrown_) {
      hasGrown_ = true;
      InvokeCallbackInASecond();
    } else {
      alpha -= seconds;
    }
    const bool isCardGone = !cardOwner->visible || cardOwner->isDestroyed;
    if (isCardGone) alpha = 0;  // ends the effect in the next update
  }

 protected:
  void CreatePictures() override {
    for (int i = 0; i < 4; ++i) {
      signs_[i] = &AddCardImage(isPositive ? "card_corner_powerup" : "card_corner_powerdown");
      signs_[i]->pivotY = 84;  // the point from which it grows
      signs_[i]->rotation = i * quarterTurn;
      signs_[i]->setPosition(directions[i] * cornerDistance);
    }
  }

  void Start() override {
    blendMode = runtime::BlendMode::normal;
    hasGrown_ = false;
    for (runtime::Image* sign : signs_) sign->setScale(0);
    game.sounds.PlaySound("card_comparing_start");
  }

 private:
  void InvokeCallbackInASecond() {
    game.after(1000, [this, thisUse = EffectHandle(*this)] {
      if (!thisUse.running()) return;  // the effect has ended, and may already be in use for another card
      blendMode = runtime::BlendMode::add;  // the signs glow in their last frames
      const Done done = std::exchange(callback, {});
      done();
    });
  }

  std::array<runtime::Image*, 4> signs_{};
  bool hasGrown_ = false;
};

class CornerFlash : public EffectBase {
 public:
  using EffectBase::EffectBase;

  bool isPositive = true;

  void Update(double seconds) override { FadeOut(seconds); }

 protected:
  void CreatePictures() override { image_ = &AddImage("corners_effect"); }
  void Start() override {
    setScale(2);
    image_->tint = isPositive ? 0x00FF00 : 0xFF0000;
  }

 private:
  runtime::Image* image_ = nullptr;
};

class DriftingMinuses : public EffectBase {
 public:
  using EffectBase::EffectBase;

  // Minus signs drift out of a card's four corners, more and more slowly. The effect ends after a second.
  void Update(double seconds) override {
    speed_ -= speed_ * std::min(1.0, 4 * seconds);
    distanceFromCentre_ += speed_ * seconds;
    PlaceMinusSigns();
    if (secondsLeft_ <= 0) return Recycle();  // ends the effect
    secondsLeft_ -= seconds;
  }

 protected:
  void CreatePictures() override {
    for (runtime::Image*& minus : minuses_) {
      minus = &AddImage("debuff_minus");
      minus->setScale(2);
    }
  }
  void Start() override {
    secondsLeft_ = 1;
    distanceFromCentre_ = cornerDistance - 36;  // inside the corners
    speed_ = 200;
    PlaceMinusSigns();
  }

 private:
  void PlaceMinusSigns() {
    for (int i = 0; i < 4; ++i) minuses_[i]->setPosition(directions[i] * distanceFromCentre_);
  }

  std::array<runtime::Image*, 4> minuses_{};
  double secondsLeft_ = 0;
  double distanceFromCentre_ = 0, speed_ = 0;  // of the signs; the speed is in pixels per second
};

class GlobalGlow : public EffectBase {
 public:
  using EffectBase::EffectBase;

  void Update(double seconds) override { FadeOut(2 * seconds); }

 protected:
  void CreatePictures() override {
    AddImage("hp_glow_dec").tint = 0xFFFF00;
    blendMode = runtime::BlendMode::add;
  }
  void Start() override { scaleX = 4; }
};

}  // namespace

EffectHandle EffectParamsChange(CardObject& cardOwner, CornerChange change, Done done) {
  const bool isPositive = change == CornerChange::rise;
  constexpr Point centre{};  // in the coordinates of the card, which is the effect's layer
  return Play<CornerSigns>(cardOwner.game, isPositive ? "cornersUp" : "cornersDown", centre, std::move(done),
                           [&](CornerSigns& signs) {
                             signs.cardOwner = &cardOwner;
                             signs.isPositive = isPositive;
                             signs.layer = &cardOwner;
                           });
}

EffectHandle EffectCornerBuff(Game& game, Point at, CornerChange change) {
  return Play<CornerFlash>(game, "cornerFlash", at, {},
                           [&](CornerFlash& flash) { flash.isPositive = change == CornerChange::rise; });
}

EffectHandle EffectDebuff(Game& game, Point at) { return Play<DriftingMinuses>(game, "minuses", at); }

EffectHandle EffectGlobalBuffChange(Game& game, runtime::Container& layer, Point at) {
  return Play<GlobalGlow>(game, "globalGlow", at, {}, [&](GlobalGlow& glow) { glow.layer = &layer; });
}

}  // namespace battle
