// How much of an animation has been played on the game clock, and which of its frames is due.
#pragma once

#include <optional>

#include "core/game_clock.h"

namespace core {

namespace Playback {
enum Type : unsigned {
  NORMAL = 0,  // plays once, then stays on the last frame
  CYCLIC = 1,
  PINGPONG = 2,  // plays forward, backward, forward and so on
  REVERSE = 4,   // added to a type to play it backward
  NORMAL_REVERSE = NORMAL + REVERSE,
  CYCLIC_REVERSE = CYCLIC + REVERSE,
  PINGPONG_REVERSE = PINGPONG + REVERSE
};
}

enum class PlaybackStatus { STOPPED, PAUSED, PLAYING };

class EndlessPlaybackState {
 public:
  explicit EndlessPlaybackState(const GameClock& clock) : clock_(&clock) {}

  // `playtype` is a Playback::Type.
  void start(double starttime, unsigned playtype = Playback::NORMAL, double playspeed = 1);
  void stop();
  void pause(bool paused);  // with false, the animation plays, even if it was stopped and not paused
  void adjustSpeed(double speed, std::optional<double> now = {});  // changes the speed without a jump
  // Jumps to where the animation would be if it had always been played at this speed.
  void jumpToSpeed(double speed) { play_speed = speed; }
  void reset();

  PlaybackStatus status() const { return status_; }
  double timeBeingPlayed(double now) const;  // the played part of the animation, in seconds

 protected:
  const GameClock* clock_;
  unsigned play_type = Playback::NORMAL;

 private:
  double start_time = 0, play_speed = 1;
  // Pauses stop the animation's own clock. It is behind the game clock by the length of all earlier pauses.
  double pause_time = 0;
  double ownTimeAtPause_ = 0;  // only used while the animation is paused
  PlaybackStatus status_ = PlaybackStatus::STOPPED;
};

// Two adjacent frames, and how far the animation has moved from the first to the second.
struct SampleLocationInfo {
  int start_key = 0, end_key = 0;
  double factor = 0;
  bool reverse = false;
};

// Plays frames at a constant rate.
class FrameBasedPlayback : public EndlessPlaybackState {
 public:
  // The duration may only be 0 if there is a single frame.
  FrameBasedPlayback(const GameClock& clock, int numFrames, double duration);

  void start(double starttime, unsigned playtype = Playback::NORMAL, double playspeed = 1);

  int currentFrame();  // the frame to show now; while the animation isn't playing, the one shown or set last
  void setCurrentFrame(int frame) { curr_frame_ = frame; }
  SampleLocationInfo findSampleLocation(double now) const {
    return findSampleLocationRegardlessState(timeBeingPlayed(now), play_type);
  }

  int num_frames() const { return num_frames_; }
  double duration() const { return duration_; }

 protected:
  // For subclasses that measure the played time themselves
  SampleLocationInfo findSampleLocationRegardlessState(double played, unsigned playType) const;

 private:
  struct Pass {
    double progress;  // 0 to 1
    bool backward;
  };
  Pass passAt(double played, unsigned playType) const;

  int num_frames_, curr_frame_ = 0;
  double duration_;
};

}  // namespace core
