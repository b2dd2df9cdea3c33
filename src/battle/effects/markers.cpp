// Marks that stay on a unit or a chest as long as something is true, such as that the unit is frozen.
#include <algorithm>
#include <array>
#include <utility>

#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/colors.h"
#include "battle/effects/effect_base.h"

namespace battle {

namespace {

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

  // Called in each frame. The arrows move to and fro.
  void Update(double seconds) override {
    const bool isLeaving = !owner->parentCell || owner->isPreparedToRemove;
    const bool canBeHit = !isLeaving && !owner->isAttacked && !owner->isDestroyed;
    if (!canBeHit) return Recycle();  // ends the effect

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

// Shows the element of the foes that a unit's skill is waiting for.
class SoughtElement : public EffectBase {
 public:
  using EffectBase::EffectBase;

  CardObjectUnit* owner = nullptr;
  std::string element;  // never changes, since each element has its own effect pool

  // Called in each frame. Follows the unit, and ends with it.
  void Update(double) override {
    if (owner->isDestroyed) return Recycle();       // ends the effect
    setPosition(owner->position() + Point{0, 45});  // a bit below the unit's centre
    visible = owner->visible;
    alpha = pulsingValue();
  }

 protected:
  void CreatePictures() override { AddCardImage("element_" + element).setScale(2); }
  void Start() override { Update(/*seconds=*/0); }  // places the sign
};

// Two crossed rays over a treasure, which become brighter and fainter until it is opened.
class Glint : public EffectBase {
 public:
  using EffectBase::EffectBase;

  void Update(double) override { alpha = 0.2 + 0.4 * pulsingValue(); }

 protected:
  // Called before the first use. Adds the two crossed rays.
  void CreatePictures() override {
    blendMode = runtime::BlendMode::add;
    for (const double degrees : {45, 135}) {
      runtime::Image& ray = AddImage("light_flare");
      ray.setScale(10);
      ray.rotation = degrees * FMath::RAD;
      ray.tint = 0xFFE132;  // gold
    }
  }
  // Called when the effect starts. Adds the sparks over the treasure.
  void Start() override {
    const EffectHandle sparks = EmitParticles(game, "chestGlint", *layer, position());
    AddPart(sparks);  // so that they end with the glint
    if (sparks.running()) sparks.get()->color = runtime::Color(yellow);
    Update(/*seconds=*/0);  // sets the opacity
  }
};

}  // namespace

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

EffectHandle EffectGhost(CardObjectUnit& owner) {
  const auto prepare = [&owner](Ghost& ghost) { ghost.owner = &owner; };
  return Play<Ghost>(owner.game, owner.position(), /*done=*/{}, prepare);
}

// Shows an element below the unit's centre, until the unit is removed.
EffectHandle EffectSoughtElement(CardObjectUnit& owner, const std::string& element) {
  const auto prepare = [&](SoughtElement& sign) {
    sign.owner = &owner;
    sign.element = element;
  };
  return Play<SoughtElement>(owner.game, /*at=*/{}, /*done=*/{}, prepare, /*pool=*/element);
}

// Lets a chest glint.
EffectHandle EffectChestDungeon(Game& game, Point at) {
  // Units on the chest stay visible, because they are drawn in front of this layer.
  runtime::Container* layerBehindCards = game.scene.cellsContainer;
  const auto prepare = [layerBehindCards](Glint& glint) { glint.layer = layerBehindCards; };
  return Play<Glint>(game, at, /*done=*/{}, prepare);
}

}  // namespace battle
