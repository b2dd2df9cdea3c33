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

  // Closes the chain between `unit` and its neighbour `partner`, who assist each other. Then the values at
  // the unit's corners rise. The partner has a chain of its own, which does the same for it.
  void Update(double seconds) override {
    if (unit->isDestroyed) return Finish();
    chain_->rotation -= 5 * seconds;
    if (chain_->rotation > 0) return;
    chain_->rotation = 0;
    setUpdatable(false);  // the closed chain stays in place until the two units are separated
    Done onRaised = std::exchange(callback, {});
    unit->RaiseOwnCornersByChainTo(*partner, std::move(onRaised));
  }

 protected:
  void CreatePictures() override {
    chain_ = &AddCardImage("card_chain");
    constexpr double hingeY = 115;  // the chain rotates around this point of its picture
    chain_->pivotY = hingeY;
    const double height = chain_->height();
    chain_->setPosition({33, hingeY - height / 2});  // the two chains of a pair lie side by side
  }
  void Start() override {
    chain_->rotation = 90 * FMath::RAD;
    const CardCell* from = unit->parentCell;
    const CardCell* to = partner->parentCell;
    if (!from || !to) return;
    setPosition((from->position() + to->position()) * 0.5);
    const double degrees = to->x < from->x   ? -90
                           : to->x > from->x ? 90
                           : to->y < from->y ? 180
                                             : 0;  // `to` is below `from`
    rotation = degrees * FMath::RAD;
  }

 private:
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

  void Update(double seconds) override {
    constexpr double fadingPerUpdate = 1 / 40.0;  // ends the effect after 40 updates, however long they are
    constexpr double fastestFading = 20;          // opacity per second
    if (bolt_->alpha > 0) {
      bolt_->alpha -= fadingShare_ * seconds * fastestFading;
    } else if (game.random.RandomSign() > 0) {  // flashes again
      bolt_->alpha = 1;
      setScale(game.random.between(1, 2));
      rotation = RandomRotation();
      fadingShare_ = game.random.between(0.1, 1);
    }
    FadeOut(fadingPerUpdate);
  }

 protected:
  void CreatePictures() override {
    bolt_ = &AddImage("thunderbolt");
    bolt_->pivotX = 0;  // it begins at the effect's position
  }
  void Start() override { bolt_->alpha = 0; }

 private:
  runtime::Image* bolt_ = nullptr;
  double fadingShare_ = 0;  // of the fastest fading
};

class SpellBurst : public EffectBase {
 public:
  using EffectBase::EffectBase;

  const SpellLook* look = nullptr;  // never changes, since each look has its own effect pool

  void Update(double) override {
    if (!clip_->playing()) Recycle();
  }

 protected:
  void CreatePictures() override { clip_ = &AddClip(look->clip, 15); }
  void Start() override {
    setScale(2);
    if (look->particles) {
      EmitParticles(game, look->particles, *layer, position());
    } else {
      Play<Thunderbolts>(game, "thunderbolts", position());
    }
    game.sounds.PlaySound(look->sound);
  }

 private:
  runtime::Clip* clip_ = nullptr;
};

}  // namespace

EffectHandle EffectAssistChain(CardObjectUnit& cardOwner, CardObjectUnit& cardAssissted, Done done) {
  return Play<AssistChain>(cardOwner.game, "chain", {}, std::move(done), [&](AssistChain& chain) {
    chain.unit = &cardOwner;
    chain.partner = &cardAssissted;
    chain.layer = nullptr;  // in front of all layers
  });
}

EffectHandle EffectSpellSetup(CardObject& card, Point at, Done done) {
  const SpellLook* look = &spellLooks[0];  // for cards without an element
  for (const SpellLook& candidate : spellLooks) {
    if (candidate.element == card.cardInfo->element) look = &candidate;
  }
  return Play<SpellBurst>(card.game, /*pool=*/look->clip, at, std::move(done),
                          [&](SpellBurst& burst) { burst.look = look; });
}

}  // namespace battle
