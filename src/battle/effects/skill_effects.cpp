// Visual effects for the skills of single cards. Most have a completion callback that the skill waits for.
#include <algorithm>
#include <array>

#include "battle/cards/action.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/effects/effect_base.h"
#include "battle/sound_manager.h"

namespace battle {

namespace {

// Sparks that converge on a card.
class GatheringSparks : public EffectBase {
 public:
  using EffectBase::EffectBase;

  void Update(double) override {
    if (updatesLeft_ == 0) return Recycle();
    Dim();
    --updatesLeft_;
  }

 protected:
  void Start() override {
    updatesLeft_ = 30;
    blendMode = runtime::BlendMode::add;
    sparks_ = AddPart(EmitParticles(game, "skillSparks", *this));
    Dim();
    game.sounds.PlaySound("heal");
  }

 private:
  void Dim() {
    if (IRecycle* sparks = sparks_.get()) sparks->alpha = std::min(1.0, updatesLeft_ / 10.0);
  }

  int updatesLeft_ = 0;
  EffectHandle sparks_;
};

// A sign that grows out of its card: for the ogre's rage, or for a unit that ignores the spells around it.
class GrowingFlash : public EffectBase {
 public:
  using EffectBase::EffectBase;

  bool isRage = false;  // never changes, since each value has its own effect pool

  void Update(double seconds) override {
    setScale(scaleX + 3 * seconds);
    if (scaleX > 2.5) Recycle();
  }

 protected:
  void CreatePictures() override {
    blendMode = runtime::BlendMode::add;
    if (isRage) {
      AddImage("ogre_skill");
    } else {
      AddCardImage("card_marker_antimagic");
    }
  }
};

// Arrows that stream towards an attacker until the effect is ended.
class StreamingArrows : public EffectBase {
 public:
  using EffectBase::EffectBase;

  CardObject* target = nullptr;

  void Update(double) override {
    if (target->isDestroyed) return Recycle();
    for (std::size_t i = 0; i < arrows_.size(); ++i) {
      constexpr double step = 5, farthestX = 180;
      arrows_[i]->x += step;
      if (arrows_[i]->x >= farthestX) arrows_[i]->x = startX(i);
    }
  }

 protected:
  void CreatePictures() override {
    for (runtime::Image*& arrow : arrows_) arrow = &AddImage("conter_effect");
  }
  void Start() override {
    setScale(2);
    rotation = angleOf(target->position() - position());
    for (std::size_t i = 0; i < arrows_.size(); ++i) {
      arrows_[i]->x = startX(i);
      arrows_[i]->alpha = i / double(arrows_.size());  // the farther behind, the fainter
    }
    arrows_.back()->alpha = 1;  // the leading arrow
  }

 private:
  double startX(std::size_t i) const { return i * arrows_[i]->width() / 2; }
  std::array<runtime::Image*, 4> arrows_{};
};

class Beam : public EffectBase {
 public:
  using EffectBase::EffectBase;

  Point end;

  void Update(double seconds) override {
    if (framesLeft_ <= 0) return Recycle();
    const double change = 30 * seconds;  // less than 1, except in frames of more than 1/30 s
    framesLeft_ = static_cast<int>(framesLeft_ - change);  // truncated, so each frame counts as at least 1
  }

 protected:
  void CreatePictures() override {
    beam_ = &AddLoopingClip("titan_beam_", 20);
    beam_->pivotX = 0;  // it begins at the effect's position
  }
  void Start() override {
    framesLeft_ = 60;
    rotation = angleOf(end - position());
    beam_->scaleX = 1;
    const double pictureLength = beam_->width();
    if (pictureLength > 0) beam_->scaleX = FMath::Dist(x, y, end.x, end.y) / pictureLength;
    AddPart(EmitParticles(game, "beamSparks", *layer, end));
    game.sounds.PlaySound("titan_beam");
  }

 private:
  runtime::Clip* beam_ = nullptr;
  int framesLeft_ = 0;
};

// A rocket that leaves the view at the top, then comes down on its target.
class Rocket : public EffectBase {
 public:
  using EffectBase::EffectBase;

  CardObject* owner = nullptr;
  CardObjectUnit* target = nullptr;

  void Update(double seconds) override {
    if (!isTargetValid()) return Recycle();
    const bool isExhaustLit = game.random.between(0, 3) >= 1;  // in two of three frames
    exhaust_->alpha = isExhaustLit ? 1 : 0;
    const double distance = 2000 * seconds;
    if (!isFalling_) {
      Rise(distance);
    } else if (y < target->y) {
      y = std::min(y + distance, target->y);
    } else {
      ContinueExplosion(seconds);
    }
  }

 protected:
  void CreatePictures() override {
    rocket_ = &make<runtime::Container>();
    const runtime::Image& body = AddImage("rocket", *rocket_);
    exhaust_ = &AddImage("star_yellow", *rocket_);
    exhaust_->x = -body.width() / 2;
    exhaust_->blendMode = runtime::BlendMode::add;
    explosion_ = &AddImage("fireworks_flash");
    explosion_->setScale(5);
    explosion_->blendMode = runtime::BlendMode::add;
  }
  void Start() override {
    setScale(2);
    isFalling_ = false;
    rocket_->visible = true;
    rocket_->rotation = 270 * FMath::RAD;
    explosion_->visible = false;
    explosion_->alpha = 1;
    game.sounds.PlaySound("missile");
  }

 private:
  // The rocket disappears if its target can no longer be hit.
  bool isTargetValid() const {
    const bool isBeaten = target->isAttacked || target->isDestroyed;  // `isAttacked`: waits for its defeat
    const bool isLeaving = !target->parentCell || target->isPreparedToRemove;
    if (isBeaten || isLeaving || target->team == owner->team) return false;
    return !target->isImmune && !target->HasAction(Action::FROZEN) && !target->HasAction(Action::GHOST);
  }
  void Rise(double distance) {
    // Out of view: almost a screen's height above the board's centre, which is near the middle of the screen
    const double turningY = -(game.screenHeight - 50) / game.scene.zoom;
    if (y > turningY) {
      y = std::max(y - distance, turningY);
    } else {
      isFalling_ = true;
      rocket_->rotation = 90 * FMath::RAD;  // down
      x = target->x;
    }
  }
  void ContinueExplosion(double seconds) {
    if (!explosion_->visible) {  // the rocket has just landed
      explosion_->visible = true;
      rocket_->visible = false;
      game.sounds.PlaySound("mekka_explosion");
    }
    explosion_->alpha -= 3 * seconds;
    if (explosion_->alpha <= 0) Recycle();
  }

  runtime::Container* rocket_ = nullptr;
  runtime::Image* exhaust_ = nullptr;
  runtime::Image* explosion_ = nullptr;
  bool isFalling_ = false;
};

// Arrows that rotate over a card while it returns to its hand, until a second after it has left its cell.
class ReturnArrows : public EffectBase {
 public:
  using EffectBase::EffectBase;

  CardObject* owner = nullptr;

  void Update(double seconds) override {
    rotation += 10 * seconds;
    const bool hasLeftCell = !owner->parentCell;
    if (hasLeftCell) FadeOut(seconds);
  }

 protected:
  void CreatePictures() override { AddImage("card_return_arrows"); }
  void Start() override { setScale(2); }
};

}  // namespace

EffectHandle EffectSkillT1(CardObject& owner, Done done) {
  return Play<GatheringSparks>(owner.game, "gatheringSparks", owner.position(), std::move(done));
}

EffectHandle EffectOgreRage(CardObject& owner, Done done) {
  return Play<GrowingFlash>(owner.game, "rage", owner.position(), std::move(done),
                            [](GrowingFlash& flash) { flash.isRage = true; });
}

EffectHandle EffectAntimagicFlash(Game& game, Point at) { return Play<GrowingFlash>(game, "antimagic", at); }

EffectHandle EffectMinotaurConterstrike(CardObject& owner, CardObject& target) {
  return Play<StreamingArrows>(owner.game, "streamingArrows", owner.position(), {},
                               [&](StreamingArrows& arrows) { arrows.target = &target; });
}

EffectHandle EffectTitanBeam(CardObject& owner, CardObject& target, Done done) {
  return Play<Beam>(owner.game, "beam", owner.position(), std::move(done),
                    [&](Beam& beam) { beam.end = target.position(); });
}

EffectHandle EffectRocket(CardObject& owner, CardObjectUnit& target, Done done) {
  return Play<Rocket>(owner.game, "rocket", owner.position(), std::move(done), [&](Rocket& rocket) {
    rocket.owner = &owner;
    rocket.target = &target;
  });
}

EffectHandle EffectCardReturn(CardObject& owner, Done done) {
  return Play<ReturnArrows>(owner.game, "returnArrows", owner.position(), std::move(done),
                            [&](ReturnArrows& arrows) { arrows.owner = &owner; });
}

}  // namespace battle
