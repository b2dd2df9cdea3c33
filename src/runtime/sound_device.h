// The system's device for sounds, such as a loudspeaker or headphones.
#pragma once

#include <array>
#include <atomic>
#include <future>
#include <mutex>
#include <optional>

#include "runtime/clock.h"

struct Mix_Chunk;  // samples, in SDL_mixer

namespace runtime {

// The factors by which the samples for each speaker are multiplied. 1 is as loud as recorded.
struct Loudness {
  float left, right;
};

// The device may be missing when the game starts, and get lost later, for example because headphones were
// unplugged. Then this looks for another one every 5 seconds. SDL_mixer plays on the device that is open.
class SoundDevice {
 public:
  explicit SoundDevice(const Clock& clock);  // opens a device if there is one
  ~SoundDevice();
  SoundDevice(const SoundDevice&) = delete;

  bool isWorking() const { return isWorking_; }
  void update();  // to be called in each turn; notices a lost device, and opens another one

  // Plays the samples on a free channel, and then repeats them. Returns the channel's number, which is taken
  // until `stop` or the loss of the device. Not set if all channels are taken or the samples can't be played.
  std::optional<int> play(Mix_Chunk& samples, int repeats, Loudness loudness);
  void setLoudness(int channel, Loudness loudness);
  bool isPlaying(int channel) const;  // false once the samples have ended
  void stop(int channel);

  // The format of its samples, which have 16 bits
  static constexpr int samplesPerSecond = 44100, numSpeakers = 2;
  static constexpr int numChannels = 64;  // how many sounds it can play at the same time

  // SDL_mixer has one device for the whole process. This is locked while a device is opened or closed.
  static std::mutex changes;

 private:
  struct Channel {
    bool isTaken = false;
    std::atomic<float> left = 1, right = 1;  // its loudness, which the audio thread reads
  };
  static void amplify(int channel, void* stream, int numBytes, void* ownChannel);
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
  std::array<Channel, numChannels> channels_;  // by SDL_mixer's number
};

}  // namespace runtime
