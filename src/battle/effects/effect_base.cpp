#include "battle/effects/effect_base.h"

#include <utility>

#include "battle/card_info.h"
#include "runtime/assets.h"

namespace battle {

EffectHandle::EffectHandle(IRecycle& effect) : effect_(&effect), use_(effect.uses) {}
void EffectHandle::end() {
  if (running()) effect_->Recycle();
}
bool EffectHandle::running() const { return effect_ && effect_->uses == use_ && !effect_->isRecycled(); }

void EffectBase::Setup() {
  rotation = 0;
  alpha = 1;
  setScale(1);
  color = {};
  game.scene.Add(this, layer);
}

void EffectBase::Added() {
  IRecycle::Added();
  setUpdatable(true);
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
  if (isRecycled()) return;
  for (runtime::Clip* clip : clips_) clip->stop();
  for (EffectHandle& part : parts_) part.end();
  parts_.clear();
  IRecycle::Recycle();
  game.scene.Remove(this);
  CallBackOnce();
}

void EffectBase::Finish() {
  const Done done = std::exchange(callback, {});  // taken first, because a HeldEffect's Recycle cancels it
  Recycle();
  done();  // does nothing if there was no callback
}

void EffectBase::CallBackOnce() {
  const Done done = std::exchange(callback, {});
  done();  // does nothing if there was no callback, or if it was already called
}

void EffectBase::FadeOut(double step) {
  if (alpha <= 0) return Recycle();
  alpha -= step;
}

void EffectBase::MoveParts(Point to) {
  for (const EffectHandle& part : parts_) {
    if (IRecycle* effect = part.get()) effect->setPosition(to);
  }
}

// Pictures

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
  if (game.assetManager) pictures = game.assetManager->textures(prefix);
  if (pictures.empty()) {
    logMissingPicture(game, prefix);
    pictures.assign(numIfMissing, nullptr);
  }
  return pictures;
}

runtime::Image& EffectBase::AddImage(const std::string& texture, runtime::Container& parent) {
  return parent.make<runtime::Image>(Picture(texture)).center();
}

runtime::Image& EffectBase::AddCardImage(const std::string& texture) {
  const auto picture = game.cardTexture(CardInfo::ID_FIGHTER, texture);
  if (!picture) logMissingPicture(game, texture);
  return make<runtime::Image>(picture).center();
}

runtime::Clip& EffectBase::AddClip(const std::string& prefix, int framesIfMissing, double frameRate) {
  auto& clip = make<runtime::Clip>(Pictures(prefix, framesIfMissing), frameRate);
  clip.loop = false;
  clip.center();
  clips_.push_back(&clip);
  return clip;
}

runtime::Clip& EffectBase::AddLoopingClip(const std::string& prefix, double frameRate) {
  auto& clip = AddClip(prefix, /*framesIfMissing=*/1, frameRate);  // one empty frame loops as well as many
  clip.loop = true;
  return clip;
}

}  // namespace battle
