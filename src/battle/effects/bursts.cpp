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

  void Update(double) override {
    if (!pieces_.running()) Recycle();
  }

 protected:
  void Start() override {
    pieces_ = EmitParticles(game, look->pieces, *layer, position());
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

  void Update(double seconds) override {
    flash_->rotation = RandomRotation();
    flash_->alpha = game.random.between(0.25, 1);
    if (flash_->scaleX > 3) flash_->setScale(flash_->scaleX - 10 * seconds);
    for (runtime::Image* bolt : bolts_) {
      if (bolt->alpha > 0) {
        bolt->alpha -= 5 * seconds;
      } else {
        Strike(*bolt);
      }
    }
    FadeOut(seconds);
  }

 protected:
  void CreatePictures() override {
    blendMode = runtime::BlendMode::add;
    flash_ = &AddImage("air_flash");
    for (const auto& picture : Pictures("light_bolts_")) {
      auto& bolt = make<runtime::Image>(picture);
      if (picture) bolt.pivotY = picture->height() / 2;  // rotates around its left end
      bolts_.push_back(&bolt);
    }
  }

  void Start() override {
    flash_->setScale(5);
    for (runtime::Image* bolt : bolts_) Strike(*bolt);
    AddPart(EmitParticles(game, "airBurstDust", *layer, position()));
    game.sounds.PlaySound("card_spell_air_fadeIn");
  }

 private:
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

EffectHandle EffectCardDestroy(Game& game, const std::string& element, Point at, Done done) {
  if (element == Element::AIR) return Play<AirBurst>(game, "airBurst", at, std::move(done));
  return Play<ParticleBurst>(game, "burst", at, std::move(done), [&](ParticleBurst& burst) {
    burst.look = element == Element::WATER ? &water : element == Element::EARTH ? &earth : &fire;
  });
}

EffectHandle EffectCompareHit(Game& game, Point at) {
  EmitParticles(game, "hitFlash", *game.scene.CONTAINER_EFFECTS, at);
  return EmitParticles(game, "hitSparks", *game.scene.CONTAINER_EFFECTS, at);
}

}  // namespace battle
