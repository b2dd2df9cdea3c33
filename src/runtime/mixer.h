// Plays sounds. While there is no sound device, they are silent, but still end after their usual time.
#pragma once

#include <array>
#include <atomic>
#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "runtime/clock.h"
#include "runtime/log.h"
#include "runtime/sound.h"
#include "runtime/sound_device.h"

namespace runtime {

class Mixer;

// A sound that is being played.
class SoundChannel {
 public:
  SoundChannel(Mixer& mixer, SoundPtr sound, double volume);  // for the mixer, see `Mixer::play`

  void setVolume(double volume);  // above 1 is louder than recorded
  double volume() const { return volume_; }
  void setPanning(double panning);  // from -1 (only left) to 1 (only right)
  double panning() const { return panning_; }
  const Sound& sound() const { return *sound_; }
  void stop();  // `completion` isn't called
  bool playing() const { return playing_; }

  std::function<void()> completion;

 private:
  friend class Mixer;
  void begin(double start, int repeats);
  void playOnDevice();
  void continueSilently() { deviceChannel_ = -1; }
  void continueOnNewDevice();
  bool isOnDevice() const { return deviceChannel_ >= 0; }
  bool isFinished() const;
  void applyVolume() const;

  Mixer& mixer_;
  const SoundPtr sound_;
  std::shared_ptr<Mix_Chunk> samples_;  // those that the device plays
  double volume_, panning_ = 0;
  // The position in the sound where playing begins, in seconds; then times of the clock, in milliseconds
  double start_ = 0, begunAt_ = 0, endsAt_ = 0;
  int repeats_ = 0;
  int deviceChannel_ = -1;  // number of its SDL channel; -1: without a device
  bool playing_ = true;
};
using SoundChannelPtr = std::shared_ptr<SoundChannel>;

class Mixer {
 public:
  Mixer(const Clock& clock, Errors& errors, bool wantsDevice);
  ~Mixer();
  Mixer(const Mixer&) = delete;

  bool silent() const { return !device_ || !device_->isWorking(); }  // true while there is no working device

  // Plays the sound from `start` (seconds) to its end, and then repeats that part `repeats` times. Returns
  // null if `sound` is null or no channel is free.
  SoundChannelPtr play(SoundPtr sound, double volume = 1, int repeats = 0, double start = 0);
  void completeFinished();      // called in each turn; calls `completion` of the sounds that have ended
  void setLevel(double level);  // volume of all sounds together
  double level() const { return level_; }
  const std::vector<SoundChannelPtr>& playing() const { return channels_; }

  static constexpr int maxChannels = SoundDevice::numChannels;

 private:
  friend class SoundChannel;
  static void amplify(int channel, void* stream, int bytes, void* gain);
  int freeDeviceChannel() const;
  void updateDevice();

  const Clock& clock_;
  Errors& errors_;
  double level_ = 1;
  std::vector<SoundChannelPtr> channels_;  // those that are playing
  struct Gain {
    std::atomic<float> left, right;
  };
  std::array<Gain, maxChannels> gains_{};  // by SDL channel; read by the audio thread
  // Not set if sounds should only take their time, without being heard. Closed before the others are
  // destroyed, because its thread uses them.
  std::optional<SoundDevice> device_;
};

}  // namespace runtime
