#include "core/playback.h"

#include <gtest/gtest.h>

namespace core {
namespace {

// The animation has the frames 0 to 3, and lasts a second. PINGPONG plays it forward, backward and so on, and
// omits the last frame of each pass, because the next pass begins with it.
TEST(Playback, playbackShowsTheFrameThatIsDue) {
  using namespace Playback;
  const struct {
    unsigned type;
    double secondsPlayed;
    int expectedFrame;
  } cases[] = {{NORMAL, 0, 0},
               {NORMAL, 0.3, 1},
               {NORMAL, 0.99, 3},
               {NORMAL, 1, 3},  // it has ended, and stays on its last frame
               {NORMAL, 7, 3},
               {CYCLIC, 1.3, 1},  // plays 0 1 2 3 in each second
               {CYCLIC, 2, 0},
               {PINGPONG, 0.5, 1},   // plays 0 1 2 in the first second, each for 1/3 s
               {PINGPONG, 1.05, 3},  // plays 3 2 1 in the next second
               {PINGPONG, 1.5, 2},
               {PINGPONG, 1.9, 1},
               {PINGPONG, 2, 0},          // plays 0 1 2 again
               {NORMAL_REVERSE, 0.1, 3},  // plays 3 2 1 0
               {NORMAL_REVERSE, 0.8, 0},
               {NORMAL_REVERSE, 1.5, 0},
               {CYCLIC_REVERSE, 1.1, 3},
               {PINGPONG_REVERSE, 0.5, 2},  // plays 3 2 1 in the first second
               // At its exact beginning, a backward pass shows its last frame.
               {NORMAL_REVERSE, 0, 0},
               {PINGPONG, 1, 1}};
  GameClock clock;
  FrameBasedPlayback animation(clock, /*num_frames=*/4, /*duration=*/1);
  FrameBasedPlayback stillPicture(clock, /*num_frames=*/1, /*duration=*/0);
  constexpr double start = 100;
  for (const auto& [type, secondsPlayed, expectedFrame] : cases) {
    clock.setGametime(start);
    animation.start(start, type);
    stillPicture.start(start, type);

    clock.setGametime(start + secondsPlayed);
    EXPECT_EQ(animation.currentFrame(), expectedFrame)
        << "type " << type << " after " << secondsPlayed << " s";
    EXPECT_EQ(stillPicture.currentFrame(), 0) << "it has only one frame";
  }
}

// An animation with ten frames a second
TEST(Playback, playbackContinuesAfterPausesAndSpeedChanges) {
  GameClock clock;
  clock.setGametime(0);
  FrameBasedPlayback playback(clock, /*num_frames=*/10, /*duration=*/1);
  playback.setCurrentFrame(2);
  EXPECT_EQ(playback.currentFrame(), 2) << "until it is started";

  playback.start(/*starttime=*/0);
  clock.setGametime(0.45);
  EXPECT_EQ(playback.currentFrame(), 4);

  playback.pause(true);
  clock.setGametime(10.45);
  EXPECT_EQ(playback.currentFrame(), 4) << "it should stay on its frame during the pause";
  playback.pause(false);
  clock.setGametime(10.65);
  EXPECT_EQ(playback.currentFrame(), 6) << "0.2 s after the pause, it has been played for 0.65 s";

  playback.adjustSpeed(0.5);
  EXPECT_NEAR(playback.timeBeingPlayed(10.65), 0.65, 1e-9) << "the new speed shouldn't make it jump";
  EXPECT_NEAR(playback.timeBeingPlayed(10.65 + 0.2), 0.65 + 0.5 * 0.2, 1e-9);

  playback.stop();
  EXPECT_EQ(playback.currentFrame(), 6) << "the frame that was shown last";
  EXPECT_THROW(playback.adjustSpeed(1), std::exception) << "it isn't playing";
}

TEST(Playback, speedIsNotAppliedDuringAPause) {
  GameClock clock;
  clock.setGametime(0);
  FrameBasedPlayback playback(clock, /*num_frames=*/10, /*duration=*/10);
  playback.start(/*starttime=*/0, Playback::NORMAL, /*playspeed=*/2);

  clock.setGametime(0.5);
  EXPECT_EQ(playback.timeBeingPlayed(0.5), 2 * 0.5);
  playback.pause(true);
  EXPECT_EQ(playback.timeBeingPlayed(0.5), 0.5);

  clock.setGametime(10.5);
  playback.pause(false);
  EXPECT_EQ(playback.timeBeingPlayed(10.5), 2 * 0.5) << "it should continue where it was paused";
}

// An animation with four frames in one second. After 0.3 s, it is 0.3 * 4 = 1.2 frames from its start.
TEST(Playback, sampleLocationContainsTwoFramesAndTheProgressBetweenThem) {
  const struct {
    unsigned type;
    double secondsPlayed;
    SampleLocationInfo expected;
  } cases[] = {{Playback::CYCLIC, 0.3, {.start_key = 1, .end_key = 2, .factor = 0.2, .reverse = false}},
               // After its last frame, an animation moves on to the first one, even if it is played only
               // once. It has arrived there after a second.
               {Playback::NORMAL, 2, {.start_key = 3, .end_key = 0, .factor = 1, .reverse = false}},
               // After 0.3 s of the way back, it is 1.2 frames from frame 3: between 2 and 1.
               {Playback::PINGPONG, 1.3, {.start_key = 2, .end_key = 1, .factor = 0.2, .reverse = true}}};
  GameClock clock;
  FrameBasedPlayback playback(clock, /*num_frames=*/4, /*duration=*/1);
  for (const auto& [type, secondsPlayed, expected] : cases) {
    SCOPED_TRACE("after " + std::to_string(secondsPlayed) + " s");
    playback.start(/*starttime=*/0, type);
    const SampleLocationInfo found = playback.findSampleLocation(/*now=*/secondsPlayed);
    EXPECT_EQ(found.start_key, expected.start_key);
    EXPECT_EQ(found.end_key, expected.end_key);
    EXPECT_NEAR(found.factor, expected.factor, 1e-9);
    EXPECT_EQ(found.reverse, expected.reverse);
  }
}

}  // namespace
}  // namespace core
