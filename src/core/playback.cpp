#include "core/playback.h"

#include <algorithm>
#include <cmath>

#include "runtime/log.h"

namespace core {

void EndlessPlaybackState::start(double starttime, unsigned playtype, double playspeed) {
  start_time = starttime;
  play_type = playtype;
  play_speed = playspeed;
  pause_time = 0;
  status_ = PlaybackStatus::PLAYING;
}

void EndlessPlaybackState::stop() {
  pause_time = 0;
  status_ = PlaybackStatus::STOPPED;
}

void EndlessPlaybackState::pause(bool paused) {
  const bool wasPaused = status_ == PlaybackStatus::PAUSED;
  if (paused && !wasPaused) {
    ownTimeAtPause_ = clock_->now() - pause_time;
  } else if (!paused && wasPaused) {
    pause_time = clock_->now() - ownTimeAtPause_;  // the own clock continues from there
  }
  status_ = paused ? PlaybackStatus::PAUSED : PlaybackStatus::PLAYING;
}

// `now` is a time on the game clock. If it isn't set, the speed changes now.
void EndlessPlaybackState::adjustSpeed(double speed, std::optional<double> now) {
  ASSERT(speed > 0 && status_ == PlaybackStatus::PLAYING);
  const double timeOfChange = now.value_or(clock_->now());
  const double elapsed = timeOfChange - start_time - pause_time;
  // The time in which the new speed would have played as much. The difference counts as a pause, so that the
  // animation doesn't jump.
  const double elapsedAtNewSpeed = elapsed * play_speed / speed;
  pause_time += elapsed - elapsedAtNewSpeed;
  play_speed = speed;
}

void EndlessPlaybackState::reset() {
  status_ = PlaybackStatus::STOPPED;
  play_speed = 1;
}

double EndlessPlaybackState::timeBeingPlayed(double now) const {
  if (status_ == PlaybackStatus::STOPPED) return 0;
  // The speed isn't applied during a pause. So unless it is 1, the result jumps when a pause begins or ends.
  if (status_ == PlaybackStatus::PAUSED) return std::max(0.0, ownTimeAtPause_ - start_time);
  const double elapsed = now - start_time - pause_time;
  return std::max(0.0, elapsed * play_speed);  // not below 0 if `now` is before the start
}

FrameBasedPlayback::FrameBasedPlayback(const GameClock& clock, int numFrames, double duration)
    : EndlessPlaybackState(clock), num_frames_(numFrames), duration_(duration) {
  const bool isStillPicture = numFrames == 1 && duration == 0;
  ASSERT(numFrames > 0 && (duration > 0 || isStillPicture));
}

void FrameBasedPlayback::start(double starttime, unsigned playtype, double playspeed) {
  EndlessPlaybackState::start(starttime, playtype, playspeed);
  curr_frame_ = 0;
}

// Returns the progress and direction of the pass that is played after `played` seconds. A pass plays all
// frames once.
FrameBasedPlayback::Pass FrameBasedPlayback::passAt(double played, unsigned playType) const {
  double numPasses = 0;  // how often all frames have been played, such as 2.5
  if (duration_ > 0) numPasses = std::max(0., played) / duration_;

  const bool isReverse = playType & Playback::REVERSE;
  const unsigned type = playType & ~Playback::REVERSE;  // the type without its direction
  if (type == Playback::NORMAL) return {.progress = std::min(numPasses, 1.0), .backward = isReverse};

  const double progress = numPasses - std::floor(numPasses);
  const bool isSecondOfTwo = std::fmod(numPasses, 2) >= 1;
  const bool isWayBack = type == Playback::PINGPONG && isSecondOfTwo;
  // The way back of a reversed animation plays forward.
  const bool isBackward = isWayBack != isReverse;
  return {.progress = progress, .backward = isBackward};
}

// Returns the frame to show now. A pass plays four frames as 0 1 2 3, or backward as 3 2 1 0. With PINGPONG,
// it omits its last frame, which begins the next pass: 0 1 2, 3 2 1, 0 1 2 and so on.
int FrameBasedPlayback::currentFrame() {
  if (status() != PlaybackStatus::PLAYING) return curr_frame_;

  const double played = timeBeingPlayed(clock_->now());
  const Pass pass = passAt(played, play_type);
  const unsigned typeWithoutDirection = play_type & ~Playback::REVERSE;
  const bool isPingpong = typeWithoutDirection == Playback::PINGPONG;
  const bool omitsLast = isPingpong && num_frames_ > 1;
  const int numShown = omitsLast ? num_frames_ - 1 : num_frames_;  // in this pass
  if (pass.backward) {
    const int numFollowing = static_cast<int>(numShown * (1 - pass.progress));
    const int lastShown = omitsLast ? 1 : 0;
    // At the exact beginning, all frames would follow. The pass's last frame is shown then.
    curr_frame_ = lastShown + numFollowing % numShown;
  } else {
    const int numPassed = static_cast<int>(numShown * pass.progress);
    curr_frame_ = std::min(numPassed, numShown - 1);  // at the end, all frames have passed
  }
  return curr_frame_;
}

// Returns the two frames between which the animation is after `played` seconds, even if it isn't playing now.
// After the last frame of a pass, the animation moves on to the first one. This is so even if it is played
// only once: it ends between both, with a factor of 1.
SampleLocationInfo FrameBasedPlayback::findSampleLocationRegardlessState(double played,
                                                                         unsigned playType) const {
  const Pass pass = passAt(played, playType);  // one pass plays all frames
  const double exactFrame = num_frames_ * pass.progress;
  const int last = num_frames_ - 1;
  const int start = std::min(static_cast<int>(exactFrame), last);
  const int end = start == last ? 0 : start + 1;
  const double factor = exactFrame - start;  // 0 at the start frame, 1 at the end frame
  if (!pass.backward) return {.start_key = start, .end_key = end, .factor = factor, .reverse = false};

  // Backward, the same frames are counted from the last one.
  return {.start_key = last - start, .end_key = last - end, .factor = factor, .reverse = true};
}

}  // namespace core
