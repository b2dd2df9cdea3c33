// The lobby's sounds: effects and music, each kind with a volume of its own.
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
  int max_concurrent = std::numeric_limits<int>::max();  // of the same sound
  double delay = 0;                                      // seconds of it that are left out
  bool loop = false;
  std::function<void()> finish_callback = {};
  bool enforce_volume = false;  // heard even where the player has switched effects off
};

// One playing of a sound: what SoundManager tells its channels apart by.
struct ActiveSound {
  const runtime::SoundPtr sound;
  const runtime::SoundChannelPtr channel;
  const bool isMusic;
  double volume;  // before that of its kind
  std::function<void()> finish_callback;
};

class SoundManager {
 public:
  explicit SoundManager(runtime::Application& application);
  ~SoundManager() { Reset(true, true); }

  // None without a sound, or when too many play already. A sound can't be effect and music at once.
  using Channel = std::shared_ptr<ActiveSound>;
  static constexpr int endless = std::numeric_limits<int>::max();
  Channel Play(const runtime::SoundPtr& sound, const SoundOptions& options = {});
  Channel Play(const std::string& name, const SoundOptions& options = {}) {
    return Play(find(name), options);
  }
  Channel PlayMusic(const runtime::SoundPtr& sound, double volume = 1, int repeat_count = endless,
                    std::function<void()> finish_callback = {});

  // A channel that still plays. The kind's volume comes on top.
  void SetChannelVolume(const Channel& channel, double volume);
  void SetChannelPanning(const Channel& channel, double panning);  // -1 left to 1 right
  void TerminateChannel(const Channel& channel);                   // nobody is told that it ended
  void CloseChannel(const Channel& channel);                       // its owner is told
  void Reset(bool sound, bool music);                              // terminates all of a kind

  double master_sound_volume() const { return masters_[0]; }
  double master_music_volume() const { return masters_[1]; }
  void set_master_sound_volume(double volume) { setMaster(false, volume); }
  void set_master_music_volume(double volume) { setMaster(true, volume); }

  // Everything that the program plays, the battle too
  void MuteAll() { application_.mixer.setLevel(0); }
  void UnmuteAll() { application_.mixer.setLevel(0.5); }

 private:
  // In assets/gui/sounds/. What is heard often lies there in several takes, "gui_click" and "gui_click.1",
  // which are played in turn.
  runtime::SoundPtr find(const std::string& name);
  Channel start(const runtime::SoundPtr& sound, double volume, double master, bool isMusic, int repeats,
                double delay, std::function<void()> finish_callback);
  bool isActive(const Channel& channel) const;
  void handleEnd(const ActiveSound& active);
  void setMaster(bool isMusic, double volume);

  runtime::Application& application_;
  double masters_[2] = {1, 1};  // of effects, of music
  std::vector<Channel> active_;
  struct Takes {
    std::vector<runtime::SoundPtr> sounds;
    std::size_t next = 0;
  };
  std::map<std::string, Takes> sounds_;
};

}  // namespace gui
