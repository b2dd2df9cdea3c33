#include <gmock/gmock.h>

#include <cmath>

#include "allocations.h"
#include "core/easing.h"
#include "core/frame_loop.h"
#include "core/language.h"

namespace core {
namespace {

using testing::ElementsAre, testing::HasSubstr;

// A frame loop whose clock was just set to 1000 s. Tests choose the length of its frames.
class FrameLoopTest : public testing::Test {
 protected:
  FrameLoopTest() {
    log.sink = [this](const std::string& line) { logged += line; };
    loop.clock.setGametime(1000);
  }
  // Runs a frame after this time on the device's clock. Returns by how much the game clock has advanced.
  double frame(double seconds = 1 / 30.) {
    const double before = loop.clock.now();
    device.advance(seconds * 1000);
    loop.frame();
    return loop.clock.now() - before;
  }
  void runFrames(int count) {
    for (int i = 0; i < count; ++i) frame();
  }

  runtime::ManualClock device;
  runtime::Log log;
  runtime::Errors errors{log};
  std::string logged;
  FrameLoop loop{device, errors};
};

// `frame` returns by how much the game clock has advanced, and `lastFrameTime` the smoothed frame time.
TEST_F(FrameLoopTest, gameClockMakesUpForAStall) {
  EXPECT_EQ(loop.lastFrameTime(), 1) << "the value before the first frame";
  runFrames(60);
  EXPECT_NEAR(frame(), 1 / 30., 1e-9);

  EXPECT_EQ(frame(/*seconds=*/5), 1) << "a stall counts as one second";

  // The frame time is an average in which newer frames weigh more, so the stall fades from frame to frame. At
  // first, it weighs 1 / e as much as the new frame: (1 / 30 + 1 / e) / (1 + 1 / e) is 0.293.
  for (const double smoothed : {0.293, 0.177, 0.132}) {
    frame();
    EXPECT_NEAR(loop.lastFrameTime(), smoothed, 0.001);
  }
  runFrames(100);
  EXPECT_NEAR(frame(), 1 / 30., 1e-4) << "the game clock should have made up for the stall";
}

TEST_F(FrameLoopTest, frameTimeStaysSmoothWhenTheDevicesClockIsSetBack) {
  runFrames(60);
  constexpr double hour = 3600e3;  // milliseconds
  device.startedAt -= hour;
  frame();
  EXPECT_NEAR(loop.lastFrameTime(), 1 / 30., 0.003);
}

TEST_F(FrameLoopTest, listenersAreNotifiedAfterStandby) {
  int timesResumed = 0;
  const auto listener = loop.resumed.add([&] { ++timesResumed; });
  runFrames(60);
  frame(/*seconds=*/2);
  EXPECT_EQ(timesResumed, 0) << "only more than five seconds count as a pause";

  constexpr double hour = 3600e3;  // milliseconds
  device.startedAt += 8 * hour;    // simulates eight hours of standby
  EXPECT_LE(frame(), 1) << "the game clock shouldn't jump";
  frame();
  EXPECT_EQ(timesResumed, 1);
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

// Smooth and slow frames alternate in several patterns.
TEST_F(FrameLoopTest, gameClockStaysCloseToRealTimeDespiteUnevenFrames) {
  const auto secondsAheadOfDevice = [&] { return loop.clock.now() - device.milliseconds() / 1000; };
  const struct { int numSmooth, numSlow; } patterns[] = {{60, 10}, {40, 1}, {1, 1}, {3, 5}};
  for (const auto& [numSmooth, numSlow] : patterns) {
    const double aheadAtStart = secondsAheadOfDevice();
    for (int repetition = 0; repetition < 100; ++repetition) {
      for (int i = 0; i < numSmooth; ++i) {
        EXPECT_GT(frame(/*seconds=*/1 / 60.), 0.005) << "the game clock shouldn't stop";
      }
      for (int i = 0; i < numSlow; ++i) {
        EXPECT_GT(frame(/*seconds=*/0.2), 0.005) << "the game clock shouldn't stop";
      }
      ASSERT_NEAR(secondsAheadOfDevice(), aheadAtStart, 0.3)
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
  const auto listener = loop.enterFrame.add([&] { order += "frame "; });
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
    if (callsOfBrokenJob > 1) throw std::runtime_error("no job");
  });
  loop.task.event(/*delay=*/0.01, [&] { order += "event "; });

  frame();
  EXPECT_EQ(order, "tick frame update ") << "the game clock only advances at the end of the frame";
  frame();
  frame();
  EXPECT_EQ(order, "tick frame update tick frame update event tick frame ");
  EXPECT_EQ(callsOfBrokenJob, 1 + 3) << "when it was added, and in each frame";
  EXPECT_GT(loop.clock.now(), 1000) << "the errors shouldn't stop the game clock";
  for (const char* error : {"no tick", "no update", "no job"}) EXPECT_THAT(logged, HasSubstr(error));
}

TEST_F(FrameLoopTest, jobsWithoutANameAreNumbered) {
  EXPECT_EQ(loop.task.runEachFrame([] {}), "2_thread") << "the numbers begin with 2";
  EXPECT_EQ(loop.task.process([] {}, /*duration=*/1), "3_process");
  EXPECT_EQ(loop.task.process([] {}, /*duration=*/1), "4_process");
}

// Each job is called when it is added, and then in each frame until it ends.
TEST_F(FrameLoopTest, jobsEndDependingOnTheirReturnValue) {
  std::vector<std::string> callsByFrame{""};  // the first element contains the calls before the first frame
  loop.tick = [&] { callsByFrame.push_back(""); };
  const auto reportCall = [&](const char* job) { callsByFrame.back() += job; };

  loop.task.runEachFrame([&] { reportCall("endless "); });
  const auto reportProgress = [&](double progress) { reportCall(progress == 1 ? "complete " : "timed "); };
  loop.task.process(reportProgress, /*duration=*/0.05);
  const auto continues = [&] {
    reportCall("prolonged ");
    return true;
  };
  loop.task.process(continues, /*duration=*/0);
  const auto stops = [&] {
    reportCall("stopped ");
    return false;
  };
  loop.task.process(stops, /*duration=*/9);
  runFrames(4);

  EXPECT_THAT(callsByFrame,
              ElementsAre("endless timed prolonged stopped ", "endless timed prolonged ",
                          "endless timed prolonged ", "endless complete prolonged ", "endless prolonged "))
      << "a job continues after its duration if it returns true, and ends early if it returns false";
}

TEST_F(FrameLoopTest, eventIsCalledOnceEvenIfItThrows) {
  int calls = 0;
  loop.task.event(/*delay=*/0, [&] { ++calls; });
  EXPECT_EQ(calls, 1) << "without a delay it should be called immediately";

  loop.task.namedEvent("failing", /*delay=*/0.01, [&] {
    ++calls;
    throw std::runtime_error("no event");
  });
  frame();
  frame();
  EXPECT_EQ(calls, 1 + 1) << "each event should be called once";
  EXPECT_FALSE(loop.task.exists("failing"));
}

// Each job is called when it is added, and then in each frame.
TEST_F(FrameLoopTest, newJobReplacesTheOldOneOfItsName) {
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
  frame();
  EXPECT_EQ(calls, "first second second ");
}

TEST_F(FrameLoopTest, jobsAreStoppedAndPausedByName) {
  Task& task = loop.task;
  int calls = 0;
  task.namedProcess(
      "popup", [&] { ++calls; }, /*duration=*/1);

  EXPECT_TRUE(task.disable("popup"));
  frame();
  EXPECT_EQ(calls, 1) << "a disabled job shouldn't be called again";
  EXPECT_TRUE(task.exists("popup"));
  EXPECT_TRUE(task.enable("popup"));
  EXPECT_THROW(task.schedule("popup", /*time=*/0), runtime::AssertionError)
      << "only jobs without a duration can wait";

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
  frame();
  EXPECT_EQ(calls, 2) << "when it was added, and in this frame";
}

TEST_F(FrameLoopTest, frameLoopAllocatesNoMemory) {
  const auto listener = loop.enterFrame.add([] {});
  loop.task.runEachFrame([] {});
  loop.task.process([](double) { return true; }, /*duration=*/1);
  loop.registerUpdateable([] { return true; });
  const Language english(Language::english);
  runFrames(60);

  const int allocationsBefore = allocations;  // counts those of the whole program
  for (int i = 0; i < 60; ++i) {
    frame();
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
  clock.setGametime(1);
  EaseNumber number(clock, /*value=*/0, /*unitsPerSecond=*/10, easing::linear);
  number.setTarget(10);
  clock.advance(0.5);
  number.setTarget(20);
  EXPECT_DOUBLE_EQ(number.value(), 5 + (20 - 5) / 2.) << "halfway from 5, where it was, to 20";

  clock.advance(9);
  number.setTarget(30);
  EXPECT_EQ(number.value(), 30) << "the time of the previous motion had passed";
  number.setTarget(30.000001);
  EXPECT_TRUE(number.targetReached()) << "such a short way takes no time";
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

// The formulas of the curves, at a quarter or half of their duration
TEST(Easing, easingCurvesOvershootOscillateAndBounce) {
  using namespace easing;
  const double pi = std::acos(-1);
  constexpr double overshoot = 1.70158, larger = overshoot * 1.525;
  constexpr double period = 0.3, periodOfInout = 0.45;  // of the elastic curves' oscillation
  EXPECT_NEAR(back_in(0.25), 0.25 * 0.25 * ((overshoot + 1) * 0.25 - overshoot), 1e-6);
  EXPECT_NEAR(back_inout(0.25), 0.5 * 0.5 * ((larger + 1) * 0.5 - larger) / 2, 1e-6);
  EXPECT_NEAR(elastic_out(0.25), 1 - std::exp2(-10 * 0.25) * std::cos(2 * pi * 0.25 / period), 1e-6);
  EXPECT_NEAR(elastic_inout(0.25), std::exp2(-10 * 0.5) * std::cos(2 * pi * 0.5 / periodOfInout) / 2, 1e-6);
  EXPECT_NEAR(bounce_out(0.5), 0.75 + std::pow(2.75 * 0.5 - 1.5, 2), 1e-9)
      << "the first bounce is a parabola, whose lowest point is 0.75 at 1.5 / 2.75";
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
  constexpr double lo = 0, hi = 1;  // the curves aren't scaled
  EXPECT_EQ(ParametricEval(elastic_in, /*t=*/0.25, lo, hi, /*amplitude=*/0.5, /*period=*/0.3),
            elastic_in(0.25))
      << "smaller amplitudes count as 1";

  constexpr double amplitude = 3, period = 0.5;
  EXPECT_NEAR(ParametricEval(elastic_out, /*t=*/1e-9, lo, hi, amplitude, period), 0, 1e-6)
      << "larger amplitudes also start at 0";
  EXPECT_NEAR(ParametricEval(elastic_inout, /*t=*/0.5, lo, hi, amplitude, period), 0.5, 1e-6);
  EXPECT_GT(ParametricEval(elastic_out, /*t=*/0.1, lo, hi, amplitude, period), 2)
      << "an amplitude of 3 swings far beyond the end, 1";
}

}  // namespace
}  // namespace core
