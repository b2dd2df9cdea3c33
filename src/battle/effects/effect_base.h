// The base of all effects. They are taken from a pool, shown in a layer of the scene, and returned after use.
#pragma once

#include <cmath>
#include <string>
#include <typeinfo>
#include <vector>

#include "battle/board/entity.h"
#include "battle/board/scene.h"
#include "battle/cards/unit_figure.h"
#include "battle/effects.h"
#include "battle/game.h"
#include "runtime/clip.h"

namespace battle {

inline double angleOf(Point way) { return std::atan2(way.y, way.x); }  // radians
// Returns a vector of the length 1 in the same direction, or {0, 0} if `way` has no direction.
inline Point unitVector(Point way) {
  const double length = way.length();
  if (length > 0) return way * (1 / length);
  return {};
}

class EffectBase : public IRecycle {
 public:
  explicit EffectBase(Game& game) : IRecycle(game) { touchable = false; }

  // Set these for each use. Setup resets rotation, scale and colours; subclasses reset the rest in Start.
  runtime::Container* layer = nullptr;  // the layer in which the effect is drawn; null for the world
  Done callback;

  void Setup() override;
  void Added() override;  // creates the pictures if this is the first use, then calls Start
  // Ends the effect and its parts, and returns it to its pool. Then calls `callback`, unless CallBackOnce has
  // already done so.
  void Recycle() override;

 protected:
  virtual void CreatePictures() {}  // called once, before the first use
  virtual void Start() {}           // called for each use; resets what the last use has changed
  void FadeOut(double step);        // reduces the opacity; ends the effect if it is already 0
  void CallBackOnce();              // calls `callback` now instead of at the effect's end
  double pulsingValue() const { return game.scene.tick; }  // rises from 0 to 1 in a second, then falls back
  double RandomRotation() { return game.random.RandomNumber(4); }  // radians

  // If a picture is missing, this is logged, and nothing is drawn in its place.
  runtime::TexturePtr Picture(const std::string& name) const;
  // Returns all pictures whose names begin with `prefix`, or `numIfMissing` null textures if there are none.
  std::vector<runtime::TexturePtr> Pictures(const std::string& prefix, int numIfMissing = 1) const;
  // Adds an image that rotates and scales around its centre.
  runtime::Image& AddImage(const std::string& texture) { return AddImage(texture, *this); }
  runtime::Image& AddImage(const std::string& texture, runtime::Container& parent);
  runtime::Image& AddCardImage(const std::string& texture);  // adds a picture from the card atlas
  // Adds a clip, which is played from its start at each use of the effect. If its pictures are missing, it
  // lasts as long as a clip of `framesIfMissing` frames.
  runtime::Clip& AddClip(const std::string& prefix, int framesIfMissing, double frameRate = 30);
  runtime::Clip& AddLoopingClip(const std::string& prefix, double frameRate = 30);

  // Registers an emitter or another effect that ends together with this one
  EffectHandle AddPart(EffectHandle part) { return parts_.emplace_back(part); }
  void MoveParts(Point to);

 private:
  std::vector<runtime::Clip*> clips_;
  std::vector<EffectHandle> parts_;
  bool isBuilt_ = false;
};

// An effect that stays until its creator ends it. The creator doesn't wait for it any more then, so Recycle
// doesn't call `callback`.
class HeldEffect : public EffectBase {
 public:
  using EffectBase::EffectBase;
  void Recycle() override;

 protected:
  void Finish();  // for an effect that ends by itself: calls `callback`
};

// Plays an effect in the effects layer, or in the layer that `prepare` chooses. `prepare` sets the fields of
// the effect before it starts. Ended effects are reused for the same class. If effects of one class need
// different pictures, `pool` tells them apart.
template <class Effect>
EffectHandle Play(Game& game, Point at, Done done = {}, const std::function<void(Effect&)>& prepare = {},
                  const std::string& pool = "") {
  const auto prepareUse = [&](Effect& effect) {
    effect.layer = game.scene.CONTAINER_EFFECTS;
    effect.setPosition(at);
    effect.callback = std::move(done);
    if (prepare) prepare(effect);
  };
  const std::string poolOfClass = typeid(Effect).name() + pool;
  Effect* effect = game.CreateObject<Effect>(poolOfClass, prepareUse);
  return EffectHandle(*effect);
}

// Plays an effect on a unit, behind the unit's other effects.
template <class Effect>
EffectHandle PlayOn(UnitFigure& owner, Done done, const std::function<void(Effect&)>& prepare = {},
                    const std::string& pool = "") {
  runtime::Container* layer = owner.effectsContainer;  // null if the unit has been removed
  const auto prepareOnUnit = [&](Effect& effect) {
    if (layer) effect.layer = layer;
    if (prepare) prepare(effect);
  };
  const EffectHandle handle = Play<Effect>(owner.game, /*at=*/{}, std::move(done), prepareOnUnit, pool);
  if (layer && handle.running()) layer->setChildIndex(*handle.get(), /*index=*/0);
  return handle;
}

}  // namespace battle
