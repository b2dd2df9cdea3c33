#include "core/playback.h"

#include <algorithm>
#include <cmath>

#include "runtime/log.h"

namespace core {

void EndlessPlaybackState::start(double starttime, unsigned playtype, double playspeed) {
  start_time_ = starttime;
  play_type_ = playtype;
  play_speed_ = playspeed;
  pause_time_ = 0;
  status_ = PlaybackStatus::PLAYING;
}

void EndlessPlaybackState::stop() {
  pause_time_ = 0;
  status_ = PlaybackStatus::STOPPED;
}

void EndlessPlaybackState::pause(bool paused) {
  if (paused != (status_ == PlaybackStatus::PAUSED)) pause_time_ = clock_->now() - pause_time_;
  status_ = paused ? PlaybackStatus::PAUSED : PlaybackStatus::PLAYING;
}

void EndlessPlaybackState::adjustSpeed(double speed, std::optional<double> now) {
  ASSERT(speed > 0 && status_ == PlaybackStatus::PLAYING);
  const double passed = now.value_or(clock_->now()) - start_time_ - pause_time_;
  pause_time_ += passed - passed * play_speed_ / speed;
  play_speed_ = speed;
}

void EndlessPlaybackState::reset() {
  status_ = PlaybackStatus::STOPPED;
  play_speed_ = 1;
}

double EndlessPlaybackState::timeBeingPlayed(double now) const {
  switch (status_) {
    case PlaybackStatus::STOPPED:
      return 0;
    case PlaybackStatus::PAUSED:
      return std::max(0.0, pause_time_ - start_time_);
    case PlaybackStatus::PLAYING:
      break;
  }
  return std::max(0.0, (now - start_time_ - pause_time_) * play_speed_);
}

FrameBasedPlayback::FrameBasedPlayback(const GameClock& clock, int num_frames, double duration)
    : EndlessPlaybackState(clock), num_frames_(num_frames), duration_(duration) {
  ASSERT(num_frames > 0 && (duration > 0 || (num_frames == 1 && duration == 0)));
}

void FrameBasedPlayback::start(double starttime, unsigned playtype, double playspeed) {
  EndlessPlaybackState::start(starttime, playtype, playspeed);
  curr_frame_ = 0;
}

FrameBasedPlayback::Pass FrameBasedPlayback::passAt(double played, unsigned play_type) const {
  const double passes = duration_ > 0 ? std::max(0., played) / duration_ : 0;
  const bool reverse = play_type & Playback::REVERSE;
  const unsigned mode = play_type & ~Playback::REVERSE;
  if (mode == Playback::NORMAL) return {std::min(passes, 1.0), reverse};
  const bool returns = mode == Playback::PINGPONG && std::fmod(passes, 2) >= 1;
  return {passes - std::floor(passes), returns != reverse};
}

// Returns the frame to show now. With PINGPONG, neither end is shown twice in a row, since the last frame of
// each direction is left out.
int FrameBasedPlayback::currentFrame() {
  if (status() != PlaybackStatus::PLAYING) return curr_frame_;
  const auto [position, backward] = passAt(timeBeingPlayed(clock_->now()), play_type_);
  const bool returns = (play_type_ & ~Playback::REVERSE) == Playback::PINGPONG;
  const int shown = returns ? std::max(1, num_frames_ - 1) : num_frames_;
  const int first = returns && backward && num_frames_ > 1 ? 1 : 0;
  if (backward) {
    curr_frame_ = position == 0 ? first : first + static_cast<int>(shown * (1 - position));
  } else {
    curr_frame_ = std::min(static_cast<int>(shown * position), shown - 1);
  }
  return curr_frame_;
}

SampleLocationInfo FrameBasedPlayback::findSampleLocationRegardlessState(double played,
                                                                         unsigned play_type) const {
  const auto [position, backward] = passAt(played, play_type);
  const double place = num_frames_ * position;
  const int start = std::min(static_cast<int>(place), num_frames_ - 1);
  const int end = (start + 1) % num_frames_;
  const auto key = [&, backward = backward](int key) { return backward ? num_frames_ - 1 - key : key; };
  return {key(start), key(end), place - start, backward};
}

}  // namespace core
