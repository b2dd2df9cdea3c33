#include "runtime/mixer.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace runtime {

SoundChannel::SoundChannel(Mixer& mixer, const Clock& clock, SoundDevice* device, SoundPtr sound,
                           double volume)
    : mixer_(mixer), clock_(clock), device_(device), sound_(std::move(sound)), volume_(volume) {}

// Plays the sound from `start` (seconds) on. Without a device it is silent, but ends after the same time.
void SoundChannel::begin(double start, int repeats) {
  start_ = start;
  repeats_ = repeats;
  const double milliseconds = std::max(0., sound_->seconds() - start) * 1000;
  const double timesPlayed = 1. + repeats;  // the first time and the repeats
  begunAt_ = clock_.milliseconds();
  endsAt_ = begunAt_ + milliseconds * timesPlayed;
  if (!mixer_.silent()) playOnDevice();
}

// If the samples can't be decoded or played, the sound stays silent.
void SoundChannel::playOnDevice() {
  samples_ = sound_->samplesFrom(start_);
  if (samples_) deviceChannel_ = device_->play(*samples_, repeats_, loudness());
}

// If repeats are left, the current repeat starts again from its beginning. Otherwise the sound continues
// where it would be without the interruption.
void SoundChannel::continueOnNewDevice() {
  const double now = clock_.milliseconds();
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
  if (deviceChannel_) return !device_->isPlaying(*deviceChannel_);
  return clock_.milliseconds() >= endsAt_;
}

void SoundChannel::end() {
  playing_ = false;
  if (deviceChannel_) device_->stop(*deviceChannel_);
  deviceChannel_.reset();
}

void SoundChannel::stop() {
  if (playing_) mixer_.stop(*this);  // an ended sound may exist longer than the mixer
}

void SoundChannel::setVolume(double volume) {
  volume_ = volume;
  applyLoudness();
}

void SoundChannel::setPanning(double panning) {
  panning_ = std::clamp(panning, -1., 1.);
  applyLoudness();
}

// Panning to the left makes the right speaker quieter, and the other way round.
Loudness SoundChannel::loudness() const {
  const double volume = volume_ * mixer_.level();
  const double leftShare = std::min(1., 1 - panning_);
  const double rightShare = std::min(1., 1 + panning_);
  return {.left = static_cast<float>(volume * leftShare), .right = static_cast<float>(volume * rightShare)};
}

void SoundChannel::applyLoudness() {
  if (deviceChannel_) device_->setLoudness(*deviceChannel_, loudness());
}

Mixer::Mixer(const Clock& clock, Errors& errors, bool wantsDevice) : clock_(clock), errors_(errors) {
  if (wantsDevice) device_.emplace(clock);
}

Mixer::~Mixer() {
  while (!channels_.empty()) stop(*channels_.back());
}

SoundChannelPtr Mixer::play(SoundPtr sound, double volume, int repeats, double start) {
  if (!sound || channels_.size() >= maxChannels) return nullptr;
  SoundDevice* const device = device_ ? &*device_ : nullptr;
  const auto channel = std::make_shared<SoundChannel>(*this, clock_, device, std::move(sound), volume);
  channel->begin(start, std::max(0, repeats));
  channels_.push_back(channel);
  return channel;
}

void Mixer::stop(SoundChannel& channel) {
  channel.end();
  const auto isStopped = [&channel](const SoundChannelPtr& other) { return other.get() == &channel; };
  std::erase_if(channels_, isStopped);
}

void Mixer::setLevel(double level) {
  level_ = level;
  for (const auto& channel : channels_) channel->applyLoudness();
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
    channel->end();
    const auto completion = channel->completion;  // a copy, because the call may replace it
    if (completion) errors_.guard(completion);
  }
}

}  // namespace runtime
