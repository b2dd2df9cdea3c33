// Sounds. Without a sound device everything keeps its time in silence.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <vector>

#include "runtime/clock.h"
#include "runtime/log.h"

namespace runtime {

// One recorded sound.
class Sound {
 public:
  static std::shared_ptr<const Sound> load(const std::filesystem::path& wav);  // throws std::runtime_error
  double seconds() const { return seconds_; }

 private:
  friend class Mixer;
  std::vector<std::uint8_t> bytes_;  // the file as it stands, decoded by the device at the first play
  double seconds_ = 0;
  mutable std::shared_ptr<void> chunk_;
};
using SoundPtr = std::shared_ptr<const Sound>;

// One playing of a sound.
class SoundChannel {
 public:
  void setVolume(double volume);  // above 1 is louder than recorded
  double volume() const { return volume_; }
  void stop();  // no completion follows
  bool playing() const { return playing_; }

  std::function<void()> completion;

 private:
  friend class Mixer;
  class Mixer* mixer_ = nullptr;
  SoundPtr sound_;
  double volume_ = 1, endsAt_ = 0;
  int device_ = -1;
  bool playing_ = true;
};
using SoundChannelPtr = std::shared_ptr<SoundChannel>;

class Mixer {
 public:
  Mixer(const Clock& clock, Errors& errors, bool device);
  ~Mixer();
  Mixer(const Mixer&) = delete;

  bool silent() const { return !device_; }  // not asked for a device, or there is none

  SoundChannelPtr play(SoundPtr sound, double volume = 1);  // none without a sound or when no channel is free
  void completeFinished();

  static constexpr int channels = 64;

 private:
  friend class SoundChannel;
  const Clock& clock_;
  Errors& errors_;
  bool device_;
  std::vector<SoundChannelPtr> playing_;
  std::array<std::atomic<float>, channels> gains_{};  // read by the device's thread
};

}  // namespace runtime
