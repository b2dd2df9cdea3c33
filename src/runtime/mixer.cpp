#include "runtime/mixer.h"

#include <SDL2/SDL_mixer.h>

#include <algorithm>
#include <cmath>
#include <utility>

namespace runtime {

SoundChannel::SoundChannel(Mixer& mixer, SoundPtr sound, double volume)
    : mixer_(mixer), sound_(std::move(sound)), volume_(volume) {}

// Plays the sound from `start` (seconds) on. Without a device it is silent, but ends after the same time.
void SoundChannel::begin(double start, int repeats) {
  start_ = start;
  repeats_ = repeats;
  const double milliseconds = std::max(0., sound_->seconds() - start) * 1000;
  const double timesPlayed = 1. + repeats;  // the first time and the repeats
  begunAt_ = mixer_.clock_.milliseconds();
  endsAt_ = begunAt_ + milliseconds * timesPlayed;
  if (!mixer_.silent()) playOnDevice();
}

// Starts the sound on a free channel of the device. If that fails, the sound stays silent.
void SoundChannel::playOnDevice() {
  samples_ = sound_->samplesFrom(start_);
  if (!samples_) return;  // they can't be decoded
  deviceChannel_ = mixer_.freeDeviceChannel();
  applyVolume();
  constexpr Mix_EffectDone_t onEnd = nullptr;
  // SDL_mixer removes the effect when the channel ends.
  Mix_RegisterEffect(deviceChannel_, Mixer::amplify, onEnd, &mixer_.gains_[deviceChannel_]);
  const bool isPlaying = Mix_PlayChannel(deviceChannel_, samples_.get(), repeats_) >= 0;
  if (!isPlaying) continueSilently();
}

// If repeats are left, the current repeat starts again from its beginning. Otherwise the sound continues
// where it would be without the interruption.
void SoundChannel::continueOnNewDevice() {
  const double now = mixer_.clock_.milliseconds();
  if (now >= endsAt_) return;
  const double length = sound_->seconds() - start_;  // of each repeat
  const double secondsPassed = (now - begunAt_) / 1000;
  const double repeatsPassed = std::floor(secondsPassed / length);
  if (repeatsPassed < repeats_) {
    const int repeatsLeft = repeats_ - static_cast<int>(repeatsPassed);
    begin(start_, repeatsLeft);
  } else {
    const double position = start_ + secondsPassed - repeatsPassed * length;
    begin(position, /*repeats=*/0);
  }
}

// Silent sounds end when their time is over.
bool SoundChannel::isFinished() const {
  if (isOnDevice()) return !Mix_Playing(deviceChannel_);
  return mixer_.clock_.milliseconds() >= endsAt_;
}

void SoundChannel::setVolume(double volume) {
  volume_ = volume;
  applyVolume();
}

void SoundChannel::setPanning(double panning) {
  panning_ = std::clamp(panning, -1., 1.);
  applyVolume();
}

// Passes the volume of both speakers on to the audio thread.
void SoundChannel::applyVolume() const {
  if (!playing_ || !isOnDevice()) return;
  const double volume = volume_ * mixer_.level_;
  // Panning to the left makes the right speaker quieter, and the other way round.
  const double leftShare = std::min(1., 1 - panning_);
  const double rightShare = std::min(1., 1 + panning_);
  Mixer::Gain& gain = mixer_.gains_[deviceChannel_];
  gain.left = static_cast<float>(volume * leftShare);
  gain.right = static_cast<float>(volume * rightShare);
}

void SoundChannel::stop() {
  if (!playing_) return;
  playing_ = false;
  if (isOnDevice()) Mix_HaltChannel(deviceChannel_);

  auto& channels = mixer_.channels_;
  const auto isThis = [this](const auto& channel) { return channel.get() == this; };
  const auto self = std::ranges::find_if(channels, isThis);
  if (self != channels.end()) channels.erase(self);  // may destroy this object
}

Mixer::Mixer(const Clock& clock, Errors& errors, bool wantsDevice) : clock_(clock), errors_(errors) {
  if (wantsDevice) device_.emplace(clock);
}

Mixer::~Mixer() {
  while (!channels_.empty()) {
    const SoundChannelPtr channel = channels_.back();  // a copy, because `stop` removes it from the list
    channel->stop();
  }
}

SoundChannelPtr Mixer::play(SoundPtr sound, double volume, int repeats, double start) {
  if (!sound || channels_.size() >= maxChannels) return nullptr;
  const auto channel = std::make_shared<SoundChannel>(*this, std::move(sound), volume);
  channel->begin(start, std::max(0, repeats));
  channels_.push_back(channel);
  return channel;
}

void Mixer::setLevel(double level) {
  level_ = level;
  for (const auto& channel : channels_) channel->applyVolume();
}

// Called by the audio thread for each part of a sound. Applies volume and panning to the samples, because
// SDL_mixer can't play sounds louder than recorded.
void Mixer::amplify(int, void* stream, int bytes, void* gain) {
  const auto& [left, right] = *static_cast<const Gain*>(gain);
  const float factors[] = {left, right};
  auto* samples = static_cast<std::int16_t*>(stream);  // for the left and the right speaker in turn
  const int numSamples = bytes / 2;
  for (int i = 0; i < numSamples; ++i) {
    const float amplified = static_cast<float>(samples[i]) * factors[i % 2];
    samples[i] = static_cast<std::int16_t>(std::clamp(amplified, -32768.f, 32767.f));
  }
}

// Returns the number of a free SDL channel. The channel of a finished sound isn't free before the sound's
// completion is called.
int Mixer::freeDeviceChannel() const {
  std::array<bool, maxChannels> isTaken{};  // by number
  for (const auto& channel : channels_) {
    if (channel->isOnDevice()) isTaken[channel->deviceChannel_] = true;
  }
  int number = 0;
  while (isTaken[number]) ++number;  // ends, because `play` limits the number of sounds
  return number;
}

// Continues the sounds silently if the device was lost, and on another one as soon as there is one.
void Mixer::updateDevice() {
  const bool wasSilent = silent();
  device_->update();
  if (silent() == wasSilent) return;
  for (const auto& channel : channels_) {
    if (silent()) {
      channel->continueSilently();
    } else {
      channel->continueOnNewDevice();
    }
  }
}

void Mixer::completeFinished() {
  if (device_) updateDevice();
  std::size_t i = 0;
  while (i < channels_.size()) {
    const SoundChannelPtr channel = channels_[i];  // a copy, because it is removed from the list below
    if (!channel->isFinished()) {
      ++i;
      continue;
    }
    channels_.erase(channels_.begin() + static_cast<std::ptrdiff_t>(i));  // the next one moves to this index
    channel->playing_ = false;
    const auto completion = channel->completion;  // a copy, because the call may replace it
    if (completion) errors_.guard(completion);
  }
}

}  // namespace runtime
