#include "runtime/sound_device.h"

#include <SDL2/SDL.h>
#include <SDL2/SDL_mixer.h>

#include <chrono>

namespace runtime {

std::mutex SoundDevice::changes;

SoundDevice::SoundDevice(const Clock& clock) : clock_(clock) {
  isWorking_ = open();
  lastAttemptAt_ = clock_.milliseconds();
}

SoundDevice::~SoundDevice() {
  if (attempt_.valid()) attempt_.wait();  // its thread uses this object
  close();
}

static int numListedDevices() { return SDL_GetNumAudioDevices(/*iscapture=*/0); }

// Closes a lost device, and opens another one. Returns false if there is none. Audio then stays started until
// the next attempt, because stopping it takes 0.1 s.
bool SoundDevice::open() {
  const std::scoped_lock lock(changes);
  const bool isFirstAttempt = audio_ == Audio::off;
  close();  // so that SDL chooses its driver again, since another one may have a device now
  const bool isStarted = SDL_InitSubSystem(SDL_INIT_AUDIO) == 0;
  if (!isStarted) return false;
  audio_ = Audio::started;

  // Some drivers never list their devices, so the first attempt ignores the list. Later ones need it, because
  // drivers log a lot when opening fails.
  if (!isFirstAttempt && numListedDevices() == 0) return false;

  constexpr int samplesPerBuffer = 1024;
  constexpr const char* defaultDevice = nullptr;
  const int result = Mix_OpenAudioDevice(samplesPerSecond, AUDIO_S16SYS, numSpeakers, samplesPerBuffer,
                                         defaultDevice, /*allowed_changes=*/0);
  const bool isOpen = result == 0;
  if (!isOpen) return false;
  audio_ = Audio::deviceOpen;
  Mix_AllocateChannels(numChannels);
  wasListed_ = numListedDevices() > 0;  // `isLost` checks whether it still is
  return true;
}

// Closes the device, if one is open, and stops SDL's audio.
void SoundDevice::close() {
  if (audio_ == Audio::deviceOpen) Mix_CloseAudio();
  if (audio_ != Audio::off) SDL_QuitSubSystem(SDL_INIT_AUDIO);
  audio_ = Audio::off;
}

void SoundDevice::update() {
  const bool isOpening = attempt_.valid();
  if (isOpening) return finishOpening();
  if (isWorking_ && isLost()) isWorking_ = false;
  if (!isWorking_) openAfterPause();
}

// SDL 2 stops a device that was lost. But newer systems run SDL 2 on top of SDL 3, which only removes it from
// the list of devices.
bool SoundDevice::isLost() const {
  constexpr SDL_AudioDeviceID firstDevice = 2;  // SDL reserves 1 for an older interface
  const bool isStopped = SDL_GetAudioDeviceStatus(firstDevice) == SDL_AUDIO_STOPPED;
  if (isStopped) return true;
  return wasListed_ && numListedDevices() == 0;
}

// Begins to open another device, unless the last attempt was a moment ago.
void SoundDevice::openAfterPause() {
  constexpr double pause = 5000;  // milliseconds between two attempts
  const double now = clock_.milliseconds();
  if (now < lastAttemptAt_ + pause) return;
  lastAttemptAt_ = now;
  attempt_ = std::async(std::launch::async, [this] { return open(); });
}

// Reads the result of the attempt if it is over.
void SoundDevice::finishOpening() {
  const std::future_status status = attempt_.wait_for(std::chrono::seconds(0));
  const bool isOver = status == std::future_status::ready;
  if (isOver) isWorking_ = attempt_.get();
}

}  // namespace runtime
