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

// Pauses the animation or continues it. A pause stops the animation's own clock, which is `total_pause_`
// behind the game clock.
void EndlessPlaybackState::pause(bool paused) {
  const bool was_paused = status_ == PlaybackStatus::PAUSED;
  if (paused && !was_paused) {
    own_time_at_pause_ = clock_->now() - total_pause_;
  } else if (!paused && was_paused) {
    total_pause_ = clock_->now() - own_time_at_pause_;  // the own clock continues from there
  }
  status_ = paused ? PlaybackStatus::PAUSED : PlaybackStatus::PLAYING;
}

// `now` is a time on the game clock. If it isn't set, the speed changes now.
void EndlessPlaybackState::adjustSpeed(double speed, std::optional<double> now) {
  ASSERT(speed > 0 && status_ == PlaybackStatus::PLAYING);
  const double time_of_change = now.value_or(clock_->now());
  const double elapsed = time_of_change - start_time_ - total_pause_;
  // The time in which the new speed would have played as much. The difference counts as a pause, so that the
  // animation doesn't jump.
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
  if (status_ == PlaybackStatus::PAUSED) {
    // This is only right for animations that play at normal speed, since the speed isn't applied.
    return std::max(0.0, own_time_at_pause_ - start_time_);
  }
  const double elapsed = now - start_time_ - total_pause_;
  return std::max(0.0, elapsed * play_speed_);  // not below 0 if `now` is before the start
}

FrameBasedPlayback::FrameBasedPlayback(const GameClock& clock, int num_frames, double duration)
    : EndlessPlaybackState(clock), num_frames_(num_frames), duration_(duration) {
  const bool is_still_picture = num_frames == 1 && duration == 0;
  ASSERT(num_frames > 0 && (duration > 0 || is_still_picture));
}

void FrameBasedPlayback::start(double starttime, unsigned playtype, double playspeed) {
  EndlessPlaybackState::start(starttime, playtype, playspeed);
  curr_frame_ = 0;
}

// Returns the progress and direction of the pass that is played after `played` seconds. A pass plays all
// frames once.
FrameBasedPlayback::Pass FrameBasedPlayback::passAt(double played, unsigned play_type) const {
  double num_passes = 0;  // how often all frames have been played, such as 2.5
  if (duration_ > 0) num_passes = std::max(0., played) / duration_;

  const bool is_reverse = play_type & Playback::REVERSE;
  const unsigned type = play_type & ~Playback::REVERSE;  // the type without its direction
  if (type == Playback::NORMAL) return {.progress = std::min(num_passes, 1.0), .backward = is_reverse};

  const double progress = num_passes - std::floor(num_passes);
  const bool is_second_of_two = std::fmod(num_passes, 2) >= 1;
  const bool is_way_back = type == Playback::PINGPONG && is_second_of_two;
  // The way back of a reversed animation plays forward.
  const bool is_backward = is_way_back != is_reverse;
  return {.progress = progress, .backward = is_backward};
}

// Returns the frame to show now. A pass plays four frames as 0 1 2 3, or backward as 3 2 1 0. With PINGPONG,
// it omits its last frame, which begins the next pass: 0 1 2, 3 2 1, 0 1 2 and so on.
int FrameBasedPlayback::currentFrame() {
  if (status() != PlaybackStatus::PLAYING) return curr_frame_;

  const double played = timeBeingPlayed(clock_->now());
  const Pass pass = passAt(played, play_type_);
  const unsigned type_without_direction = play_type_ & ~Playback::REVERSE;
  const bool is_pingpong = type_without_direction == Playback::PINGPONG;
  const bool omits_last = is_pingpong && num_frames_ > 1;
  const int num_shown = omits_last ? num_frames_ - 1 : num_frames_;
  if (pass.backward) {
    const int last_shown = omits_last ? 1 : 0;
    int num_following = static_cast<int>(num_shown * (1 - pass.progress));  // in this pass
    // At the exact beginning, this is one frame more than there are. The pass's last frame is shown instead.
    if (pass.progress == 0) num_following = 0;
    curr_frame_ = last_shown + num_following;
  } else {
    const int num_passed = static_cast<int>(num_shown * pass.progress);
    curr_frame_ = std::min(num_passed, num_shown - 1);  // at the end, all frames have passed
  }
  return curr_frame_;
}

// Returns the two frames between which the animation is after `played` seconds, even if it isn't playing now.
// After the last frame of a pass, the animation moves on to the first one. This is so even if it is played
// only once: it ends between both, with a factor of 1.
SampleLocationInfo FrameBasedPlayback::findSampleLocationRegardlessState(double played,
                                                                         unsigned play_type) const {
  const Pass pass = passAt(played, play_type);  // one pass plays all frames
  const double exact_frame = num_frames_ * pass.progress;
  const int last = num_frames_ - 1;
  const int start = std::min(static_cast<int>(exact_frame), last);
  const int end = start == last ? 0 : start + 1;
  const double factor = exact_frame - start;  // 0 at the start frame, 1 at the end frame
  if (!pass.backward) return {.start_key = start, .end_key = end, .factor = factor, .reverse = false};

  // Backward, the same frames are counted from the last one.
  return {.start_key = last - start, .end_key = last - end, .factor = factor, .reverse = true};
}

}  // namespace core
