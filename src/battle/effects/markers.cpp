// Effects that mark a card: for weapons, ice, the titan's targets, mines, ghosts, special cards and copies.
#include <algorithm>
#include <array>
#include <utility>

#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/colors.h"
#include "battle/effects/effect_base.h"

namespace battle {

namespace {

// A harness that closes around a unit, or opens again.
class Harness : public EffectBase {
 public:
  using EffectBase::EffectBase;

  bool isReverse = false;  // never changes, since each value has its own effect pool

  // Called in each frame.
  void Update(double) override {
    const bool isOver = !clip_->playing();
    if (isOver) Recycle();  // ends the effect, and calls `callback`
  }

 protected:
  void CreatePictures() override {
    clip_ = &AddClip("frame_weapon", /*framesIfMissing=*/15);
    if (isReverse) clip_->reverseFrames();
  }

 private:
  runtime::Clip* clip_ = nullptr;
};

// Ice that covers a unit as long as it is frozen. `callback` is called when the unit is completely covered.
class IceCover : public HeldEffect {
 public:
  using HeldEffect::HeldEffect;

  CardObjectUnit* target = nullptr;

  // Called in each frame. The ice fades in, and then stays.
  void Update(double seconds) override {
    if (target->isDestroyed) return Finish();  // ends the effect, and calls `callback`

    constexpr double finalOpacity = 0.5;
    if (alpha < finalOpacity) {
      alpha += seconds;
    } else {
      alpha = finalOpacity;
      CallBackOnce();
    }
  }

 protected:
  void CreatePictures() override { AddImage("freezing_effect"); }
  // Called when the effect starts. The ice is invisible at first, and `Update` lets it appear.
  void Start() override {
    setScale(2);
    alpha = 0;
    parent()->setChildIndex(*this, 0);  // behind the unit's marker
  }
};

// Arrows that point from all sides at a face-down card of the titan's enemy.
class SelectionArrows : public EffectBase {
 public:
  using EffectBase::EffectBase;

  CardObjectUnit* owner = nullptr;

  // Whether the card can no longer be hit
  bool isOver() const {
    const bool isLeaving = !owner->parentCell || owner->isPreparedToRemove;
    return isLeaving || owner->isAttacked || owner->isDestroyed;
  }

  // Called in each frame. The arrows move to and fro.
  void Update(double seconds) override {
    if (isOver()) return Recycle();  // ends the effect

    constexpr double nearest = 50, farthest = 100;
    const double speed = movesInwards_ ? -50 : 50;  // pixels per second
    distance_ += speed * seconds;
    if (distance_ <= nearest) movesInwards_ = false;
    if (distance_ >= farthest) movesInwards_ = true;
    PlaceArrows();
  }

 protected:
  // Called before the first use. Adds an arrow for each side of the card.
  void CreatePictures() override {
    blendMode = runtime::BlendMode::add;
    for (int i = 0; i < 4; ++i) {
      runtime::Image& arrow = AddImage("conter_effect");
      arrow.rotation = i * 90 * FMath::RAD;  // the arrow at the left points right, and so on
      arrow.blendMode = runtime::BlendMode::add;
      arrow.tint = 0xFF6464;  // light red
      arrow.setScale(1.5);
      arrows_[i] = &arrow;
    }
  }
  // Called when the effect starts. The arrows move inwards first.
  void Start() override {
    distance_ = 126;  // the arrows come from farther out than they move later
    movesInwards_ = true;
    PlaceArrows();
  }

 private:
  // Places one arrow on each side of the card.
  void PlaceArrows() {
    constexpr Point sides[] = {{-1, 0}, {0, -1}, {1, 0}, {0, 1}};
    for (int i = 0; i < 4; ++i) arrows_[i]->setPosition(sides[i] * distance_);
  }

  std::array<runtime::Image*, 4> arrows_{};
  double distance_ = 0;  // distance of the arrows from the card's centre
  bool movesInwards_ = true;
};

// The sign of a mine, which stays above its card until the fire has burnt down.
class MineSign : public EffectBase {
 public:
  using EffectBase::EffectBase;

  // Called in each frame.
  void Update(double seconds) override {
    secondsUntilFading_ -= seconds;
    if (secondsUntilFading_ <= 0) FadeOut(2 * seconds);
  }

 protected:
  void CreatePictures() override { AddCardImage("card_marker_suicide"); }
  void Start() override {
    setScale(2.5);
    secondsUntilFading_ = 1.2;
  }

 private:
  double secondsUntilFading_ = 0;
};

// A ghost that hovers over a unit that stays on the board after its defeat. The unit itself pulses.
class Ghost : public EffectBase {
 public:
  using EffectBase::EffectBase;

  CardObjectUnit* owner = nullptr;

  // Called in each frame. Lets the unit pulse while the ghost hovers over it.
  void Update(double) override {
    const bool isOwnerGone = !owner->parentCell || !owner->visible;
    if (isOwnerGone) return Recycle();  // ends the effect
    owner->alpha = 0.5 * pulsingValue();
  }

 protected:
  void CreatePictures() override {
    blendMode = runtime::BlendMode::add;
    AddImage("ghost").setScale(2);
  }
  void Start() override {
    alpha = 0.25;
    owner->alpha = 0.5;
  }
};

// The pulsing curse on the target of a special card.
class SpecialFlash : public EffectBase {
 public:
  using EffectBase::EffectBase;

  // Called in each frame. The curse grows again and again, each time in another direction. Soon it fades out.
  void Update(double seconds) override {
    constexpr double fullSize = 2;
    const double size = curse_->scaleX;
    if (size < fullSize) {
      const double nextSize = std::min(fullSize, size + 30 * seconds);
      curse_->setScale(nextSize);
    } else {
      curse_->setScale(1);
      curse_->rotation = RandomRotation();
    }
    curse_->alpha = curse_->scaleX / 4;  // gets brighter while it grows

    constexpr double framesUntilFading = 10;
    if (framesShown_ < framesUntilFading) {
      framesShown_ += 60 * seconds;
    } else {
      FadeOut(3 * seconds);
    }
  }

 protected:
  void CreatePictures() override {
    curse_ = &AddImage("curse");
    curse_->blendMode = runtime::BlendMode::add;
  }
  // Called when the effect starts. The curse is invisible at first, and `Update` lets it appear.
  void Start() override {
    framesShown_ = 0;
    curse_->setScale(1);
    curse_->rotation = RandomRotation();
    curse_->alpha = 0;
  }

 private:
  runtime::Image* curse_ = nullptr;
  double framesShown_ = 0;  // in 60ths of a second
};

class Afterimages : public EffectBase {
 public:
  using EffectBase::EffectBase;

  CardObject* master = nullptr;
  runtime::Rgb color = white;

  // Called in each frame. A moving card leaves a trail of pictures behind, which fade together.
  void Update(double seconds) override {
    const bool isNextDue = progressToNext_ >= 1;
    if (!isNextDue) {
      // At 60 frames per second, this adds 0.83. Two frames are enough to reach 1, and the third one shows
      // the next picture.
      progressToNext_ += 50 * seconds;
    } else if (numShown_ < images_.size()) {
      progressToNext_ = 0;
      ShowImage(*images_[numShown_]);
      ++numShown_;
    }

    // Hidden pictures fade, too, so that each new one is as faint as the others have become.
    for (runtime::Image* image : images_) image->alpha -= 0.5 * seconds;
    if (images_[0]->alpha <= 0) Recycle();  // ends the effect
  }

 protected:
  // Called before the first use. Adds the pictures of the trail.
  void CreatePictures() override {
    for (runtime::Image*& image : images_) {
      image = &AddImage("clone_effect");
      image->setScale(4);
    }
  }
  // Called when the effect starts. All pictures are hidden until `Update` shows them one by one.
  void Start() override {
    progressToNext_ = 0;
    numShown_ = 0;
    for (runtime::Image* image : images_) {
      image->visible = false;
      image->alpha = 0.5;
      image->tint = color;
    }
  }

 private:
  void ShowImage(runtime::Image& image) {
    image.setPosition(master->position());
    image.visible = true;
  }

  std::array<runtime::Image*, 5> images_{};
  std::size_t numShown_ = 0;
  double progressToNext_ = 0;  // 1 when the next picture is due
};

}  // namespace

EffectHandle EffectWeaponEquip(Game& game, Point at, Done done) {
  return Play<Harness>(game, at, std::move(done));
}

EffectHandle EffectWeaponRemove(Game& game, Point at, Done done) {
  const auto prepare = [](Harness& harness) { harness.isReverse = true; };
  return Play<Harness>(game, at, std::move(done), prepare, /*pool=*/"reverse");
}

// Covers a frozen unit with ice.
EffectHandle EffectFrozen(CardObjectUnit& target, Done done) {
  runtime::Container* layer = target.markersContainer;
  if (!layer) layer = &target;  // the unit has been removed
  const auto prepare = [&target, layer](IceCover& ice) {
    ice.target = &target;
    ice.layer = layer;
  };
  return Play<IceCover>(target.game, /*at=*/{}, std::move(done), prepare);
}

// Shows arrows around the card that the titan targets.
EffectHandle EffectTitanSelection(CardObjectUnit& owner) {
  const auto prepare = [&owner](SelectionArrows& arrows) { arrows.owner = &owner; };
  return Play<SelectionArrows>(owner.game, owner.position(), /*done=*/{}, prepare);
}

EffectHandle EffectMine(Game& game, Point at) { return Play<MineSign>(game, at); }

// Shows or hides the arrows around the card that the titan targets.
void SetVisibility(const EffectHandle& titanSelection, bool visible) {
  // The handle was returned by EffectTitanSelection, which always creates SelectionArrows.
  auto* arrows = static_cast<SelectionArrows*>(titanSelection.get());
  if (!arrows) return;  // the effect has ended
  if (!arrows->isOver()) arrows->visible = visible;
}

EffectHandle EffectGhost(CardObjectUnit& owner) {
  const auto prepare = [&owner](Ghost& ghost) { ghost.owner = &owner; };
  return Play<Ghost>(owner.game, owner.position(), /*done=*/{}, prepare);
}

// Shows the pulsing curse on the target of a special card.
EffectHandle EffectSpecialActivated(CardObject& target, Done done) {
  const auto prepare = [](SpecialFlash& flash) {
    flash.layer = nullptr;  // in front of all layers
  };
  return Play<SpecialFlash>(target.game, target.position(), std::move(done), prepare);
}

EffectHandle EffectCloning(CardObject& master, Done done) {
  return EffectCloning(master, /*imageColor=*/white, std::move(done));
}

// Leaves a trail of faint pictures behind a card that moves.
EffectHandle EffectCloning(CardObject& master, runtime::Rgb imageColor, Done done) {
  const auto prepare = [&](Afterimages& images) {
    images.master = &master;
    images.color = imageColor;
  };
  return Play<Afterimages>(master.game, /*at=*/{}, std::move(done), prepare);
}

}  // namespace battle
