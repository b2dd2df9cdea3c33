#include "battle/sound_manager.h"

#include <utility>

#include "battle/game.h"
#include "runtime/assets.h"

namespace battle {

// A sound isn't started again within this time after its last start (ms).
static constexpr double together = 30;

// Returns the next variant of a sound, so that frequent sounds differ: "card_fly", "card_fly.1", "card_fly.2"
// and so on, then from the beginning.
runtime::SoundPtr SoundManager::nextTake(const std::string& name, Played& played) const {
  const int take = played.take++;
  if (take > 0) {
    if (const auto sound = game_.assetManager->sound(name + "." + std::to_string(take))) return sound;
    played.take = 1;
  }
  return game_.assetManager->sound(name);
}

void SoundManager::PlaySound(const std::string& name, double volume) {
  if (!game_.assetManager || game_.isDestroyed()) return;
  Played& played = played_[name];
  const double now = game_.application.clock->milliseconds();
  if (now < played.at + together) return;
  played.at = now;
  const auto channel = game_.application.mixer.play(nextTake(name, played), game_.isSoundsOn() ? volume : 0);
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
  for (const auto& channel : std::exchange(channels_, {})) {
    channel->stop();
    channel->completion = nullptr;
  }
}

}  // namespace battle
