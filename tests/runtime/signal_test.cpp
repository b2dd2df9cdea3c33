/*
 * Checks how a signal calls its listeners: in which order, what a listener may change while a
 * dispatch runs, and where the errors that it throws end up. The fixture writes log lines and the
 * listeners' words into the same list, `notes`, so that one expectation shows calls and reported
 * errors in their common order. A listener's error passes from `dispatch` to `errors`, which logs
 * it and calls the handler if a test has set one.
 */
#include "runtime/signal.h"

#include <gmock/gmock.h>

#include "runtime/stack_trace.h"

namespace runtime {

using testing::ElementsAre;

struct SignalTest : testing::Test {
  SignalTest() {
    // All members exist when the constructor's body runs, so the sink may use `notes` although it
    // is declared last.
    log.sink = [this](const std::string& line) { notes.push_back(line); };
  }
  // The listener gets its own copy of `word`. The parameter may refer to a temporary string made
  // from a literal, which is gone by the time of the dispatch.
  auto note(const std::string& word) {
    return [this, word] { notes.push_back(word); };
  }

  // Must stay before `errors`, which is initialised with it.
  Log log;
  Errors errors{log};
  Signal<> signal;
  std::vector<std::string> notes;
};

TEST_F(SignalTest, ListenersAreCalledByPriorityThenRegistrationDespiteErrors) {
  const Listener first = signal.add(note("first"));
  const Listener failing = signal.add([] { throw std::runtime_error("no card"); });
  const Listener second = signal.add(note("second"));
  // Listeners without an explicit priority come between 1 and -1.
  const Listener important = signal.add(note("important"), /*priority=*/1);
  const Listener unimportant = signal.add(note("unimportant"), /*priority=*/-1);

  signal.dispatch(errors);
  EXPECT_THAT(notes, ElementsAre("important", "first", "Error: no card", "second", "unimportant"));
}

TEST_F(SignalTest, ListenersMayBeAddedAndRemovedDuringADispatch) {
  Listener first, second, late;
  first = signal.add([&] {
    first.remove();
    second.remove();
    late = signal.add(note("late"));
    notes.push_back("first");
  });
  second = signal.add(note("second"));

  signal.dispatch(errors);
  EXPECT_THAT(notes, ElementsAre("first")) << "the late listener should only be called in the next dispatch";
  // `notes` isn't cleared between the dispatches, so "first" is still from the previous one. This
  // one adds just "late".
  signal.dispatch(errors);
  EXPECT_THAT(notes, ElementsAre("first", "late"));
}

TEST_F(SignalTest, CapturesOfARemovedListenerExistUntilItReturns) {
  const auto captured = std::make_shared<int>();
  long ownersDuringTheCall = 0;
  Listener listener, late;
  // The listener owns a copy of the pointer, so the use count shows whether its captures still
  // exist: 2 with them, 1 without.
  listener = signal.add([&, captured] {
    listener.remove();
    late = signal.add(note("late"));  // changes the signal's list of listeners
    ownersDuringTheCall = captured.use_count();
  });

  signal.dispatch(errors);
  EXPECT_EQ(ownersDuringTheCall, 2) << "this test and the running listener";
  EXPECT_EQ(captured.use_count(), 1) << "only this test";
}

TEST_F(SignalTest, SignalMayBeDestroyedDuringItsDispatchAndBeforeItsListeners) {
  auto events = std::make_unique<Events>(errors);
  const Listener destroying = events->on("end", [&] { events.reset(); });
  Listener next = events->on("end", note("next"));

  events->dispatch("end");
  EXPECT_THAT(notes, ElementsAre("next")) << "the next listener should still be called";
  next.remove();  // would crash if it used the destroyed signal
}

TEST_F(SignalTest, EventWithoutListenersIsIgnored) {
  Events events(errors);
  const Listener other = events.on("end", note("end"));
  EXPECT_NO_THROW(events.dispatch("event without listeners"));
  EXPECT_THAT(notes, ElementsAre()) << "listeners of other events shouldn't be called";
}

TEST_F(SignalTest, FailedAssertionWithoutATextIsReportedAsNull) {
  const Listener failing = signal.add([] { ASSERT(1 > 2); });
  signal.dispatch(errors);
  EXPECT_THAT(notes, ElementsAre("Error: ASSERT failed: null"));
}

// The log counts an error's repeats, but only mentions the 10th, the 100th and so on.
TEST_F(SignalTest, OnlySomeRepeatsOfAnErrorAreLogged) {
  const Listener failing = signal.add([] { ASSERT(1 > 2, "no card"); });
  int handledErrors = 0;
  errors.handler = [&](const std::string&) { ++handledErrors; };

  // The 1st error is logged in full and the 10th with its count. The others are just counted, so
  // 12 errors make two lines.
  for (int i = 0; i < 12; ++i) signal.dispatch(errors);
  EXPECT_THAT(notes,
              ElementsAre("Error: ASSERT failed: no card", "Error, 10 times so far: ASSERT failed: no card"));
  EXPECT_EQ(handledErrors, 12) << "the handler gets every error";
}

TEST_F(SignalTest, ErrorHandlerGetsAStackTrace) {
  const Listener failing = signal.add([] { ASSERT(1 > 2, "no card"); });
  std::string trace;  // a function in each line
  errors.handler = [&](const std::string&) { trace = traceOfCurrentError(); };
  signal.dispatch(errors);
  // The name ends at the bracket, so the function's parameters don't matter.
  EXPECT_THAT(trace, testing::HasSubstr("runtime::Listeners::dispatch("))
      << "this function has called the listener";
}

// The handler is called by a `noexcept` function. So if its error weren't caught, it would end the program.
TEST_F(SignalTest, ErrorOfTheErrorHandlerIsIgnored) {
  const Listener failing = signal.add([] { throw std::runtime_error("no card"); });
  // Throws a string literal, so catching `std::exception` wouldn't be enough.
  errors.handler = [](const std::string&) { throw "the handler fails, too"; };
  signal.dispatch(errors);
}

}  // namespace runtime
