#include "runtime/sound_device.h"

#include <SDL2/SDL.h>
#include <SDL2/SDL_mixer.h>

#include <algorithm>
#include <chrono>
#include <cstdint>

namespace runtime {

std::mutex SoundDevice::changes;

SoundDevice::SoundDevice(const Clock& clock) : clock_(clock) {
  isWorking_ = open();
  lastAttemptAt_ = clock_.milliseconds();
}

SoundDevice::~SoundDevice() {
  if (attempt_.valid()) attempt_.wait();  // its thread uses this object
  const std::scoped_lock lock(changes);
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
  wasListed_ = numListedDevices() > 0;  // `isLost` checks whether it still is
  if (!isFirstAttempt && !wasListed_) return false;

  constexpr int samplesPerBuffer = 1024;
  constexpr const char* defaultDevice = nullptr;
  const int result = Mix_OpenAudioDevice(samplesPerSecond, AUDIO_S16SYS, numSpeakers, samplesPerBuffer,
                                         defaultDevice, /*allowed_changes=*/0);
  const bool isOpen = result == 0;
  if (!isOpen) return false;
  audio_ = Audio::deviceOpen;
  Mix_AllocateChannels(numChannels);
  return true;
}

// Closes the device, if one is open, and stops SDL's audio. `changes` must be locked.
void SoundDevice::close() {
  if (audio_ == Audio::deviceOpen) Mix_CloseAudio();
  if (audio_ != Audio::off) SDL_QuitSubSystem(SDL_INIT_AUDIO);
  audio_ = Audio::off;
}

void SoundDevice::update() {
  const bool isOpening = attempt_.valid();
  if (isOpening) return finishOpening();
  if (isWorking_ && isLost()) {
    isWorking_ = false;
    for (Channel& channel : channels_) channel.isTaken = false;
  }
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
  const auto attempt = [this] {
    const bool isOpen = open();
    SDL_TLSCleanup();  // frees what SDL has stored for this thread, such as its latest error
    return isOpen;
  };
  attempt_ = std::async(std::launch::async, attempt);
}

// Reads the result of the attempt if it is over.
void SoundDevice::finishOpening() {
  const std::future_status status = attempt_.wait_for(std::chrono::seconds(0));
  const bool isOver = status == std::future_status::ready;
  if (isOver) isWorking_ = attempt_.get();
}

// Channels

std::optional<int> SoundDevice::play(Mix_Chunk& samples, int repeats, Loudness loudness) {
  const auto free = std::ranges::find(channels_, false, &Channel::isTaken);
  if (free == channels_.end()) return std::nullopt;
  const int number = static_cast<int>(free - channels_.begin());
  setLoudness(number, loudness);
  constexpr Mix_EffectDone_t onEnd = nullptr;
  Mix_RegisterEffect(number, amplify, onEnd, &*free);  // SDL_mixer removes the effect when the channel ends
  free->isTaken = Mix_PlayChannel(number, &samples, repeats) >= 0;
  if (!free->isTaken) return std::nullopt;
  return number;
}

void SoundDevice::setLoudness(int channel, Loudness loudness) {
  channels_[channel].left = loudness.left;
  channels_[channel].right = loudness.right;
}

// Called by the audio thread for each part of a sound. Applies the loudness to the samples, because SDL_mixer
// can't play sounds louder than recorded.
void SoundDevice::amplify(int, void* stream, int numBytes, void* ownChannel) {
  const Channel& channel = *static_cast<const Channel*>(ownChannel);
  const float factors[] = {channel.left, channel.right};
  auto* samples = static_cast<std::int16_t*>(stream);  // for the left and the right speaker in turn
  const int numSamples = numBytes / 2;
  for (int i = 0; i < numSamples; ++i) {
    const float amplified = static_cast<float>(samples[i]) * factors[i % 2];
    samples[i] = static_cast<std::int16_t>(std::clamp(amplified, -32768.f, 32767.f));
  }
}

bool SoundDevice::isPlaying(int channel) const { return Mix_Playing(channel); }

void SoundDevice::stop(int channel) {
  if (isPlaying(channel)) Mix_HaltChannel(channel);
  channels_[channel].isTaken = false;
}

}  // namespace runtime
