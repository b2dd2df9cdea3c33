// Effects that show how a unit's corners change.
#include <algorithm>
#include <array>
#include <utility>

#include "battle/cards/card_object_unit.h"
#include "battle/effects/effect_base.h"
#include "battle/sound_manager.h"

namespace battle {

namespace {

constexpr double vertex = Game::MORV_SIZE / 2;  // distance from a card's centre to its corners
constexpr Point directions[] = {{0, -1}, {1, 0}, {0, 1}, {-1, 0}};
constexpr double quarterTurn = 90 * FMath::RAD;

// Signs that grow at all four corners and then fade. `callback` is called a second after they have stopped
// growing.
class CornerSigns : public EffectBase {
 public:
  using EffectBase::EffectBase;

  CardObject* cardOwner = nullptr;
  bool isPositive = true;  // never changes, since each value has its own effect pool

  void Update(double seconds) override {
    if (alpha <= 0) return Recycle();
    const double size = signs_[0]->scaleX;
    if (size < 0.5) {
      for (runtime::Image* sign : signs_) sign->setScale(std::min(0.5, size + 2 * seconds));
    } else if (!isWaiting_) {
      isWaiting_ = true;
      game.after(1000, [this, use = EffectHandle(*this)] {
        if (use.running()) CallBack();
      });
    } else {
      alpha -= seconds;
    }
    if (!cardOwner->visible || cardOwner->isDestroyed) alpha = 0;
  }

 protected:
  void Build() override {
    for (int i = 0; i < 4; ++i) {
      signs_[i] = &AddCardImage(isPositive ? "card_corner_powerup" : "card_corner_powerdown");
      signs_[i]->pivotY = 84;
      signs_[i]->rotation = i * quarterTurn;
      signs_[i]->setPosition(directions[i] * vertex);
    }
  }

  void Start() override {
    blendMode = runtime::BlendMode::normal;
    isWaiting_ = false;
    for (runtime::Image* sign : signs_) sign->setScale(0);
    game.sounds.PlaySound("card_comparing_start");
  }

 private:
  void CallBack() {
    blendMode = runtime::BlendMode::add;
    std::exchange(callback, {})();
  }

  std::array<runtime::Image*, 4> signs_{};
  bool isWaiting_ = false;
};

class CornerFlash : public EffectBase {
 public:
  using EffectBase::EffectBase;

  bool isPositive = true;

  void Update(double seconds) override { FadeOut(seconds); }

 protected:
  void Build() override { image_ = &AddImage("corners_effect"); }
  void Start() override {
    setScale(2);
    image_->tint = isPositive ? 0x00FF00 : 0xFF0000;
  }

 private:
  runtime::Image* image_ = nullptr;
};

// Minus signs that drift out of the corners.
class DriftingMinuses : public EffectBase {
 public:
  using EffectBase::EffectBase;

  void Update(double seconds) override {
    velocity_ -= velocity_ * std::min(1.0, 4 * seconds);
    distance_ += velocity_ * seconds;
    Place();
    if (life_ > 0) {
      life_ -= seconds;
    } else {
      Recycle();
    }
  }

 protected:
  void Build() override {
    for (runtime::Image*& minus : minuses_) (minus = &AddImage("debuff_minus"))->setScale(2);
  }
  void Start() override {
    life_ = 1;
    distance_ = vertex - 36;
    velocity_ = 200;
    Place();
  }

 private:
  void Place() {
    for (int i = 0; i < 4; ++i) minuses_[i]->setPosition(directions[i] * distance_);
  }

  std::array<runtime::Image*, 4> minuses_{};
  double life_ = 0, distance_ = 0, velocity_ = 0;
};

class GlobalGlow : public EffectBase {
 public:
  using EffectBase::EffectBase;

  void Update(double seconds) override { FadeOut(2 * seconds); }

 protected:
  void Build() override {
    AddImage("hp_glow_dec").tint = 0xFFFF00;
    blendMode = runtime::BlendMode::add;
  }
  void Start() override { scaleX = 4; }
};

}  // namespace

EffectHandle EffectParamsChange(CardObject& cardOwner, CornerChange change, Done done) {
  const bool isPositive = change == CornerChange::rise;
  return Play<CornerSigns>(cardOwner.game, isPositive ? "cornersUp" : "cornersDown", {}, std::move(done),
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
