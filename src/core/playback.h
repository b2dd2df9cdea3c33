// How much of an animation has been played on the game clock, and which of its frames is due.
#pragma once

#include <optional>

#include "core/game_clock.h"

namespace core {

namespace Playback {
enum Type : unsigned {
  NORMAL = 0,  // once, then stays on the last frame
  CYCLIC = 1,
  PINGPONG = 2,  // forward, then backward, and so on
  REVERSE = 4,   // added to a type
  NORMAL_REVERSE = NORMAL + REVERSE,
  CYCLIC_REVERSE = CYCLIC + REVERSE,
  PINGPONG_REVERSE = PINGPONG + REVERSE
};
}

enum class PlaybackStatus { STOPPED, PAUSED, PLAYING };

class EndlessPlaybackState {
 public:
  explicit EndlessPlaybackState(const GameClock& clock) : clock_(&clock) {}

  void start(double starttime, unsigned playtype = Playback::NORMAL, double playspeed = 1);
  void stop();
  void pause(bool paused);
  void adjustSpeed(double speed, std::optional<double> now = {});  // without a jump
  void reset();

  PlaybackStatus status() const { return status_; }
  double timeBeingPlayed(double now) const;  // in seconds of the animation

 protected:
  const GameClock* clock_;
  unsigned play_type_ = Playback::NORMAL;

 private:
  double start_time_ = 0, play_speed_ = 1;
  double pause_time_ =
      0;  // while paused: when that began, less the pauses before it; else all pauses together
  PlaybackStatus status_ = PlaybackStatus::STOPPED;
};

// Two neighbouring frames, and how far the animation is on its way from the first to the second.
struct SampleLocationInfo {
  int start_key = 0, end_key = 0;
  double factor = 0;
  bool reverse = false;
};

// Frames that follow each other at an even pace.
class FrameBasedPlayback : public EndlessPlaybackState {
 public:
  FrameBasedPlayback(const GameClock& clock, int num_frames, double duration);  // 0 only for a single frame

  void start(double starttime, unsigned playtype = Playback::NORMAL, double playspeed = 1);

  int currentFrame();  // while it isn't playing, the one that was due last
  void setCurrentFrame(int frame) { curr_frame_ = frame; }
  SampleLocationInfo findSampleLocation(double now) const {
    return findSampleLocationRegardlessState(timeBeingPlayed(now), play_type_);
  }

  int num_frames() const { return num_frames_; }
  double duration() const { return duration_; }

 protected:
  // For who keeps the time himself
  SampleLocationInfo findSampleLocationRegardlessState(double played, unsigned play_type) const;

 private:
  struct Pass {
    double position;  // 0 to 1
    bool backward;
  };
  Pass passAt(double played, unsigned play_type) const;

  int num_frames_, curr_frame_ = 0;
  double duration_;
};

}  // namespace core
