#include "gui/sound_manager.h"

#include <algorithm>
#include <filesystem>
#include <utility>

#include "runtime/lists.h"

namespace gui {

SoundManager::SoundManager(runtime::Application& application) : application_(application) { UnmuteAll(); }

runtime::SoundPtr SoundManager::find(const std::string& name) {
  const auto [entry, isNew] = versions_.try_emplace(name);
  Versions& versions = entry->second;
  if (isNew) {
    application_.errors.guard([&] {
      std::filesystem::path file = application_.file("assets/gui/sounds/" + name + ".wav");
      do {
        versions.sounds.push_back(runtime::Sound::load(file));
        file.replace_filename(name + "." + std::to_string(versions.sounds.size()) + ".wav");
      } while (exists(file));
    });
  }
  if (versions.sounds.empty()) return nullptr;

  const std::size_t index = versions.timesPlayed % versions.sounds.size();
  ++versions.timesPlayed;
  return versions.sounds[index];
}

SoundManager::Channel SoundManager::Play(const runtime::SoundPtr& sound, const SoundOptions& options) {
  const auto playing =
      std::ranges::count(active_, sound, [](const Channel& active) { return active->sound; });
  if (playing >= options.max_concurrent) return nullptr;
  const int repeats = options.loop ? endless : 0;
  return start(sound, ActiveSound::effect, options, repeats);
}

SoundManager::Channel SoundManager::PlayMusic(const runtime::SoundPtr& sound, double volume, int repeat_count,
                                              std::function<void()> finish_callback) {
  const SoundOptions options{.volume = volume, .finish_callback = std::move(finish_callback)};
  return start(sound, ActiveSound::music, options, repeat_count);
}

SoundManager::Channel SoundManager::start(const runtime::SoundPtr& sound, ActiveSound::Kind kind,
                                          const SoundOptions& options, int repeats) {
  if (!sound) return nullptr;
  // Finds callers that mix up effects and music, which have separate master volumes.
  ASSERT(std::ranges::none_of(
      active_, [&](const Channel& active) { return active->sound == sound && active->kind != kind; }));
  const double masterVolume = options.enforce_volume ? 1 : masterVolumes_[kind];
  const auto channel = application_.mixer.play(sound, options.volume * masterVolume, repeats, options.delay);
  if (!channel) return nullptr;

  const auto active = std::make_shared<ActiveSound>(
      ActiveSound{sound, channel, kind, options.volume, options.finish_callback});
  active_.push_back(active);
  // A plain pointer, since the channel would otherwise keep the object alive that owns it.
  channel->completion = [this, ended = active.get()] { handleEnd(*ended); };
  return active;
}

void SoundManager::handleEnd(const ActiveSound& active) {
  const auto entry = std::ranges::find(active_, &active, &Channel::get);
  const Channel ended = *entry;  // keeps the sound alive during its callback
  active_.erase(entry);
  if (ended->finish_callback) ended->finish_callback();
}

bool SoundManager::isActive(const Channel& channel) const { return runtime::holds(active_, channel); }

void SoundManager::setMasterVolume(ActiveSound::Kind kind, double volume) {
  if (masterVolumes_[kind] == volume) return;
  masterVolumes_[kind] = volume;
  for (const Channel& active : active_) {
    if (active->kind == kind) active->channel->setVolume(active->volume * volume);
  }
}

void SoundManager::SetChannelVolume(const Channel& channel, double volume) {
  if (!channel) return;
  ASSERT(isActive(channel), "the sound has ended");
  if (volume == channel->volume) return;
  channel->volume = volume;
  channel->channel->setVolume(volume * masterVolumes_[channel->kind]);
}

void SoundManager::SetChannelPanning(const Channel& channel, double panning) {
  if (!channel) return;
  ASSERT(isActive(channel), "the sound has ended");
  channel->channel->setPanning(panning);
}

void SoundManager::TerminateChannel(const Channel& channel) {
  ASSERT(channel != nullptr);
  if (isActive(channel)) channel->channel->stop();
  const Channel copy = channel;  // since `channel` may be an element of the list
  std::erase(active_, copy);
}

void SoundManager::CloseChannel(const Channel& channel) {
  if (!channel || !isActive(channel)) return;
  const Channel closed = channel;  // keeps the sound alive
  TerminateChannel(closed);
  const auto finish_callback = std::exchange(closed->finish_callback, {});
  if (finish_callback) finish_callback();
}

void SoundManager::Reset(bool sound, bool music) {
  std::erase_if(active_, [&](const Channel& active) {
    const bool stops = active->kind == ActiveSound::music ? music : sound;
    if (stops) active->channel->stop();
    return stops;
  });
}

}  // namespace gui
