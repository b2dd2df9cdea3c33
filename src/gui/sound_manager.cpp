#include "gui/sound_manager.h"

#include <algorithm>
#include <filesystem>
#include <utility>

#include "runtime/lists.h"

namespace gui {

SoundManager::SoundManager(runtime::Application& application) : application_(application) { UnmuteAll(); }

// Returns the sound's next version, or null if there is no such sound.
runtime::SoundPtr SoundManager::FindSound(const std::string& name) {
  const auto [entry, isNew] = versions_.try_emplace(name);
  Versions& versions = entry->second;
  if (isNew) {
    // If a file is missing, an error is logged, and the list stays empty.
    application_.errors.guard([&] { LoadVersions(name, versions.sounds); });
  }
  if (versions.sounds.empty()) return nullptr;

  const std::size_t index = versions.timesPlayed % versions.sounds.size();
  ++versions.timesPlayed;
  return versions.sounds[index];
}

// Loads "gui_click.wav" and, if they exist, "gui_click.1.wav", "gui_click.2.wav" and so on.
void SoundManager::LoadVersions(const std::string& name, std::vector<runtime::SoundPtr>& sounds) const {
  const std::string path = "assets/gui/sounds/" + name;
  sounds.push_back(runtime::Sound::load(application_.files.path(path + ".wav")));
  while (true) {
    const std::string number = std::to_string(sounds.size());
    const std::filesystem::path file = application_.files.path(path + "." + number + ".wav");
    if (!exists(file)) return;
    sounds.push_back(runtime::Sound::load(file));
  }
}

SoundManager::Channel SoundManager::Play(const runtime::SoundPtr& sound, const SoundOptions& options) {
  int numPlaying = 0;
  for (const Channel& active : active_) {
    if (active->sound == sound) ++numPlaying;
  }
  if (numPlaying >= options.max_concurrent) return nullptr;
  const int repeats = options.loop ? endless : 0;
  return Start(sound, ActiveSound::effect, options, repeats);
}

SoundManager::Channel SoundManager::PlayMusic(const runtime::SoundPtr& sound, double volume, int repeatCount,
                                              std::function<void()> finishCallback) {
  const SoundOptions options{.volume = volume, .finish_callback = std::move(finishCallback)};
  return Start(sound, ActiveSound::music, options, repeatCount);
}

SoundManager::Channel SoundManager::Start(const runtime::SoundPtr& sound, ActiveSound::Kind kind,
                                          const SoundOptions& options, int repeats) {
  if (!sound) return nullptr;
  for (const Channel& active : active_) {
    // Finds callers that mix up effects and music, which have separate master volumes.
    const bool isOtherKind = active->sound == sound && active->kind != kind;
    ASSERT(!isOtherKind);
  }
  const double masterVolume = options.enforce_volume ? 1 : masterVolumes_[kind];
  const double volume = options.volume * masterVolume;
  const runtime::SoundChannelPtr channel = application_.mixer.play(sound, volume, repeats, options.delay);
  if (!channel) return nullptr;  // too many sounds are playing

  const auto active = std::make_shared<ActiveSound>(
      ActiveSound{sound, channel, kind, options.volume, options.finish_callback});
  active_.push_back(active);
  // A plain pointer, since the channel would otherwise keep the object alive that owns it.
  channel->completion = [this, ended = active.get()] { HandleEnd(*ended); };
  return active;
}

// Called when a sound has ended by itself.
void SoundManager::HandleEnd(const ActiveSound& active) {
  const auto isEnded = [&](const Channel& channel) { return channel.get() == &active; };
  const auto entry = std::ranges::find_if(active_, isEnded);
  const Channel ended = *entry;  // keeps the sound alive during its callback
  active_.erase(entry);
  if (ended->finish_callback) ended->finish_callback();
}

bool SoundManager::IsActive(const Channel& channel) const { return runtime::holds(active_, channel); }

void SoundManager::SetMasterVolume(ActiveSound::Kind kind, double volume) {
  if (masterVolumes_[kind] == volume) return;
  masterVolumes_[kind] = volume;
  for (const Channel& active : active_) {
    if (active->kind == kind) active->output->setVolume(active->volume * volume);
  }
}

void SoundManager::SetChannelVolume(const Channel& channel, double volume) {
  if (!channel) return;  // `Play` returns null if it plays nothing
  ASSERT(IsActive(channel), "the sound has ended");
  if (volume == channel->volume) return;
  channel->volume = volume;
  const double masterVolume = masterVolumes_[channel->kind];
  channel->output->setVolume(volume * masterVolume);
}

void SoundManager::SetChannelPanning(const Channel& channel, double panning) {
  if (!channel) return;  // `Play` returns null if it plays nothing
  ASSERT(IsActive(channel), "the sound has ended");
  channel->output->setPanning(panning);
}

void SoundManager::TerminateChannel(const Channel& channel) {
  ASSERT(channel != nullptr);
  if (IsActive(channel)) channel->output->stop();
  const Channel copy = channel;  // since `channel` may be an element of the list
  std::erase(active_, copy);
}

void SoundManager::CloseChannel(const Channel& channel) {
  if (!channel || !IsActive(channel)) return;
  const Channel closed = channel;  // keeps the sound alive
  TerminateChannel(closed);
  const auto finishCallback = std::exchange(closed->finish_callback, {});
  if (finishCallback) finishCallback();
}

void SoundManager::Reset(bool sound, bool music) {
  std::erase_if(active_, [&](const Channel& active) {
    const bool isMusic = active->kind == ActiveSound::music;
    const bool mustStop = isMusic ? music : sound;
    if (mustStop) active->output->stop();
    return mustStop;
  });
}

}  // namespace gui
