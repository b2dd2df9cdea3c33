#include "gui/sound_manager.h"

#include <algorithm>
#include <filesystem>
#include <utility>

#include "runtime/lists.h"

namespace gui {

SoundManager::SoundManager(runtime::Application& application) : application_(application) { UnmuteAll(); }

runtime::SoundPtr SoundManager::find(const std::string& name) {
  const auto [known, isNew] = sounds_.try_emplace(name);
  auto& [takes, next] = known->second;
  if (isNew) {
    application_.errors.guard([&, &takes = takes] {
      std::filesystem::path file = application_.file("assets/gui/sounds/" + name + ".wav");
      do {
        takes.push_back(runtime::Sound::load(file));
        file.replace_filename(name + "." + std::to_string(takes.size()) + ".wav");
      } while (exists(file));
    });
  }
  return takes.empty() ? nullptr : takes[next++ % takes.size()];
}

SoundManager::Channel SoundManager::Play(const runtime::SoundPtr& sound, const SoundOptions& options) {
  const auto playing =
      std::ranges::count(active_, sound, [](const Channel& active) { return active->sound; });
  if (playing >= options.max_concurrent) return nullptr;
  return start(sound, options.volume, options.enforce_volume ? 1 : masters_[0], false,
               options.loop ? endless : 0, options.delay, options.finish_callback);
}

SoundManager::Channel SoundManager::PlayMusic(const runtime::SoundPtr& sound, double volume, int repeat_count,
                                              std::function<void()> finish_callback) {
  return start(sound, volume, masters_[1], true, repeat_count, 0, std::move(finish_callback));
}

SoundManager::Channel SoundManager::start(const runtime::SoundPtr& sound, double volume, double master,
                                          bool isMusic, int repeats, double delay,
                                          std::function<void()> finish_callback) {
  if (!sound) return nullptr;
  ASSERT(std::ranges::none_of(
      active_, [&](const Channel& active) { return active->sound == sound && active->isMusic != isMusic; }));
  const auto channel = application_.mixer.play(sound, volume * master, repeats, delay);
  if (!channel) return nullptr;
  active_.push_back(std::make_shared<ActiveSound>(
      ActiveSound{sound, channel, isMusic, volume, std::move(finish_callback)}));
  channel->completion = [this, active = active_.back().get()] { handleEnd(*active); };
  return active_.back();
}

void SoundManager::handleEnd(const ActiveSound& active) {
  const auto place = std::ranges::find(active_, &active, &Channel::get);
  const Channel kept = *place;
  active_.erase(place);
  if (kept->finish_callback) kept->finish_callback();
}

bool SoundManager::isActive(const Channel& channel) const { return runtime::holds(active_, channel); }

void SoundManager::setMaster(bool isMusic, double volume) {
  if (masters_[isMusic] == volume) return;
  masters_[isMusic] = volume;
  for (const Channel& active : active_) {
    if (active->isMusic == isMusic) active->channel->setVolume(active->volume * volume);
  }
}

void SoundManager::SetChannelVolume(const Channel& channel, double volume) {
  if (!channel) return;
  ASSERT(isActive(channel), "the sound has ended");
  if (volume == channel->volume) return;
  channel->volume = volume;
  channel->channel->setVolume(volume * masters_[channel->isMusic]);
}

void SoundManager::SetChannelPanning(const Channel& channel, double panning) {
  if (!channel) return;
  ASSERT(isActive(channel), "the sound has ended");
  channel->channel->setPanning(panning);
}

void SoundManager::TerminateChannel(const Channel& channel) {
  ASSERT(channel != nullptr);
  if (isActive(channel)) channel->channel->stop();
  std::erase(active_, Channel(channel));
}

void SoundManager::CloseChannel(const Channel& channel) {
  if (!channel || !isActive(channel)) return;
  const Channel kept = channel;
  TerminateChannel(kept);
  if (const auto finish = std::exchange(kept->finish_callback, {})) finish();
}

void SoundManager::Reset(bool sound, bool music) {
  std::erase_if(active_, [&](const Channel& active) {
    if (!(active->isMusic ? music : sound)) return false;
    active->channel->stop();
    return true;
  });
}

}  // namespace gui
