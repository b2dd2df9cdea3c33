// The lobby's sounds: effects and music, each kind with its own volume.
#pragma once

#include <functional>
#include <limits>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "runtime/application.h"

namespace gui {

struct SoundOptions {
  double volume = 1;
  int max_concurrent = std::numeric_limits<int>::max();  // how many of this sound may play at once
  double delay = 0;                                      // seconds to skip at its start
  bool loop = false;
  std::function<void()> finish_callback = {};
  // Plays the effect even if the player has switched effects off. If a volume is changed while it plays, the
  // master volume applies to it, too.
  bool enforce_volume = false;
};

// A sound that is being played. Callers pass it to SoundManager to change or stop the sound.
struct ActiveSound {
  enum Kind { effect, music };
  const runtime::SoundPtr sound;
  const runtime::SoundChannelPtr output;
  const Kind kind;
  double volume;  // not yet multiplied by the master volume
  std::function<void()> finish_callback;
};

class SoundManager {
 public:
  explicit SoundManager(runtime::Application& application);
  ~SoundManager() { Reset(/*sound=*/true, /*music=*/true); }

  using Channel = std::shared_ptr<ActiveSound>;
  static constexpr int endless = std::numeric_limits<int>::max();
  // `Play` and `PlayMusic` return null if there is no such sound, or if too many are playing. A sound can't
  // be played as an effect and as music at the same time.
  Channel Play(const runtime::SoundPtr& sound, const SoundOptions& options = {});
  Channel Play(const std::string& name, const SoundOptions& options = {}) {
    return Play(FindSound(name), options);
  }
  Channel PlayMusic(const runtime::SoundPtr& sound, double volume = 1, int repeatCount = endless,
                    std::function<void()> finishCallback = {});

  // Mustn't be called after the sound has ended. The volume is multiplied by the master volume of effects or
  // music.
  void SetChannelVolume(const Channel& channel, double volume);
  void SetChannelPanning(const Channel& channel, double panning);  // -1 left to 1 right
  void TerminateChannel(const Channel& channel);  // stops the sound without calling finish_callback
  void CloseChannel(const Channel& channel);      // stops the sound and calls finish_callback
  void Reset(bool sound, bool music);             // stops all effects, all music, or both

  double master_sound_volume() const { return masterVolumes_[ActiveSound::effect]; }
  double master_music_volume() const { return masterVolumes_[ActiveSound::music]; }
  void SetMasterSoundVolume(double volume) { SetMasterVolume(ActiveSound::effect, volume); }
  void SetMasterMusicVolume(double volume) { SetMasterVolume(ActiveSound::music, volume); }

  // These apply to everything that the program plays, including the battle.
  void MuteAll() { application_.mixer.setLevel(0); }
  void UnmuteAll() { application_.mixer.setLevel(0.5); }

 private:
  // Sounds are in assets/gui/sounds/. Frequent ones have several versions, such as "gui_click" and
  // "gui_click.1", which are played in turn.
  runtime::SoundPtr FindSound(const std::string& name);
  void LoadVersions(const std::string& name, std::vector<runtime::SoundPtr>& sounds) const;
  Channel Start(const runtime::SoundPtr& sound, ActiveSound::Kind kind, const SoundOptions& options,
                int repeats);
  bool IsActive(const Channel& channel) const;
  void HandleEnd(const ActiveSound& active);
  void SetMasterVolume(ActiveSound::Kind kind, double volume);

  runtime::Application& application_;
  double masterVolumes_[2] = {1, 1};  // by ActiveSound::Kind
  std::vector<Channel> active_;
  struct Versions {
    std::vector<runtime::SoundPtr> sounds;
    std::size_t timesPlayed = 0;
  };
  std::map<std::string, Versions> versions_;  // by the sound's name
};

}  // namespace gui
