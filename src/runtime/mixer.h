// Plays sounds. Without a sound device they take their time silently, until a device is available.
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
  static std::shared_ptr<const Sound> decode(std::string bytes, const std::string& name);
  double seconds() const { return seconds_; }
  const std::string& name() const { return name_; }  // name of the file, if there is one

 private:
  friend class Mixer;
  std::string name_;
  mutable std::string bytes_;  // the file's content, until it is decoded for the first play on a device
  double seconds_ = 0;
  mutable std::shared_ptr<void> chunk_;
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
  void apply() const;

  SoundPtr sound_;
  std::shared_ptr<void> part_;  // the part that is played, if it doesn't start at the sound's beginning
  double volume_ = 1, panning_ = 0;
  // Where playing starts in the sound, in seconds; clock times of begin and end, in milliseconds.
  double start_ = 0, begunAt_ = 0, endsAt_ = 0;
  int repeats_ = 0;
  int device_ = -1;
  bool playing_ = true;
};
using SoundChannelPtr = std::shared_ptr<SoundChannel>;

class Mixer {
 public:
  Mixer(const Clock& clock, Errors& errors, bool device);
  ~Mixer();
  Mixer(const Mixer&) = delete;

  bool silent() const { return !isOpen_; }  // no device is open

  // Null if there is no sound or no free channel. Each repeat begins at `start`, too.
  SoundChannelPtr play(SoundPtr sound, double volume = 1, int repeats = 0, double start = 0);
  void completeFinished();
  void setLevel(double level);  // volume of all sounds together
  double level() const { return level_; }
  const std::vector<SoundChannelPtr>& playing() const { return playing_; }

  static constexpr int channels = 64;

 private:
  friend class SoundChannel;
  static void amplify(int channel, void* stream, int bytes, void* gain);
  void begin(SoundChannel& channel, double start, int repeats);
  void playOnDevice(SoundChannel& channel);
  void resume(SoundChannel& channel);  // continues on a new device
  void keepDevice();
  bool openDevice();
  bool lostDevice() const;

  const Clock& clock_;
  Errors& errors_;
  const bool wantsDevice_;
  // A lost device is held until the next attempt to open one.
  bool started_ = false, holdsDevice_ = false, isOpen_ = false;
  bool isListed_ = false;      // the open device was in SDL's list, which is always empty for some drivers
  std::future<bool> opening_;  // in a separate thread, since it may take half a second
  double triedAt_ = 0;
  double level_ = 1;
  std::vector<SoundChannelPtr> playing_;
  struct Gain {
    std::atomic<float> left, right;
  };
  std::array<Gain, channels> gains_{};  // read by the audio thread
};

}  // namespace runtime
