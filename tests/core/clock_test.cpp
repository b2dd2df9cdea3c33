#include <gtest/gtest.h>

#include <cmath>

#include "allocations.h"
#include "core/easing.h"
#include "core/frame_loop.h"
#include "core/language.h"

namespace core {
namespace {

// A frame loop whose clock was just set to 1000 s. Tests choose the length of its frames.
class FrameLoopTest : public testing::Test {
 protected:
  FrameLoopTest() {
    log.sink = [this](const std::string& line) { logged += line; };
    loop.clock.setGametime(1000);
  }
  double frame(double seconds = 1 / 30.) {
    const double before = loop.clock.now();
    device.advance(seconds * 1000);
    loop.frame();
    return loop.clock.now() - before;
  }

  runtime::ManualClock device;
  runtime::Log log;
  runtime::Errors errors{log};
  std::string logged;
  FrameLoop loop{device, errors};
};

TEST_F(FrameLoopTest, gameClockIsSmoothDespiteStallsAndSmallCorrections) {
  EXPECT_EQ(loop.lastFrameTime(), 1);
  for (int i = 0; i < 60; ++i) frame();
  EXPECT_NEAR(frame(), 1 / 30., 1e-9);
  EXPECT_EQ(frame(5), 1) << "a stall counts as one second";
  for (const double smoothed : {0.293, 0.177, 0.132}) {
    frame();
    EXPECT_NEAR(loop.lastFrameTime(), smoothed, 0.001);
  }
  for (int i = 0; i < 100; ++i) frame();
  EXPECT_NEAR(frame(), 1 / 30., 1e-4);

  device.startedAt -= 3600e3;  // simulates a change of the device's clock
  frame();
  EXPECT_NEAR(loop.lastFrameTime(), 1 / 30., 0.003);

  int resumed = 0;
  const auto listener = loop.resumed.add([&] { ++resumed; });
  frame(2);
  EXPECT_EQ(resumed, 0);
  device.startedAt += 8 * 3600e3;  // simulates eight hours of standby
  EXPECT_LE(frame(), 1);
  frame();
  EXPECT_EQ(resumed, 1);

  loop.clock.setGametime(1000);
  loop.clock.adjustGametime(1000.9);
  EXPECT_EQ(loop.clock.now(), 1000);
  loop.clock.adjustGametime(std::nan(""));
  EXPECT_EQ(loop.clock.now(), 1000);
  loop.clock.adjustGametime(999);
  EXPECT_EQ(loop.clock.now(), 999);
}

TEST_F(FrameLoopTest, gameClockStaysCloseToRealTimeDespiteUnevenFrames) {
  for (const auto& [smooth, rough] : {std::pair(60, 10), {40, 1}, {1, 1}, {3, 5}}) {
    const double ahead = loop.clock.now() - device.milliseconds() / 1000;
    for (int times = 0; times < 100; ++times) {
      for (int i = 0; i < smooth; ++i) EXPECT_GT(frame(1 / 60.), 0.005);
      for (int i = 0; i < rough; ++i) EXPECT_GT(frame(0.2), 0.005);
      ASSERT_NEAR(loop.clock.now() - device.milliseconds() / 1000, ahead, 0.3) << smooth << "/" << rough;
    }
  }
}

TEST_F(FrameLoopTest, frameCallsTheRemainingCallbacksInOrderAfterAnError) {
  std::string order;
  loop.tick = [&] {
    order += "tick ";
    throw std::runtime_error("no tick");
  };
  const auto first = loop.enterFrame.add([&] { order += "frame "; });
  loop.registerUpdateable([&]() -> bool { throw std::runtime_error("no update"); });
  int updates = 0;
  loop.registerUpdateable([&] {
    order += "update ";
    return ++updates < 2;
  });
  int calls = 0;
  loop.task.runNamedEachFrame("broken", [&] {
    if (++calls > 1) throw std::runtime_error("no job");
  });
  loop.task.event(0.01, [&] { order += "event "; });
  frame();
  EXPECT_EQ(order, "tick frame update ");
  frame();
  frame();
  EXPECT_EQ(order, "tick frame update tick frame update event tick frame ");
  EXPECT_EQ(calls, 4);
  EXPECT_GT(loop.clock.now(), 1000);
  for (const char* error : {"no tick", "no update", "no job"})
    EXPECT_NE(logged.find(error), std::string::npos);
}

TEST_F(FrameLoopTest, jobsEndDependingOnTheirReturnValue) {
  Task& task = loop.task;
  std::string heard;
  EXPECT_EQ(task.runEachFrame([&] { heard += "t"; }), "2_thread");
  EXPECT_EQ(task.process([&](double progress) { heard += progress == 1 ? "P" : "p"; }, 0.05), "3_process");
  EXPECT_EQ(task.process(
                [&] {
                  heard += "q";
                  return true;
                },
                0),
            "4_process")
      << "the process continues after its end, since it returns true";
  task.process(
      [&] {
        heard += "r";
        return false;
      },
      9);
  EXPECT_EQ(heard, "tpqr") << "each job was called immediately";
  loop.tick = [&] { heard += " "; };
  frame();
  frame();
  frame();
  frame();
  EXPECT_EQ(heard, "tpqr tpq tpq tPq tq");

  task.event(0, [&] { heard = "now"; });
  EXPECT_EQ(heard, "now");
  task.namedEvent("failing", 0.01, [&] {
    heard = "once";
    throw std::runtime_error("no event");
  });
  frame();
  frame();
  EXPECT_EQ(heard.substr(0, 4), "once");
  EXPECT_FALSE(task.exists("failing"));
}

TEST_F(FrameLoopTest, jobsAreReplacedStoppedAndPausedByName) {
  Task& task = loop.task;
  std::string heard;
  task.namedProcess(
      "popup",
      [&](double progress) {
        heard += 'a';
        if (progress == 1)
          task.namedProcess(
              "popup", [&](double) { heard += 'b'; }, 1);
      },
      0);
  EXPECT_EQ(heard, "ab");
  frame();
  EXPECT_EQ(heard, "abb") << "the new job continues under the old name";
  EXPECT_TRUE(task.disable("popup"));
  frame();
  EXPECT_EQ(heard, "abb");
  EXPECT_TRUE(task.exists("popup"));
  EXPECT_TRUE(task.enable("popup"));
  EXPECT_THROW(task.schedule("popup", 0), runtime::AssertionError);
  EXPECT_TRUE(task.stop("popup"));
  EXPECT_FALSE(task.exists("popup"));
  EXPECT_FALSE(task.stop("popup"));

  task.runNamedEachFrame(
      "later", [&] { heard += 'c'; }, 5);
  task.schedule("later", loop.clock.now());
  frame();
  EXPECT_EQ(heard, "abbcc");
}

TEST_F(FrameLoopTest, frameLoopAllocatesNoMemory) {
  const auto listener = loop.enterFrame.add([] {});
  loop.task.runEachFrame([] {});
  loop.task.process([](double) { return true; }, 1);
  loop.registerUpdateable([] { return true; });
  const Language english(Language::english);
  for (int i = 0; i < 60; ++i) frame();
  const int before = allocations;
  for (int i = 0; i < 60; ++i) {
    frame();
    english.tr("Играть", "Play");
  }
  EXPECT_EQ(allocations, before);
}

TEST(EaseNumber, easedNumberKeepsItsProgressWhenItsTargetChanges) {
  GameClock clock;
  clock.setGametime(0);
  EaseNumber number(clock, 0, 10);
  number.setTarget(10);
  clock.advance(0.5);
  EXPECT_DOUBLE_EQ(number.value(), 8.75);
  EXPECT_FALSE(number.targetReached());
  clock.advance(0.5);
  EXPECT_EQ(number.value(), 10);
  EXPECT_TRUE(number.targetReached());

  EaseNumber steady(clock, 0, 10, easing::linear);
  steady.setTarget(10);
  clock.advance(0.5);
  steady.setTarget(20);
  EXPECT_DOUBLE_EQ(steady.value(), 12.5) << "half of the motion still counts as passed";
  clock.advance(9);
  steady.setTarget(30);
  EXPECT_EQ(steady.value(), 30) << "the time of the previous motion had passed";
  steady.setTarget(30.000001);
  EXPECT_TRUE(steady.targetReached());

  steady.setInstant(5);
  steady.setValue(25);
  EXPECT_EQ(steady.toString(), "[EaseNumber 10.5, 25, 5, 2, 10]");
  clock.advance(1);
  EXPECT_EQ(steady.value(), 15) << "the number returns to its target";
  clock.advance(1);
  EXPECT_EQ(steady.value(), 5);
}

TEST(Easing, easingCurvesRunFromZeroToOne) {
  using namespace easing;
  constexpr Curve curves[][3] = {
      {quad_in, quad_out, quad_inout},       {cubic_in, cubic_out, cubic_inout},
      {quart_in, quart_out, quart_inout},    {quint_in, quint_out, quint_inout},
      {sine_in, sine_out, sine_inout},       {circ_in, circ_out, circ_inout},
      {back_in, back_out, back_inout},       {elastic_in, elastic_out, elastic_inout},
      {bounce_in, bounce_out, bounce_inout}, {expo_in, expo_out, expo_inout}};
  for (const auto& family : curves) {
    for (const Curve curve : family) {
      EXPECT_NEAR(curve(0), 0, 1e-12);
      EXPECT_NEAR(curve(1), curve == expo_in ? 0.999 : 1, 1e-12);
    }
    EXPECT_NEAR(family[2](0.5), 0.5, 1e-9);
  }
  // The "in", "out" and "inout" curves at a quarter or half of their duration
  EXPECT_NEAR(back_in(0.25), -0.0641366, 1e-6);
  EXPECT_NEAR(back_inout(0.25), -0.0996818, 1e-6);
  EXPECT_NEAR(elastic_out(0.25), 0.9116117, 1e-6);
  EXPECT_NEAR(elastic_inout(0.25), 0.0119694, 1e-6);
  EXPECT_NEAR(bounce_out(0.5), 0.765625, 1e-9);
  EXPECT_EQ(Eval(cubic_out, 0.5, 10, 20), 18.75);

  EXPECT_EQ(ParametricEval(back_in, 0.5, 10, 20, 0), 11.25) << "without overshoot a cubic curve";
  EXPECT_EQ(ParametricEval(elastic_in, 0.25, 0, 1, 0.5, 0.3), elastic_in(0.25))
      << "smaller amplitudes count as 1";
  EXPECT_NEAR(ParametricEval(elastic_out, 1e-9, 0, 1, 3, 0.5), 0, 1e-6)
      << "larger amplitudes also start at 0";
  EXPECT_NEAR(ParametricEval(elastic_inout, 0.5, 0, 1, 3, 0.5), 0.5, 1e-6);
  EXPECT_GT(ParametricEval(elastic_out, 0.1, 0, 1, 3, 0.5), 2);
}

}  // namespace
}  // namespace core
