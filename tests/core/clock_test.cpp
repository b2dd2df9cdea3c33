#include <gmock/gmock.h>

#include <cmath>

#include "allocations.h"
#include "core/ease_number.h"
#include "core/frame_loop.h"
#include "core/language.h"

namespace core {
namespace {

using testing::DoubleNear, testing::ElementsAre, testing::HasSubstr;

// A frame loop whose clock was just set to 1000 s. Tests choose the length of its frames.
class FrameLoopTest : public testing::Test {
 protected:
  FrameLoopTest() {
    log.sink = [this](const std::string& line) { logged += line; };
    loop.clock.setGametime(1000);
  }
  static constexpr double usualFrameTime = 1 / 30.;  // seconds
  static constexpr double hour = 3600;

  // Runs a frame after this time on the device's clock.
  void runFrame(double seconds = usualFrameTime) {
    device.advance(seconds * 1000);
    loop.frame();
  }
  void runFrames(int count) {
    for (int i = 0; i < count; ++i) runFrame();
  }
  // Returns by how many seconds the game clock has advanced in this frame.
  double runFrameAndGetElapsedGameTime(double seconds = usualFrameTime) {
    const double before = loop.clock.now();
    runFrame(seconds);
    return loop.clock.now() - before;
  }
  void setDeviceClockForward(double seconds) { device.startedAt += seconds * 1000; }
  void setDeviceClockBack(double seconds) { setDeviceClockForward(-seconds); }
  runtime::ManualClock device;
  runtime::Log log;
  runtime::Errors errors{log};
  std::string logged;
  FrameLoop loop{device, errors};
};

TEST_F(FrameLoopTest, longStallAdvancesTheGameClockByOnlyASecond) {
  runFrames(60);
  EXPECT_NEAR(runFrameAndGetElapsedGameTime(), usualFrameTime, 1e-9);

  EXPECT_EQ(runFrameAndGetElapsedGameTime(/*seconds=*/5), 1);
  runFrames(100);  // each of them makes up for a tenth of the time that the game clock is still behind
  EXPECT_NEAR(runFrameAndGetElapsedGameTime(), usualFrameTime, 1e-4)
      << "the game clock should run almost as before the stall";
}

// Returns the average of these frame times, which begin with the newest. The weights fall from 1 towards
// 1 / e², so that newer frames count more.
double weightedAverage(const std::vector<double>& frameTimes) {
  double sum = 0, sumOfWeights = 0;
  for (std::size_t i = 0; i < frameTimes.size(); ++i) {
    const double age = double(i) / frameTimes.size();  // from 0 for the newest frame to almost 1
    const double weight = std::exp(-2 * age);
    sum += weight * frameTimes[i];
    sumOfWeights += weight;
  }
  return sum / sumOfWeights;
}

// The frame time is an average of the last half second. Shortly after a long stall, this begins with the
// stall.
TEST_F(FrameLoopTest, frameTimeReturnsToNormalGraduallyAfterAStall) {
  EXPECT_EQ(loop.lastFrameTime(), 1) << "the value before the first frame";
  runFrames(60);
  runFrame(/*seconds=*/5);
  constexpr double stall = 1, usual = usualFrameTime;  // a long stall counts as one second

  runFrame();
  EXPECT_NEAR(loop.lastFrameTime(), weightedAverage({usual, stall}), 0.001);
  runFrame();
  EXPECT_NEAR(loop.lastFrameTime(), weightedAverage({usual, usual, stall}), 0.001);
  runFrame();
  EXPECT_NEAR(loop.lastFrameTime(), weightedAverage({usual, usual, usual, stall}), 0.001);
}

TEST_F(FrameLoopTest, frameTimeStaysSmoothWhenTheDevicesClockIsSetBack) {
  runFrames(60);
  setDeviceClockBack(1 * hour);
  runFrame();
  EXPECT_NEAR(loop.lastFrameTime(), usualFrameTime, 0.003)
      << "the frame's real length is unknown, but a single frame hardly changes the average";
}

// During standby, the device's clock continues, but no frames are run.
TEST_F(FrameLoopTest, listenersAreNotifiedAfterStandby) {
  int timesResumed = 0;
  const auto listener = loop.resumed.add([&] { ++timesResumed; });
  runFrames(60);
  runFrame(/*seconds=*/2);
  EXPECT_EQ(timesResumed, 0) << "only more than five seconds count as standby";

  setDeviceClockForward(8 * hour);
  EXPECT_LE(runFrameAndGetElapsedGameTime(), 1) << "the game clock shouldn't jump";
  EXPECT_EQ(timesResumed, 1);
  runFrame();
  EXPECT_EQ(timesResumed, 1) << "listeners should be notified only once";
}

TEST_F(FrameLoopTest, loopIsResumingUntilTheFirstFrameAfterStandbyHasEnded) {
  std::vector<bool> answersInJob;
  loop.task.runEachFrame([&] { answersInJob.push_back(loop.isResuming()); });
  setDeviceClockForward(8 * hour);
  EXPECT_FALSE(loop.isResuming()) << "a long time before the first frame isn't standby";
  runFrame();

  answersInJob.clear();
  setDeviceClockForward(8 * hour);
  EXPECT_TRUE(loop.isResuming());
  runFrame();
  EXPECT_FALSE(loop.isResuming());
  runFrame();
  EXPECT_THAT(answersInJob, ElementsAre(true, false)) << "in the first and the second frame";
}

TEST_F(FrameLoopTest, gameClockIgnoresCorrectionsBelowASecond) {
  loop.clock.setGametime(1000);
  loop.clock.adjustGametime(1000.9);
  EXPECT_EQ(loop.clock.now(), 1000);
  loop.clock.adjustGametime(std::nan(""));
  EXPECT_EQ(loop.clock.now(), 1000) << "invalid times should be ignored, too";

  loop.clock.adjustGametime(999);
  EXPECT_EQ(loop.clock.now(), 999) << "this is a whole second";
}

// Smooth and slow frames alternate in several patterns. The game clock may deviate by a slow frame.
TEST_F(FrameLoopTest, gameClockStaysCloseToRealTimeDespiteUnevenFrames) {
  constexpr double smoothFrame = 1 / 60., slowFrame = 0.2;  // seconds
  constexpr double shortestStep = 0.005;  // a clock that advances by less would seem to stop
  const auto secondsAheadOfDevice = [&] { return loop.clock.now() - device.milliseconds() / 1000; };
  const struct { int numSmooth, numSlow; } patterns[] = {{60, 10}, {40, 1}, {1, 1}, {3, 5}};
  for (const auto& [numSmooth, numSlow] : patterns) {
    const double aheadAtStart = secondsAheadOfDevice();
    for (int repetition = 0; repetition < 100; ++repetition) {
      for (int i = 0; i < numSmooth; ++i) {
        EXPECT_GT(runFrameAndGetElapsedGameTime(smoothFrame), shortestStep);
      }
      for (int i = 0; i < numSlow; ++i) {
        EXPECT_GT(runFrameAndGetElapsedGameTime(slowFrame), shortestStep);
      }
      ASSERT_NEAR(secondsAheadOfDevice(), aheadAtStart, slowFrame)
          << numSmooth << " smooth, " << numSlow << " slow frames";
    }
  }
}

// The tick, an updateable and a job throw errors. All others should be called in each frame.
TEST_F(FrameLoopTest, frameCallsTheRemainingCallbacksInOrderAfterAnError) {
  std::string order;
  loop.tick = [&] {
    order += "tick ";
    throw std::runtime_error("no tick");
  };
  const auto listener = loop.enterFrame.add([&] { order += "listener "; });
  loop.registerUpdateable([&]() -> bool { throw std::runtime_error("no update"); });
  int updates = 0;
  loop.registerUpdateable([&] {
    order += "update ";
    ++updates;
    return updates < 2;  // ends after the second call
  });
  int callsOfBrokenJob = 0;
  loop.task.runNamedEachFrame("broken", [&] {
    ++callsOfBrokenJob;
    const bool isBeingAdded = callsOfBrokenJob == 1;  // an error would end the test then
    if (!isBeingAdded) throw std::runtime_error("no job");
  });
  loop.task.event(/*delay=*/usualFrameTime / 2, [&] { order += "event "; });
  const double start = loop.clock.now();

  runFrame();
  EXPECT_EQ(order, "tick listener update ")
      << "the event isn't due yet, since the game clock only advances at the end of a frame";
  order.clear();
  runFrame();
  EXPECT_EQ(order, "tick listener update event ");
  order.clear();
  runFrame();
  EXPECT_EQ(order, "tick listener ") << "the update and the event have ended";

  EXPECT_EQ(callsOfBrokenJob, 1 + 3) << "when it was added, and in each frame";
  EXPECT_GT(loop.clock.now(), start) << "the errors shouldn't stop the game clock";
  for (const char* error : {"no tick", "no update", "no job"}) EXPECT_THAT(logged, HasSubstr(error));
}

TEST_F(FrameLoopTest, jobsWithoutANameAreNumbered) {
  EXPECT_EQ(loop.task.runEachFrame([] {}), "2_thread") << "the numbers begin with 2";
  EXPECT_EQ(loop.task.process([] {}, /*duration=*/1), "3_process");
  EXPECT_EQ(loop.task.process([] {}, /*duration=*/1), "4_process");
}

// Each job is called when it is added, and then in each frame until it ends. The game clock advances at the
// end of a frame.
TEST_F(FrameLoopTest, jobEndsAfterItsDuration) {
  std::vector<double> progressAtEachCall;
  const auto job = [&](double progress) { progressAtEachCall.push_back(progress); };
  loop.task.process(job, /*duration=*/1.5 * usualFrameTime);
  runFrames(4);
  EXPECT_THAT(progressAtEachCall, ElementsAre(/*when it was added*/ 0, /*first frame*/ 0,
                                              /*second frame*/ DoubleNear(1 / 1.5, 1e-6), /*third frame*/ 1))
      << "the fourth frame shouldn't call the job any more";
}

TEST_F(FrameLoopTest, jobsCanEndEarlyOrContinueAfterTheirDuration) {
  int callsOfEndingJob = 0, callsOfContinuingJob = 0;
  const auto ends = [&] {
    ++callsOfEndingJob;
    return false;
  };
  const auto continues = [&] {
    ++callsOfContinuingJob;
    return true;
  };
  loop.task.process(ends, /*duration=*/9);
  loop.task.process(continues, /*duration=*/0);
  runFrames(4);
  EXPECT_EQ(callsOfEndingJob, 1) << "when it was added";
  EXPECT_EQ(callsOfContinuingJob, 1 + 4) << "when it was added, and in each frame";
}

TEST_F(FrameLoopTest, jobsAreCalledInTheOrderInWhichTheyWereAdded) {
  std::string calls;
  loop.task.runEachFrame([&] { calls += "first "; });
  loop.task.process([&] { calls += "second "; }, /*duration=*/1);
  runFrame();
  EXPECT_EQ(calls, "first second first second ") << "when they were added, and in the frame";
}

// The game clock advances at the end of a frame, so the short job ends in the second one.
TEST_F(FrameLoopTest, endOfAJobDoesNotAffectTheOthers) {
  std::string calls;
  loop.task.runEachFrame([&] { calls += "first "; });
  loop.task.process([&] { calls += "short "; }, /*duration=*/usualFrameTime / 2);
  loop.task.runEachFrame([&] { calls += "last "; });
  runFrame();

  calls.clear();
  runFrame();
  EXPECT_EQ(calls, "first short last ");
  calls.clear();
  runFrame();
  EXPECT_EQ(calls, "first last ");
}

TEST_F(FrameLoopTest, eventIsCalledOnceEvenIfItThrows) {
  int calls = 0;
  loop.task.event(/*delay=*/0, [&] { ++calls; });
  EXPECT_EQ(calls, 1) << "without a delay it should be called immediately";

  loop.task.namedEvent("failing", /*delay=*/0.01, [&] {
    ++calls;
    throw std::runtime_error("no event");
  });
  runFrames(3);  // the event is due in the second one
  EXPECT_EQ(calls, 1 + 1) << "each event should be called once";
  EXPECT_FALSE(loop.task.exists("failing"));
}

// The first job starts the second one under its own name, and ends. That shouldn't end the second job, too.
// Each job is called when it is added, and then in each frame.
TEST_F(FrameLoopTest, jobCanStartItsSuccessorUnderItsOwnName) {
  Task& task = loop.task;
  std::string calls;
  const auto secondJob = [&](double) { calls += "second "; };
  const auto firstJob = [&](double progress) {
    calls += "first ";
    const bool isComplete = progress == 1;
    if (isComplete) task.namedProcess("popup", secondJob, /*duration=*/1);
  };

  task.namedProcess("popup", firstJob, /*duration=*/0);  // is complete at once
  EXPECT_EQ(calls, "first second ");
  runFrame();
  EXPECT_EQ(calls, "first second second ");
}

TEST_F(FrameLoopTest, jobsAreStoppedAndPausedByName) {
  Task& task = loop.task;
  int calls = 0;
  const auto job = [&] { ++calls; };
  task.namedProcess("popup", job, /*duration=*/1);
  EXPECT_EQ(calls, 1) << "a job is called when it is added";

  EXPECT_TRUE(task.disable("popup"));
  runFrame();
  EXPECT_EQ(calls, 1) << "a disabled job shouldn't be called again";
  EXPECT_TRUE(task.exists("popup"));

  EXPECT_TRUE(task.enable("popup"));
  runFrame();
  EXPECT_EQ(calls, 2);

  EXPECT_TRUE(task.stop("popup"));
  EXPECT_FALSE(task.exists("popup"));
  EXPECT_FALSE(task.stop("popup")) << "the job was stopped before";
}

// A job for each frame is called when it is added, and again in each frame after its delay.
TEST_F(FrameLoopTest, delayOfAJobCanBeShortened) {
  int calls = 0;
  const auto job = [&] { ++calls; };
  loop.task.runNamedEachFrame("later", job, /*delay=*/5);
  loop.task.schedule("later", /*time=*/loop.clock.now());
  runFrame();
  EXPECT_EQ(calls, 2) << "when it was added, and in this frame";

  loop.task.namedProcess("popup", job, /*duration=*/1);
  EXPECT_THROW(loop.task.schedule("popup", /*time=*/0), runtime::AssertionError)
      << "jobs with a duration can't be rescheduled";
}

TEST_F(FrameLoopTest, jobIsCalledInTimeEvenIfTheClockIsSetBack) {
  int calls = 0;
  loop.task.event(/*delay=*/1.5 * usualFrameTime, [&] { ++calls; });
  loop.clock.advance(-3600);
  runFrames(4);
  EXPECT_EQ(calls, 1);
}

TEST_F(FrameLoopTest, framesAndTranslationsAllocateNoMemory) {
  const auto listener = loop.enterFrame.add([] {});
  loop.registerUpdateable([] { return true; });            // continues
  loop.task.process([] { return true; }, /*duration=*/1);  // continues after this second
  loop.task.runEachFrame([] {});
  const Language english(Language::english);
  runFrames(60);  // at first, the list of frame times grows

  const int allocationsBefore = allocations;  // counts those of the whole program
  for (int i = 0; i < 60; ++i) {
    runFrame();
    english.tr("Играть", "Play");
  }
  EXPECT_EQ(allocations, allocationsBefore);
}

TEST(EaseNumber, easedNumberSlowsDownBeforeItsTarget) {
  GameClock clock;
  clock.setGametime(0);
  EaseNumber number(clock, /*value=*/0, /*unitsPerSecond=*/10);
  number.setTarget(10);

  clock.advance(0.5);
  EXPECT_DOUBLE_EQ(number.value(), 10 * (1 - 0.5 * 0.5 * 0.5)) << "a cubic curve, after half of the time";
  EXPECT_FALSE(number.targetReached());

  clock.advance(0.5);
  EXPECT_EQ(number.value(), 10);
  EXPECT_TRUE(number.targetReached());
}

// If half of a motion's time has passed when the target changes, the new motion also begins halfway.
TEST(EaseNumber, easedNumberKeepsItsProgressWhenItsTargetChanges) {
  GameClock clock;
  clock.setGametime(0);
  EaseNumber number(clock, /*value=*/0, /*unitsPerSecond=*/10, easing::linear);
  number.setTarget(10);
  clock.advance(0.5);
  number.setTarget(20);
  EXPECT_DOUBLE_EQ(number.value(), 5 + (20 - 5) / 2.) << "halfway from 5, where it was, to 20";

  clock.advance(9);
  number.setTarget(30);
  EXPECT_EQ(number.value(), 30)
      << "all of the motion's time had passed, so the new one also begins at its end";
}

TEST(EaseNumber, easedNumberReachesAVeryCloseTargetAtOnce) {
  GameClock clock;
  clock.setGametime(0);
  EaseNumber number(clock, /*value=*/30, /*unitsPerSecond=*/10);
  number.setTarget(30.000001);
  EXPECT_TRUE(number.targetReached());
}

// `setInstant` also sets the target. `setValue` doesn't: the number jumps, then moves back to its target.
TEST(EaseNumber, easedNumberReturnsToItsTargetAfterAJump) {
  GameClock clock;
  clock.setGametime(10.5);
  EaseNumber number(clock, /*value=*/0, /*unitsPerSecond=*/10, easing::linear);
  number.setInstant(5);
  number.setValue(25);
  EXPECT_EQ(number.toString(), "[EaseNumber 10.5, 25, 5, 2, 10]")
      << "start time, start, target, duration, speed";

  clock.advance(1);
  EXPECT_EQ(number.value(), 25 - 10) << "after a second at its speed of 10";
  clock.advance(1);
  EXPECT_EQ(number.value(), 5);
}

TEST(Easing, easingCurvesRunFromZeroToOne) {
  using namespace easing;
  const struct {
    Curve in, out, inout;
  } families[] = {{quad_in, quad_out, quad_inout},       {cubic_in, cubic_out, cubic_inout},
                  {quart_in, quart_out, quart_inout},    {quint_in, quint_out, quint_inout},
                  {sine_in, sine_out, sine_inout},       {circ_in, circ_out, circ_inout},
                  {back_in, back_out, back_inout},       {elastic_in, elastic_out, elastic_inout},
                  {bounce_in, bounce_out, bounce_inout}, {expo_in, expo_out, expo_inout}};
  for (const auto& [in, out, inout] : families) {
    for (const Curve curve : {in, out, inout}) {
      EXPECT_NEAR(curve(0), 0, 1e-12);
      const double end = curve == expo_in ? 0.999 : 1;  // only expo_in ends below 1
      EXPECT_NEAR(curve(1), end, 1e-12);
    }
    EXPECT_NEAR(inout(0.5), 0.5, 1e-9) << "these curves are symmetric";
  }
}

// Each "inout" curve begins with its "in" curve at half the size: its value at 0.25 is half of that at 0.5.
TEST(Easing, easingCurvesOvershootOscillateAndBounce) {
  using namespace easing;
  const auto backIn = [](double t, double overshoot) { return t * t * ((overshoot + 1) * t - overshoot); };
  constexpr double overshoot = 1.70158;         // moves 10% beyond the start
  constexpr double larger = overshoot * 1.525;  // moves 20% beyond it, which is halved in the "inout" curve
  EXPECT_NEAR(back_in(0.25), backIn(0.25, overshoot), 1e-6);
  EXPECT_NEAR(back_inout(0.25), backIn(0.5, larger) / 2, 1e-6);

  const double pi = std::acos(-1);
  const auto fadingWave = [pi](double t, double period) {
    return std::exp2(-10 * t) * std::cos(2 * pi * t / period);
  };
  constexpr double period = 0.3, periodOfInout = 0.45;
  EXPECT_NEAR(elastic_out(0.25), 1 - fadingWave(0.25, period), 1e-6) << "it swings around its end, 1";
  EXPECT_NEAR(elastic_inout(0.25), fadingWave(0.5, periodOfInout) / 2, 1e-6)
      << "its first half swings around its start, 0";

  // The curve first reaches 1 at 1 / 2.75, bounces back to 0.75, and reaches 1 again at 2 / 2.75.
  constexpr double lowestPoint = 0.75, timeOfLowestPoint = 1.5 / 2.75, halfOfTheBounce = 0.5 / 2.75;
  const double distance = (0.5 - timeOfLowestPoint) / halfOfTheBounce;  // would be 1 at the end of the bounce
  EXPECT_NEAR(bounce_out(0.5), lowestPoint + (1 - lowestPoint) * distance * distance, 1e-9)
      << "each bounce is a parabola";
}

TEST(Easing, easingCurvesAreScaledToARange) {
  using namespace easing;
  EXPECT_EQ(Eval(cubic_out, /*t=*/0.5, /*lo=*/10, /*hi=*/20), 20 - 10 * 0.5 * 0.5 * 0.5);
  EXPECT_EQ(ParametricEval(back_in, /*t=*/0.5, /*lo=*/10, /*hi=*/20, /*overshoot=*/0),
            10 + 10 * 0.5 * 0.5 * 0.5)
      << "without overshoot, it is a cubic curve";
}

TEST(Easing, elasticCurvesOscillateWithTheirAmplitude) {
  using namespace easing;
  constexpr double lo = 0, hi = 1;     // the curves aren't scaled
  constexpr double usualPeriod = 0.3;  // that of `elastic_in` without arguments
  EXPECT_EQ(ParametricEval(elastic_in, /*t=*/0.25, lo, hi, /*amplitude=*/0.5, usualPeriod), elastic_in(0.25))
      << "amplitudes below 1 count as 1";

  constexpr double amplitude = 3, period = 0.5;
  constexpr double justAfterStart = 1e-9;  // at exactly 0, every curve is 0
  EXPECT_NEAR(ParametricEval(elastic_out, justAfterStart, lo, hi, amplitude, period), 0, 1e-6)
      << "larger amplitudes also start at 0";
  EXPECT_NEAR(ParametricEval(elastic_inout, /*t=*/0.5, lo, hi, amplitude, period), 0.5, 1e-6)
      << "in the middle of its time, this curve is halfway with any amplitude";
  EXPECT_GT(ParametricEval(elastic_out, /*t=*/0.1, lo, hi, amplitude, period), 2)
      << "an amplitude of 3 swings far beyond the end, 1";
}

}  // namespace
}  // namespace core
