#include "battle/sound_manager.h"

#include <utility>

#include "battle/game.h"
#include "runtime/assets.h"

namespace battle {

void SoundManager::PlaySound(const std::string& name, double volume) {
  if (!game_.assetManager || game_.isDestroyed()) return;
  const auto channel =
      game_.application.mixer.play(game_.assetManager->sound(name), game_.isSoundsOn() ? volume : 0);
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
