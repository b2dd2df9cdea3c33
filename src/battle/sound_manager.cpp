#include "battle/sound_manager.h"

#include "battle/game.h"
#include "runtime/assets.h"

namespace battle {

// A sound isn't started again within this time after its last start (ms).
static constexpr double shortestInterval = 30;

// Returns the next variant of a sound, so that frequent sounds differ: "card_fly", "card_fly.1", "card_fly.2"
// and so on, then from the beginning.
runtime::SoundPtr SoundManager::nextVariant(const std::string& name, Played& played) const {
  const int variant = played.nextVariant++;
  if (variant > 0) {
    const auto sound = game_.assetManager->sound(name + "." + std::to_string(variant));
    if (sound) return sound;
    played.nextVariant = 1;  // the last variant was played, so this is the first one again
  }
  return game_.assetManager->sound(name);
}

void SoundManager::PlaySound(const std::string& name, double volume) {
  if (!game_.assetManager || game_.isDestroyed()) return;
  Played& played = played_[name];
  const double now = game_.application.clock->milliseconds();
  if (now < played.startTime + shortestInterval) return;
  played.startTime = now;
  const double currentVolume = game_.isSoundsOn() ? volume : 0;
  const auto channel = game_.application.mixer.play(nextVariant(name, played), currentVolume);
  if (!channel) return;
  channels_.push_back(channel);
  channel->completion = [this, ended = channel.get()] {
    std::erase_if(channels_, [ended](const auto& other) { return other.get() == ended; });
  };
}

void SoundManager::SwitchSoundVolume(bool on) {
  for (const auto& channel : channels_) channel->setVolume(on ? 1 : 0);
}

void SoundManager::Clear() {
  for (const auto& channel : channels_) channel->stop();  // doesn't call `completion`, which changes the list
  channels_.clear();
}

}  // namespace battle
