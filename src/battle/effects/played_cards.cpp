// How weapons, spells and special cards take effect, and how a weapon is taken off.
#include <algorithm>

#include "battle/cards/card_object.h"
#include "battle/effects/effect_base.h"
#include "battle/sound_manager.h"

namespace battle {

namespace {

// The harness of a weapon, which closes around a unit, or opens again.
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

// How the spells of an element appear and disappear
struct SpellLook {
  const char* element;
  const char* clip;
  const char* particles;  // null for air, which shows lightning instead
  const char* sound;
};
constexpr SpellLook spellLooks[] = {
    // element       clip           particles     sound
    {Element::FIRE, "setup_fire", "fireSetup", "card_spell_fire_fadeIn"},
    {Element::WATER, "setup_ice", "iceSetup", "card_spell_ice_fadeIn"},
    {Element::EARTH, "setup_earth", "earthSetup", "card_spell_earth_fadeIn"},
    {Element::AIR, "setup_air", nullptr, "card_spell_air_fadeIn"},
};

// Returns the look of fire for cards without an element.
const SpellLook& spellLookOf(const std::string& element) {
  const auto* look = std::ranges::find(spellLooks, element, &SpellLook::element);
  return look == std::end(spellLooks) ? spellLooks[0] : *look;
}

// The lightning of a spell of air: a bolt that flashes at random angles.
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
    } else {
      Play<Thunderbolts>(game, position());
    }
    game.sounds.PlaySound(look->sound);
  }

 private:
  runtime::Clip* clip_ = nullptr;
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

}  // namespace

EffectHandle EffectWeaponEquip(Game& game, Point at, Done done) {
  return Play<Harness>(game, at, std::move(done));
}

EffectHandle EffectWeaponRemove(Game& game, Point at, Done done) {
  const auto prepare = [](Harness& harness) { harness.isReverse = true; };
  return Play<Harness>(game, at, std::move(done), prepare, /*pool=*/"reverse");
}

// Shows a burst of the spell's element.
EffectHandle EffectSpellSetup(CardObject& card, Point at, Done done) {
  const SpellLook& look = spellLookOf(card.cardInfo->element);
  const auto prepare = [&look](SpellBurst& burst) { burst.look = &look; };
  return Play<SpellBurst>(card.game, at, std::move(done), prepare, /*pool=*/look.clip);
}

// Shows the pulsing curse on the target of a special card.
EffectHandle EffectSpecialActivated(CardObject& target, Done done) {
  const auto prepare = [](SpecialFlash& flash) {
    flash.layer = nullptr;  // in front of all layers
  };
  return Play<SpecialFlash>(target.game, target.position(), std::move(done), prepare);
}

EffectHandle EffectMine(Game& game, Point at) { return Play<MineSign>(game, at); }

}  // namespace battle
