// The chain between two units that assist each other, and the burst of a spell.
#include <utility>

#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/effects/effect_base.h"
#include "battle/sound_manager.h"

namespace battle {

namespace {

class AssistChain : public HeldEffect {
 public:
  using HeldEffect::HeldEffect;

  CardObjectUnit* unit = nullptr;
  CardObjectUnit* partner = nullptr;

  // Called in each frame. Closes the chain between `unit` and its neighbour `partner`, who assist each other.
  // Then the values at the unit's corners rise. The partner has a chain of its own, which does the same for
  // it.
  void Update(double seconds) override {
    if (unit->isDestroyed) return Finish();  // ends the effect, and calls `callback`
    chain_->rotation -= 5 * seconds;
    const bool isClosed = chain_->rotation <= 0;
    if (!isClosed) return;

    chain_->rotation = 0;
    setUpdatable(false);  // the closed chain stays in place until the two units are separated
    Done onRaised = std::exchange(callback, {});
    unit->links.RaiseOwnCornersByChainTo(*partner, std::move(onRaised));
  }

 protected:
  // Called before the first use. Adds the chain.
  void CreatePictures() override {
    chain_ = &AddCardImage("card_chain");
    constexpr double hingeY = 115;  // the chain rotates around this point of its picture
    chain_->pivotY = hingeY;
    const double middleY = chain_->height() / 2;
    chain_->setPosition({33, hingeY - middleY});  // the two chains of a pair lie side by side
  }

  // Places the open chain between the two cells.
  void Start() override {
    chain_->rotation = 90 * FMath::RAD;
    const CardCell* from = unit->parentCell;
    const CardCell* to = partner->parentCell;
    if (!from || !to) return;  // a unit is leaving the board

    const Point middle = (from->position() + to->position()) * 0.5;
    setPosition(middle);
    rotation = degreesTowards(*from, *to) * FMath::RAD;
  }

 private:
  // Returns by how much the picture is rotated. It is drawn for a partner below the unit.
  static double degreesTowards(const CardCell& from, const CardCell& to) {
    if (to.x < from.x) return -90;
    if (to.x > from.x) return 90;
    if (to.y < from.y) return 180;
    return 0;
  }

  runtime::Image* chain_ = nullptr;
};

// How a spell appears and disappears.
struct SpellLook {
  const char* element;
  const char* clip;
  const char* particles;
  const char* sound;
};
constexpr SpellLook spellLooks[] = {
    // element       clip           particles     sound
    {Element::FIRE, "setup_fire", "fireSetup", "card_spell_fire_fadeIn"},
    {Element::WATER, "setup_ice", "iceSetup", "card_spell_ice_fadeIn"},
    {Element::EARTH, "setup_earth", "earthSetup", "card_spell_earth_fadeIn"},
    {Element::AIR, "setup_air", nullptr, "card_spell_air_fadeIn"},
};

// A bolt that flashes at random angles.
class Thunderbolts : public EffectBase {
 public:
  using EffectBase::EffectBase;

  // Called in each frame. When the bolt has faded, it flashes again after a random pause.
  void Update(double seconds) override {
    constexpr double fastestFading = 20;  // opacity per second
    const bool isVisible = bolt_->alpha > 0;
    if (isVisible) {
      bolt_->alpha -= fadingShare_ * seconds * fastestFading;
    } else if (game.random.RandomSign() > 0) {  // in every second frame on average
      FlashAgain();
    }

    constexpr double fadingPerUpdate = 1 / 40.0;  // ends the effect after 40 updates, however long they are
    FadeOut(fadingPerUpdate);
  }

 protected:
  void CreatePictures() override {
    bolt_ = &AddImage("thunderbolt");
    bolt_->pivotX = 0;  // it begins at the effect's position
  }
  void Start() override { bolt_->alpha = 0; }

 private:
  // Shows the bolt with a new direction and size.
  void FlashAgain() {
    bolt_->alpha = 1;
    setScale(game.random.between(1, 2));
    rotation = RandomRotation();
    fadingShare_ = game.random.between(0.1, 1);
  }

  runtime::Image* bolt_ = nullptr;
  double fadingShare_ = 0;  // of the fastest fading
};

// A clip with particles in the colours of the spell's element
class SpellBurst : public EffectBase {
 public:
  using EffectBase::EffectBase;

  const SpellLook* look = nullptr;  // never changes, since each look has its own effect pool

  // Called in each frame.
  void Update(double) override {
    const bool isOver = !clip_->playing();
    if (isOver) Recycle();  // ends the effect, and calls `callback`
  }

 protected:
  void CreatePictures() override { clip_ = &AddClip(look->clip, /*framesIfMissing=*/15); }
  // Called when the effect starts. Adds the particles of the spell's element.
  void Start() override {
    setScale(2);
    if (look->particles) {
      EmitParticles(game, look->particles, *layer, position());
    } else {  // for air
      Play<Thunderbolts>(game, position());
    }
    game.sounds.PlaySound(look->sound);
  }

 private:
  runtime::Clip* clip_ = nullptr;
};

}  // namespace

// Closes a chain between two units that assist each other, and then raises the corners of `cardOwner`.
EffectHandle EffectAssistChain(CardObjectUnit& cardOwner, CardObjectUnit& cardAssissted, Done done) {
  const auto prepare = [&](AssistChain& chain) {
    chain.unit = &cardOwner;
    chain.partner = &cardAssissted;
    chain.layer = nullptr;  // in front of all layers
  };
  return Play<AssistChain>(cardOwner.game, /*at=*/{}, std::move(done), prepare);
}

// Shows a burst of the spell's element.
EffectHandle EffectSpellSetup(CardObject& card, Point at, Done done) {
  const SpellLook* look = &spellLooks[0];  // for cards without an element
  for (const SpellLook& candidate : spellLooks) {
    const bool isOfSameElement = candidate.element == card.cardInfo->element;
    if (isOfSameElement) look = &candidate;
  }
  const auto prepare = [look](SpellBurst& burst) { burst.look = look; };
  return Play<SpellBurst>(card.game, at, std::move(done), prepare, /*pool=*/look->clip);
}

}  // namespace battle
