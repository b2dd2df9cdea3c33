// The system's device for sounds, such as a loudspeaker or headphones.
#pragma once

#include <future>
#include <mutex>

#include "runtime/clock.h"

namespace runtime {

// The device may be missing when the game starts, and get lost later, for example because headphones were
// unplugged. Then this looks for another one every 5 seconds. SDL_mixer plays on the device that is open.
class SoundDevice {
 public:
  explicit SoundDevice(const Clock& clock);  // opens a device if there is one
  ~SoundDevice();
  SoundDevice(const SoundDevice&) = delete;

  bool isWorking() const { return isWorking_; }
  void update();  // to be called in each turn; notices a lost device, and opens another one

  // The format of its samples, which have 16 bits
  static constexpr int samplesPerSecond = 44100, numSpeakers = 2;
  static constexpr int numChannels = 64;  // how many sounds it can play at the same time

  // SDL_mixer has one device for the whole process. This is locked while the device is opened or closed.
  static std::mutex changes;

 private:
  bool open();
  void close();
  bool isLost() const;
  void openAfterPause();
  void finishOpening();

  const Clock& clock_;
  bool isWorking_ = false;  // false for a lost device, which stays open until the next attempt to open one
  // The attempt to open a device, in a separate thread because it may take half a second. Meanwhile, only
  // this thread uses the two members below.
  std::future<bool> attempt_;
  enum class Audio { off, started, deviceOpen } audio_ = Audio::off;  // the state of SDL's audio
  bool wasListed_ = false;  // whether SDL listed the device when it was opened; some drivers never do
  double lastAttemptAt_;    // milliseconds of the clock
};

}  // namespace runtime
