// Plays sounds. While there is no sound device, they are silent, but still end after their usual time.
#pragma once

#include <array>
#include <atomic>
#include <filesystem>
#include <functional>
#include <future>
#include <memory>
#include <string>
#include <vector>

#include "runtime/clock.h"
#include "runtime/log.h"

namespace runtime {

// A recorded sound.
class Sound {
 public:
  // WAV, MP3 and Ogg; throws std::runtime_error naming the file.
  static std::shared_ptr<const Sound> load(const std::filesystem::path& file);
  // As `load`, from the content of a file with this name.
  static std::shared_ptr<const Sound> decode(std::string bytes, const std::string& name);
  double seconds() const { return seconds_; }
  const std::string& name() const { return name_; }  // name of the file, if there is one

 private:
  friend class Mixer;
  void decodeSamples() const;  // does nothing if that has been done

  std::string name_;
  mutable std::string bytes_;  // the file's content; freed once the sound has been decoded
  double seconds_ = 0;
  mutable std::shared_ptr<void> chunk_;  // the decoded samples, a Mix_Chunk
};
using SoundPtr = std::shared_ptr<const Sound>;

// A sound that is being played.
class SoundChannel {
 public:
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
  class Mixer* mixer_ = nullptr;
  void applyVolume() const;

  SoundPtr sound_;
  // The sound's samples from `start_` on; null if it is played from its beginning.
  std::shared_ptr<void> samplesFromStart_;
  double volume_ = 1, panning_ = 0;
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

  bool silent() const { return !isDeviceWorking_; }  // true while there is no working device

  // Plays the sound from `start` (seconds) to its end, and then repeats that part `repeats` times. Returns
  // null if `sound` is null or no channel is free.
  SoundChannelPtr play(SoundPtr sound, double volume = 1, int repeats = 0, double start = 0);
  void completeFinished();      // called in each turn; calls `completion` of the sounds that have ended
  void setLevel(double level);  // volume of all sounds together
  double level() const { return level_; }
  const std::vector<SoundChannelPtr>& playing() const { return channels_; }

  static constexpr int maxChannels = 64;

 private:
  friend class SoundChannel;
  static void amplify(int channel, void* stream, int bytes, void* gain);
  void begin(SoundChannel& channel, double start, int repeats);
  void playOnDevice(SoundChannel& channel);
  int freeDeviceChannel() const;
  void resume(SoundChannel& channel);
  bool isFinished(const SoundChannel& channel) const;
  void replaceLostDevice();
  bool finishOpening();
  bool openDevice();
  void stopAudio();
  bool isDeviceLost() const;

  const Clock& clock_;
  Errors& errors_;
  const bool wantsDevice_;
  // Whether SDL's audio has started, whether a device is open, and whether that device still works. A lost
  // device stays open until the next attempt to open one begins.
  bool isAudioStarted_ = false, isDeviceOpen_ = false, isDeviceWorking_ = false;
  // Whether SDL listed the device when it was opened. With some drivers the list is always empty.
  bool wasDeviceListed_ = false;
  // The attempt to open a device, in a separate thread because it may take half a second.
  std::future<bool> openAttempt_;
  double lastAttemptAt_ = 0;  // milliseconds of the clock
  double level_ = 1;
  std::vector<SoundChannelPtr> channels_;  // those that are playing
  struct Gain {
    std::atomic<float> left, right;
  };
  std::array<Gain, maxChannels> gains_{};  // by SDL channel; read by the audio thread
};

}  // namespace runtime
