// Plays sounds. While there is no sound device, they are silent, but still end after their usual time.
#pragma once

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

// A sound that is being played. `Mixer::play` creates it.
class SoundChannel {
 public:
  // `device` is null if sounds only take their time, without being heard.
  SoundChannel(Mixer& mixer, const Clock& clock, SoundDevice* device, SoundPtr sound, double volume);

  void setVolume(double volume);  // above 1 is louder than recorded
  double volume() const { return volume_; }
  void setPanning(double panning);  // from -1 (only left) to 1 (only right)
  double panning() const { return panning_; }
  const Sound& sound() const { return *sound_; }
  void stop();  // `completion` isn't called
  bool playing() const { return playing_; }

  std::function<void()> completion;

 private:
  friend class Mixer;  // begins and ends it
  void begin(double start, int repeats);
  void end();
  void playOnDevice();
  void continueSilently() { deviceChannel_.reset(); }
  void continueOnNewDevice();
  bool isFinished() const;
  Loudness loudness() const;
  void applyLoudness();

  Mixer& mixer_;
  const Clock& clock_;
  SoundDevice* const device_;
  const SoundPtr sound_;
  std::shared_ptr<Mix_Chunk> samples_;  // those that the device plays
  double volume_, panning_ = 0;
  // The position in the sound where playing begins, in seconds; then times of the clock, in milliseconds
  double start_ = 0, begunAt_ = 0, endsAt_ = 0;
  int repeats_ = 0;
  std::optional<int> deviceChannel_;  // the device's channel that plays the sound; not set: it is silent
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
  void stop(SoundChannel& channel);  // doesn't call its `completion`; may destroy it
  void completeFinished();           // called in each turn; calls `completion` of the sounds that have ended
  void setLevel(double level);       // volume of all sounds together
  double level() const { return level_; }
  const std::vector<SoundChannelPtr>& playing() const { return channels_; }

  static constexpr int maxChannels = SoundDevice::numChannels;

 private:
  void updateDevice();

  const Clock& clock_;
  Errors& errors_;
  double level_ = 1;
  std::optional<SoundDevice> device_;      // not set if sounds should only take their time
  std::vector<SoundChannelPtr> channels_;  // those that are playing
};

}  // namespace runtime
