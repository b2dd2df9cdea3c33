#include "battle/sound_manager.h"

#include "battle/game.h"
#include "runtime/assets.h"

namespace battle {

// A sound isn't started again within this time after its last start (ms).
static constexpr double shortestInterval = 30;

// Returns the next variant of a sound, so that frequent sounds differ: "card_fly", "card_fly.1", "card_fly.2"
// and so on, then from the beginning.
runtime::SoundPtr SoundManager::nextVariant(const std::string& name, Played& played) const {
  const int variant = played.nextVariant;
  ++played.nextVariant;
  if (variant > 0) {
    const runtime::SoundPtr sound = game_.assetManager->sound(name + "." + std::to_string(variant));
    if (sound) return sound;
    played.nextVariant = 1;  // the last variant was played, so this is the first one again
  }
  return game_.assetManager->sound(name);
}

void SoundManager::PlaySound(const std::string& name, double volume) {
  if (!game_.assetManager || game_.isDestroyed()) return;  // the battle hasn't started yet, or has ended

  Played& played = played_[name];  // adds an entry when the name is new
  const double now = game_.application.clock->milliseconds();
  const bool hasJustStarted = now < played.startTime + shortestInterval;
  if (hasJustStarted) return;
  played.startTime = now;

  const runtime::SoundPtr sound = nextVariant(name, played);
  const double currentVolume = game_.isSoundsOn() ? volume : 0;
  const runtime::SoundChannelPtr channel = game_.application.mixer.play(sound, currentVolume);
  if (!channel) return;  // nothing is played, for example because the sound is missing
  channels_.push_back(channel);
  // Called when the sound has ended. Holds a plain pointer, because a channel mustn't own itself.
  channel->completion = [this, endedChannel = channel.get()] { Forget(endedChannel); };
}

// Called when a sound has ended.
void SoundManager::Forget(const runtime::SoundChannel* channel) {
  const auto isWanted = [channel](const runtime::SoundChannelPtr& other) { return other.get() == channel; };
  std::erase_if(channels_, isWanted);
}

void SoundManager::SwitchSoundVolume(bool on) {
  const double volume = on ? 1 : 0;
  for (const auto& channel : channels_) channel->setVolume(volume);
}

void SoundManager::Clear() {
  for (const auto& channel : channels_) channel->stop();  // doesn't call `completion`, which changes the list
  channels_.clear();
}

}  // namespace battle
