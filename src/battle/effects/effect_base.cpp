#include "battle/effects/effect_base.h"

#include <utility>

#include "battle/card_info.h"
#include "runtime/assets.h"

namespace battle {

// Called for each use, when the effect's fields have been set.
void EffectBase::Setup() {
  // The last use may have changed these values.
  rotation = 0;
  alpha = 1;
  setScale(1);
  color = {};
  game.scene.Add(this, layer);  // calls Added
}

void EffectBase::Added() {
  IRecycle::Added();
  setUpdatable(true);  // the scene calls Update in each frame
  if (!isBuilt_) {
    isBuilt_ = true;
    CreatePictures();
  }
  for (runtime::Clip* clip : clips_) {
    clip->setCurrentFrame(0);
    clip->play(game.application.clips);
  }
  Start();
}

void EffectBase::Recycle() {
  if (isRecycled()) return;  // the effect has ended already
  for (runtime::Clip* clip : clips_) clip->stop();
  for (EffectHandle& part : parts_) part.end();
  parts_.clear();

  IRecycle::Recycle();  // returns it to its pool
  game.scene.Remove(this);
  CallBackOnce();  // last, because the callback may already reuse this object
}

void EffectBase::CallBackOnce() {
  const Done done = std::exchange(callback, {});  // empties `callback`
  done();  // does nothing if there was no callback, or if it was already called
}

void EffectBase::FadeOut(double step) {
  if (alpha <= 0) return Recycle();  // ends the effect
  alpha -= step;
}

// Moves the parts of the effect, such as its emitters, to this place.
void EffectBase::MoveParts(Point to) {
  for (const EffectHandle& part : parts_) {
    IRecycle* effect = part.get();  // null if the part has ended
    if (effect) effect->setPosition(to);
  }
}

void HeldEffect::Recycle() {
  callback.cancel();
  EffectBase::Recycle();
}

void HeldEffect::Finish() {
  const Done done = std::exchange(callback, {});  // so that Recycle doesn't cancel it
  Recycle();
  done();
}

// Pictures

// Called whenever a picture is missing, but only writes the first line for each name.
static void logMissingPicture(const Game& game, const std::string& name) {
  game.application.log.once("missing picture " + name);
}

runtime::TexturePtr EffectBase::Picture(const std::string& name) const {
  const runtime::TexturePtr texture = game.texture(name);
  if (!texture) logMissingPicture(game, name);
  return texture;
}

std::vector<runtime::TexturePtr> EffectBase::Pictures(const std::string& prefix, int numIfMissing) const {
  std::vector<runtime::TexturePtr> pictures;
  const bool isLoaded = game.assetManager != nullptr;
  if (isLoaded) pictures = game.assetManager->textures(prefix);
  if (!pictures.empty()) return pictures;

  logMissingPicture(game, prefix);
  pictures.assign(numIfMissing, nullptr);
  return pictures;
}

runtime::Image& EffectBase::AddImage(const std::string& texture, runtime::Container& parent) {
  const runtime::TexturePtr picture = Picture(texture);
  return parent.make<runtime::Image>(picture).center();
}

runtime::Image& EffectBase::AddCardImage(const std::string& texture) {
  const runtime::TexturePtr picture = game.cardTexture(CardInfo::ID_FIGHTER, texture);
  if (!picture) logMissingPicture(game, texture);
  return make<runtime::Image>(picture).center();
}

runtime::Clip& EffectBase::AddClip(const std::string& prefix, int framesIfMissing, double frameRate) {
  const std::vector<runtime::TexturePtr> frames = Pictures(prefix, framesIfMissing);
  auto& clip = make<runtime::Clip>(frames, frameRate);
  clip.loop = false;
  clip.center();
  clips_.push_back(&clip);  // Added starts these clips
  return clip;
}

runtime::Clip& EffectBase::AddLoopingClip(const std::string& prefix, double frameRate) {
  auto& clip = AddClip(prefix, /*framesIfMissing=*/1, frameRate);  // one empty frame loops as well as many
  clip.loop = true;
  return clip;
}

}  // namespace battle
