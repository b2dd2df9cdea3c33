// Visual effects for the skills of single cards. Most have a completion callback that the skill waits for.
#include <algorithm>
#include <array>
#include <cmath>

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

  // Called in each frame. The effect lasts for 30 frames, also while the game is slowed down.
  void Update(double) override {
    if (updatesLeft_ == 0) return Recycle();  // ends the effect, and calls `callback`
    Dim();
    --updatesLeft_;
  }

 protected:
  // Called when the effect starts. Lets the sparks fly towards the card.
  void Start() override {
    updatesLeft_ = 30;
    blendMode = runtime::BlendMode::add;
    sparks_ = EmitParticles(game, "skillSparks", *this);
    AddPart(sparks_);  // so that they end with this effect
    Dim();
    game.sounds.PlaySound("heal");
  }

 private:
  // Lets the sparks fade during the last ten frames.
  void Dim() {
    IRecycle* sparks = sparks_.get();
    if (sparks) sparks->alpha = std::min(1.0, updatesLeft_ / 10.0);
  }

  int updatesLeft_ = 0;
  EffectHandle sparks_;
};

// A sign that grows out of its card.
class GrowingSign : public EffectBase {
 public:
  using EffectBase::EffectBase;

  // Called in each frame. Lets the sign grow, and ends the effect when it has its full size.
  void Update(double seconds) override {
    constexpr double fullSize = 2.5;
    setScale(scaleX + 3 * seconds);
    if (scaleX > fullSize) Recycle();  // ends the effect, and calls `callback`
  }
};

class OgreSign : public GrowingSign {
 public:
  using GrowingSign::GrowingSign;

 protected:
  void CreatePictures() override {
    blendMode = runtime::BlendMode::add;
    AddImage("ogre_skill");
  }
};

// For a unit that ignores the spells around it.
class AntimagicSign : public GrowingSign {
 public:
  using GrowingSign::GrowingSign;

 protected:
  void CreatePictures() override {
    blendMode = runtime::BlendMode::add;
    AddCardImage("card_marker_antimagic");
  }
};

// Arrows that stream towards an attacker until the effect is ended. They don't follow the game's speed
// either.
class StreamingArrows : public EffectBase {
 public:
  using EffectBase::EffectBase;

  CardObject* target = nullptr;

  // Called in each frame. An arrow that has arrived starts again.
  void Update(double) override {
    if (target->isDestroyed) return Recycle();  // ends the effect

    constexpr double distancePerFrame = 5, farthestX = 180;
    for (std::size_t i = 0; i < arrows_.size(); ++i) {
      runtime::Image& arrow = *arrows_[i];
      arrow.x += distancePerFrame;
      const bool hasArrived = arrow.x >= farthestX;
      if (hasArrived) arrow.x = startX(i);
    }
  }

 protected:
  void CreatePictures() override {
    for (runtime::Image*& arrow : arrows_) arrow = &AddImage("conter_effect");
  }
  // Called when the effect starts. Turns the arrows towards the target, one behind another.
  void Start() override {
    setScale(2);
    const Point wayToTarget = target->position() - position();
    rotation = angleOf(wayToTarget);  // so that the arrows only have to move along the x axis
    for (std::size_t i = 0; i < arrows_.size(); ++i) {
      arrows_[i]->x = startX(i);
      arrows_[i]->alpha = i / double(arrows_.size());  // the farther behind, the fainter
    }
    arrows_.back()->alpha = 1;  // the leading arrow
  }

 private:
  // The arrows start one behind another, at distances of half an arrow.
  double startX(std::size_t index) const { return index * arrows_[index]->width() / 2; }

  std::array<runtime::Image*, 4> arrows_{};
};

// A beam between two cards, with sparks at its end
class Beam : public EffectBase {
 public:
  using EffectBase::EffectBase;

  Point end;

  // Called in each frame. The beam lasts for 60 frames, of which those that take longer than 1/30 s count as
  // several.
  void Update(double seconds) override {
    if (framesLeft_ <= 0) return Recycle();  // ends the effect, and calls `callback`
    framesLeft_ -= static_cast<int>(std::ceil(30 * seconds));
  }

 protected:
  void CreatePictures() override {
    beam_ = &AddLoopingClip("titan_beam_", /*frameRate=*/20);
    beam_->pivotX = 0;  // it begins at the effect's position
  }
  // Called when the effect starts. Stretches the beam from the one card to the other.
  void Start() override {
    framesLeft_ = 60;
    rotation = angleOf(end - position());

    // Stretches the picture so that it ends at `end`.
    const int length = FMath::Dist(x, y, end.x, end.y);
    beam_->scaleX = 1;
    const double pictureLength = beam_->width();  // 0 if the picture is missing
    if (pictureLength > 0) beam_->scaleX = length / pictureLength;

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

  // Called in each frame. The rocket rises out of view, falls on its target and explodes.
  void Update(double seconds) override {
    if (!isTargetValid()) return Recycle();                    // ends the effect, and calls `callback`
    const bool isExhaustLit = game.random.between(0, 3) >= 1;  // in two of three frames
    exhaust_->alpha = isExhaustLit ? 1 : 0;

    const double distance = 2000 * seconds;
    const bool isAboveTarget = y < target->y;
    if (!isFalling_) {
      Rise(distance);
    } else if (isAboveTarget) {
      y = std::min(y + distance, target->y);
    } else {
      ContinueExplosion(seconds);
    }
  }

 protected:
  // Called before the first use. Adds the rocket with its exhaust, and the explosion.
  void CreatePictures() override {
    rocket_ = &make<runtime::Container>();
    const runtime::Image& body = AddImage("rocket", *rocket_);
    exhaust_ = &AddImage("star_yellow", *rocket_);
    exhaust_->x = -body.width() / 2;  // at the rocket's rear end
    exhaust_->blendMode = runtime::BlendMode::add;

    explosion_ = &AddImage("fireworks_flash");
    explosion_->setScale(5);
    explosion_->blendMode = runtime::BlendMode::add;
  }
  // Called when the effect starts. The rocket flies up first.
  void Start() override {
    setScale(2);
    isFalling_ = false;
    rocket_->visible = true;
    rocket_->rotation = 270 * FMath::RAD;  // up
    explosion_->visible = false;
    explosion_->alpha = 1;
    game.sounds.PlaySound("missile");
  }

 private:
  // The rocket disappears if its target can no longer be hit.
  bool isTargetValid() const {
    const bool isBeaten = target->isAttacked || target->isDestroyed;  // `isAttacked`: is about to be defeated
    const bool isLeaving = !target->parentCell || target->isPreparedToRemove;
    if (isBeaten || isLeaving) return false;
    const bool hasChangedSides = target->team == owner->team;
    if (hasChangedSides) return false;
    // These protect the target.
    return !target->isImmune && !target->HasAction(Action::FROZEN) && !target->HasAction(Action::GHOST);
  }

  // Moves the rocket up until it is out of view. Then it appears above its target, and falls.
  void Rise(double distance) {
    // Almost a screen's height above the board's centre, which is near the middle of the screen
    const double turningY = -(game.screenHeight - 50) / game.scene.zoom;
    if (y > turningY) {
      y = std::max(y - distance, turningY);
    } else {
      isFalling_ = true;
      rocket_->rotation = 90 * FMath::RAD;  // down
      x = target->x;
    }
  }

  // Called in each frame after the rocket has landed.
  void ContinueExplosion(double seconds) {
    const bool hasJustLanded = !explosion_->visible;
    if (hasJustLanded) {
      explosion_->visible = true;
      rocket_->visible = false;
      game.sounds.PlaySound("mekka_explosion");
    }
    explosion_->alpha -= 3 * seconds;
    if (explosion_->alpha <= 0) Recycle();  // ends the effect, and calls `callback`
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

  // Called in each frame. Rotates the arrows, which fade out when the card has left its cell.
  void Update(double seconds) override {
    rotation += 10 * seconds;
    const bool hasLeftCell = !owner->parentCell;
    if (hasLeftCell) FadeOut(seconds);
  }

 protected:
  void CreatePictures() override { AddImage("card_return_arrows"); }
  void Start() override { setScale(2); }
};

// Lets the copy of a unit fade in.
class TakingShape : public EffectBase {
 public:
  using EffectBase::EffectBase;

  CardObjectUnit* copy = nullptr;

  // Called in each frame.
  void Update(double seconds) override {
    copy->alpha = std::min(1.0, copy->alpha + seconds);
    if (copy->alpha == 1) Recycle();  // ends the effect, and calls `callback`
  }

 protected:
  void Start() override {
    copy->alpha = 0;
    EffectCardDestroy(game, Element::AIR, position());  // a burst of lightning
  }
};

}  // namespace

// Shows sparks that gather on a unit whose skill is one of tier 1.
EffectHandle EffectSkillT1(CardObject& owner, Done done) {
  return Play<GatheringSparks>(owner.game, owner.position(), std::move(done));
}

EffectHandle EffectOgreRage(CardObject& owner, Done done) {
  return Play<OgreSign>(owner.game, owner.position(), std::move(done));
}

EffectHandle EffectAntimagicFlash(Game& game, Point at) { return Play<AntimagicSign>(game, at); }

EffectHandle EffectMinotaurConterstrike(CardObject& owner, CardObject& target) {
  const auto prepare = [&target](StreamingArrows& arrows) { arrows.target = &target; };
  return Play<StreamingArrows>(owner.game, owner.position(), /*done=*/{}, prepare);
}

EffectHandle EffectTitanBeam(CardObject& owner, CardObject& target, Done done) {
  const auto prepare = [&target](Beam& beam) { beam.end = target.position(); };
  return Play<Beam>(owner.game, owner.position(), std::move(done), prepare);
}

// Fires a rocket from `owner` at `target`.
EffectHandle EffectRocket(CardObject& owner, CardObjectUnit& target, Done done) {
  const auto prepare = [&](Rocket& rocket) {
    rocket.owner = &owner;
    rocket.target = &target;
  };
  return Play<Rocket>(owner.game, owner.position(), std::move(done), prepare);
}

EffectHandle EffectCardReturn(CardObject& owner, Done done) {
  const auto prepare = [&owner](ReturnArrows& arrows) { arrows.owner = &owner; };
  return Play<ReturnArrows>(owner.game, owner.position(), std::move(done), prepare);
}

EffectHandle EffectFacelessCopying(CardObjectUnit& copy, Done done) {
  const auto prepare = [&copy](TakingShape& effect) { effect.copy = &copy; };
  return Play<TakingShape>(copy.game, copy.position(), std::move(done), prepare);
}

}  // namespace battle
