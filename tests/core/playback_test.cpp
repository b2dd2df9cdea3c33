#include "core/playback.h"

#include <gtest/gtest.h>

namespace core {
namespace {

TEST(Playback, playbackShowsTheFrameThatIsDue) {
  using namespace Playback;
  struct Case {
    unsigned type;
    double time;
    int frame;
  };
  constexpr Case cases[] = {{NORMAL, 0, 0},
                            {NORMAL, 0.3, 1},
                            {NORMAL, 0.99, 3},
                            {NORMAL, 1, 3},
                            {NORMAL, 7, 3},
                            {CYCLIC, 1.3, 1},
                            {CYCLIC, 2, 0},
                            {PINGPONG, 0.5, 1},
                            {PINGPONG, 1, 1},
                            {PINGPONG, 1.05, 3},
                            {PINGPONG, 1.5, 2},
                            {PINGPONG, 1.9, 1},
                            {PINGPONG, 2, 0},
                            {NORMAL_REVERSE, 0, 0},
                            {NORMAL_REVERSE, 0.1, 3},
                            {NORMAL_REVERSE, 0.8, 0},
                            {NORMAL_REVERSE, 1.5, 0},
                            {CYCLIC_REVERSE, 1.1, 3},
                            {PINGPONG_REVERSE, 0.5, 2}};
  GameClock clock;
  FrameBasedPlayback playback(clock, 4, 1), single(clock, 1, 0);
  for (const auto& [type, time, frame] : cases) {
    clock.setGametime(100);
    playback.start(100, type);
    single.start(100, type);
    clock.setGametime(100 + time);
    EXPECT_EQ(playback.currentFrame(), frame) << "type " << type << " at " << time;
    EXPECT_EQ(single.currentFrame(), 0);
  }
}

TEST(Playback, playbackContinuesAfterPausesAndSpeedChanges) {
  GameClock clock;
  clock.setGametime(0);
  FrameBasedPlayback playback(clock, 10, 1);
  playback.setCurrentFrame(2);
  EXPECT_EQ(playback.currentFrame(), 2) << "until it is started";
  playback.start(0);
  clock.setGametime(0.45);
  EXPECT_EQ(playback.currentFrame(), 4);
  playback.pause(true);
  clock.setGametime(10.45);
  EXPECT_EQ(playback.currentFrame(), 4);
  playback.pause(false);
  clock.setGametime(10.65);
  EXPECT_EQ(playback.currentFrame(), 6);
  playback.adjustSpeed(0.5);
  EXPECT_NEAR(playback.timeBeingPlayed(10.65), 0.65, 1e-9);
  EXPECT_NEAR(playback.timeBeingPlayed(10.85), 0.75, 1e-9);
  playback.stop();
  EXPECT_EQ(playback.currentFrame(), 6);
  EXPECT_THROW(playback.adjustSpeed(1), std::exception);
}

TEST(Playback, sampleLocationContainsTwoFramesAndTheProgressBetweenThem) {
  struct Case {
    unsigned type;
    double time;
    SampleLocationInfo expected;
  };
  constexpr Case cases[] = {{Playback::CYCLIC, 0.3, {1, 2, 0.2, false}},
                            {Playback::NORMAL, 2, {3, 0, 1, false}},
                            {Playback::PINGPONG, 1.3, {2, 1, 0.2, true}}};
  GameClock clock;
  FrameBasedPlayback playback(clock, 4, 1);
  for (const auto& [type, time, expected] : cases) {
    playback.start(0, type);
    const SampleLocationInfo found = playback.findSampleLocation(time);
    EXPECT_EQ(found.start_key, expected.start_key);
    EXPECT_EQ(found.end_key, expected.end_key);
    EXPECT_NEAR(found.factor, expected.factor, 1e-9);
    EXPECT_EQ(found.reverse, expected.reverse);
  }
}

}  // namespace
}  // namespace core
