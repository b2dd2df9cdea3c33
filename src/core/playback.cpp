#include "core/playback.h"

#include <algorithm>
#include <cmath>

#include "runtime/log.h"

namespace core {

void EndlessPlaybackState::start(double starttime, unsigned playtype, double playspeed) {
  start_time_ = starttime;
  play_type_ = playtype;
  play_speed_ = playspeed;
  total_pause_ = 0;
  status_ = PlaybackStatus::PLAYING;
}

void EndlessPlaybackState::stop() {
  total_pause_ = 0;
  status_ = PlaybackStatus::STOPPED;
}

// A pause stops the animation's own clock, which is `total_pause_` behind the game clock.
void EndlessPlaybackState::pause(bool paused) {
  const bool was_paused = status_ == PlaybackStatus::PAUSED;
  if (paused && !was_paused) {
    own_time_at_pause_ = clock_->now() - total_pause_;
  } else if (!paused && was_paused) {
    total_pause_ = clock_->now() - own_time_at_pause_;  // the own clock continues from there
  }
  status_ = paused ? PlaybackStatus::PAUSED : PlaybackStatus::PLAYING;
}

void EndlessPlaybackState::adjustSpeed(double speed, std::optional<double> now) {
  ASSERT(speed > 0 && status_ == PlaybackStatus::PLAYING);
  const double elapsed = now.value_or(clock_->now()) - start_time_ - total_pause_;
  // The time in which the new speed would have played as much. The difference counts as a pause.
  const double elapsed_at_new_speed = elapsed * play_speed_ / speed;
  total_pause_ += elapsed - elapsed_at_new_speed;
  play_speed_ = speed;
}

void EndlessPlaybackState::reset() {
  status_ = PlaybackStatus::STOPPED;
  play_speed_ = 1;
}

double EndlessPlaybackState::timeBeingPlayed(double now) const {
  if (status_ == PlaybackStatus::STOPPED) return 0;
  // The speed isn't applied to paused animations, so this is only right for those that play at normal speed.
  if (status_ == PlaybackStatus::PAUSED) return std::max(0.0, own_time_at_pause_ - start_time_);
  return std::max(0.0, (now - start_time_ - total_pause_) * play_speed_);
}

FrameBasedPlayback::FrameBasedPlayback(const GameClock& clock, int num_frames, double duration)
    : EndlessPlaybackState(clock), num_frames_(num_frames), duration_(duration) {
  ASSERT(num_frames > 0 && (duration > 0 || (num_frames == 1 && duration == 0)));
}

void FrameBasedPlayback::start(double starttime, unsigned playtype, double playspeed) {
  EndlessPlaybackState::start(starttime, playtype, playspeed);
  curr_frame_ = 0;
}

// Returns the progress and direction of the pass that is played at this time. A pass plays all frames once.
FrameBasedPlayback::Pass FrameBasedPlayback::passAt(double played, unsigned play_type) const {
  const double passes = duration_ > 0 ? std::max(0., played) / duration_ : 0;
  const bool is_reverse = play_type & Playback::REVERSE;
  const unsigned type = play_type & ~Playback::REVERSE;
  if (type == Playback::NORMAL) return {std::min(passes, 1.0), is_reverse};

  const bool is_way_back = type == Playback::PINGPONG && std::fmod(passes, 2) >= 1;
  return {passes - std::floor(passes), is_way_back != is_reverse};
}

// Returns the frame to show now. A pass plays four frames as 0 1 2 3, or backward as 3 2 1 0. With PINGPONG,
// it omits its last frame, which begins the next pass: 0 1 2, 3 2 1, 0 1 2 and so on.
int FrameBasedPlayback::currentFrame() {
  if (status() != PlaybackStatus::PLAYING) return curr_frame_;
  const auto [progress, backward] = passAt(timeBeingPlayed(clock_->now()), play_type_);
  const bool is_pingpong = (play_type_ & ~Playback::REVERSE) == Playback::PINGPONG;
  const int num_shown = is_pingpong && num_frames_ > 1 ? num_frames_ - 1 : num_frames_;
  if (backward) {
    const int last_shown = num_frames_ - num_shown;  // 1 if frame 0 is omitted
    // The number of frames that follow in this pass. Only at exactly 0, its last frame is shown already.
    const int num_following = progress == 0 ? 0 : static_cast<int>(num_shown * (1 - progress));
    curr_frame_ = last_shown + num_following;
  } else {
    curr_frame_ = std::min(static_cast<int>(num_shown * progress), num_shown - 1);  // progress may be 1
  }
  return curr_frame_;
}

// Returns the two frames between which the animation is after `played` seconds, even if it isn't playing now.
// From its last frame, each pass moves on to its first one. So NORMAL also ends there, with a factor of 1.
SampleLocationInfo FrameBasedPlayback::findSampleLocationRegardlessState(double played,
                                                                         unsigned play_type) const {
  const auto [progress, backward] = passAt(played, play_type);  // one pass plays all frames
  const double exact_frame = num_frames_ * progress;
  const int last = num_frames_ - 1;
  const int start = std::min(static_cast<int>(exact_frame), last);
  const int end = start == last ? 0 : start + 1;
  const double factor = exact_frame - start;  // 0 at the start frame, 1 at the end frame
  if (!backward) return {.start_key = start, .end_key = end, .factor = factor, .reverse = false};
  return {.start_key = last - start, .end_key = last - end, .factor = factor, .reverse = true};
}

}  // namespace core
