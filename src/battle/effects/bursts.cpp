// The burst of a destroyed card, in the element that defeated it, and the spark of a hit.
#include <vector>

#include "battle/card_info.h"
#include "battle/effects/effect_base.h"
#include "battle/sound_manager.h"

namespace battle {

namespace {

struct BurstLook {
  const char* pieces;  // preset of the main particles; the burst ends when they have disappeared
  const char* dust;
  const char* sound;
};
constexpr BurstLook fire{"fireBurst", "hitSparks", "card_spell_fire_fadeIn"};
constexpr BurstLook water{"iceBurst", "iceBurstDust", "card_spell_ice_fadeIn"};
constexpr BurstLook earth{"earthBurst", "earthBurstDust", "card_spell_earth_fadeIn"};

class ParticleBurst : public EffectBase {
 public:
  using EffectBase::EffectBase;

  const BurstLook* look = nullptr;

  // Called in each frame. Ends the burst when its pieces have disappeared.
  void Update(double) override {
    if (!pieces_.running()) Recycle();
  }

 protected:
  // Called when the effect starts. Lets the pieces and the dust of the card fly.
  void Start() override {
    pieces_ = EmitParticles(game, look->pieces, *layer, position());  // Update waits for their end
    EmitParticles(game, look->dust, *layer, position());
    game.sounds.PlaySound(look->sound);
  }

 private:
  EffectHandle pieces_;
};

// Lightning at random angles around a flash.
class AirBurst : public EffectBase {
 public:
  using EffectBase::EffectBase;

  // Called in each frame. The flash flickers and shrinks, and the bolts strike again and again. The whole
  // effect fades out within a second.
  void Update(double seconds) override {
    constexpr double smallestFlash = 3;
    flash_->rotation = RandomRotation();
    flash_->alpha = game.random.between(0.25, 1);
    if (flash_->scaleX > smallestFlash) flash_->setScale(flash_->scaleX - 10 * seconds);

    for (runtime::Image* bolt : bolts_) {
      const bool isVisible = bolt->alpha > 0;
      if (isVisible) {
        bolt->alpha -= 5 * seconds;
      } else {
        Strike(*bolt);
      }
    }
    FadeOut(seconds);
  }

 protected:
  // Called before the first use. Adds the flash and the bolts.
  void CreatePictures() override {
    blendMode = runtime::BlendMode::add;
    flash_ = &AddImage("air_flash");
    for (const runtime::TexturePtr& picture : Pictures("light_bolts_")) {
      auto& bolt = make<runtime::Image>(picture);
      if (picture) bolt.pivotY = picture->height() / 2;  // rotates around its left end
      bolts_.push_back(&bolt);
    }
  }

  // Called when the effect starts. Shows the first bolts.
  void Start() override {
    flash_->setScale(5);
    flash_->rotation = 0;
    flash_->alpha = 1;
    for (runtime::Image* bolt : bolts_) Strike(*bolt);
    const EffectHandle dust = EmitParticles(game, "airBurstDust", *layer, position());
    AddPart(dust);  // so that it ends with the burst
    game.sounds.PlaySound("card_spell_air_fadeIn");
  }

 private:
  // Shows the bolt in a new direction and size. Half of the bolts are mirrored.
  void Strike(runtime::Image& bolt) {
    bolt.alpha = 1;
    bolt.rotation = RandomRotation();
    bolt.setScale(game.random.wholeBetween(1, 2));
    bolt.scaleY *= game.random.RandomSign();
  }

  runtime::Image* flash_ = nullptr;
  std::vector<runtime::Image*> bolts_;
};

}  // namespace

// Shows a burst where a card is destroyed, which looks like fire, water, earth or air.
EffectHandle EffectCardDestroy(Game& game, const std::string& element, Point at, Done done) {
  if (element == Element::AIR) return Play<AirBurst>(game, at, std::move(done));

  // The other bursts only differ in their look.
  const BurstLook* look = &fire;
  if (element == Element::WATER) look = &water;
  if (element == Element::EARTH) look = &earth;
  const auto prepare = [look](ParticleBurst& burst) { burst.look = look; };  // called before the burst starts
  return Play<ParticleBurst>(game, at, std::move(done), prepare);
}

// Shows a flash with sparks where two cards hit each other. Both end by themselves. The returned handle only
// belongs to the sparks.
EffectHandle EffectCompareHit(Game& game, Point at) {
  runtime::Container& layer = *game.scene.CONTAINER_EFFECTS;
  EmitParticles(game, "hitFlash", layer, at);
  return EmitParticles(game, "hitSparks", layer, at);
}

}  // namespace battle
