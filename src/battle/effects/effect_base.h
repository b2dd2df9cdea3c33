// What all effects share: their way out of the pool, through a layer of the scene and back.
#pragma once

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

class EffectBase : public IRecycle {
 public:
  explicit EffectBase(Game& game) : IRecycle(game) { touchable = false; }

  // Set at every take; whatever else a use changes starts anew
  runtime::Container* layer = nullptr;  // none: the world
  Done callback;

  void Setup() override;
  void Added() override;
  void Recycle() override;  // ends all that belongs to the effect and calls back last

 protected:
  virtual void Build() {}  // pictures, once
  virtual void Start() {}  // at every take
  void FadeOut(double step);
  void Finish();  // calls back even where Recycle doesn't

  // A missing picture is logged and draws nothing.
  runtime::TexturePtr Picture(const std::string& name) const;
  std::vector<runtime::TexturePtr> Pictures(const std::string& prefix, int standIns = 1) const;
  // These turn and scale about their middle.
  runtime::Image& AddImage(const std::string& texture) { return AddImage(texture, *this); }
  runtime::Image& AddImage(const std::string& texture, runtime::Container& parent);
  runtime::Image& AddCardImage(const std::string& texture);  // of the cards' own pictures
  // Plays from its start at every take. Without pictures it still takes the time of so many frames.
  runtime::Clip& AddClip(const std::string& prefix, int frames, double frameRate = 30, bool loop = false);

  // Emitters and other effects that end with this one
  EffectUse Own(EffectUse part) { return parts_.emplace_back(part); }
  void MoveParts(Point to);

 private:
  std::vector<runtime::Clip*> clips_;
  std::vector<EffectUse> parts_;
  bool isBuilt_ = false;
};

// Such an effect stays until its creator ends it, who then waits for nothing.
class HeldEffect : public EffectBase {
 public:
  using EffectBase::EffectBase;
  void Recycle() override {
    callback.drop();
    EffectBase::Recycle();
  }
};

// Takes an effect from the pool of its class and look and plays it in the effects layer or that which
// `set` names.
template <class Effect>
EffectUse Play(Game& game, const std::string& pool, Point at, Done done = {},
               const std::function<void(Effect&)>& set = {}) {
  return EffectUse(*game.CreateObject<Effect>(typeid(Effect).name() + pool, [&](Effect& effect) {
    effect.layer = game.scene.CONTAINER_EFFECTS;
    effect.setPosition(at);
    effect.callback = std::move(done);
    if (set) set(effect);
  }));
}

// The same on a unit, behind whatever else it wears
template <class Effect>
EffectUse PlayOn(UnitFigure& owner, const std::string& pool, Done done,
                 const std::function<void(Effect&)>& set) {
  const EffectUse use = Play<Effect>(owner.game, pool, {}, std::move(done), [&](Effect& effect) {
    if (owner.effectsContainer) effect.layer = owner.effectsContainer;
    set(effect);
  });
  if (use.running() && owner.effectsContainer) owner.effectsContainer->setChildIndex(*use.get(), 0);
  return use;
}

}  // namespace battle
