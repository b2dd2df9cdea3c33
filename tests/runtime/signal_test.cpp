#include "runtime/signal.h"

#include <gmock/gmock.h>

#include "runtime/stack_trace.h"

namespace runtime {

using testing::ElementsAre;

struct SignalTest : testing::Test {
  SignalTest() {
    log.sink = [this](const std::string& line) { notes.push_back(line); };
  }
  auto note(const std::string& word) {
    return [this, word] { notes.push_back(word); };
  }

  Log log;
  Errors errors{log};
  Signal<> signal;
  std::vector<std::string> notes;
};

TEST_F(SignalTest, ListenersAreCalledByPriorityThenRegistrationDespiteErrors) {
  const Listener a = signal.add(note("a")), failing = signal.add([] { ASSERT(false); });
  const Listener c = signal.add(note("c"));
  const Listener d = signal.add(note("d"), /*priority=*/1), e = signal.add(note("e"), /*priority=*/-1);
  signal.dispatch(errors);
  EXPECT_THAT(notes, ElementsAre("d", "a", "Error: ASSERT failed: null", "c", "e"));
}

TEST_F(SignalTest, ListenersMayBeAddedAndRemovedDuringADispatch) {
  Listener first, second, late;
  const std::shared_ptr<int> captured = std::make_shared<int>();
  first = signal.add([&, captured] {
    first.remove();
    second.remove();
    late = signal.add(note("late"));
    // The listener has been removed, but its captures exist as long as it runs.
    notes.push_back("first " + std::to_string(captured.use_count()));
  });
  second = signal.add(note("second"));
  signal.dispatch(errors);
  EXPECT_THAT(notes, ElementsAre("first 2"))
      << "2 is the number of owners: this test and the running listener";
  EXPECT_EQ(captured.use_count(), 1) << "the removed listener's captures are destroyed after its return";
  signal.dispatch(errors);
  EXPECT_THAT(notes, ElementsAre("first 2", "late"));
}

TEST_F(SignalTest, SignalMayBeDestroyedDuringItsDispatchAndBeforeItsListeners) {
  auto events = std::make_unique<Events>(errors);
  const Listener destroying = events->on("end", [&] { events.reset(); });
  Listener after = events->on("end", note("after"));
  events->dispatch("event without listeners");
  events->dispatch("end");
  EXPECT_THAT(notes, ElementsAre("after"));
}

TEST_F(SignalTest, RepeatedErrorsAreLoggedOnceAndCounted) {
  const Listener failing = signal.add([] { ASSERT(1 > 2, "no card"); });
  int handledErrors = 0;
  errors.handler = [&](const std::string&) { ++handledErrors; };
  for (int i = 0; i < 12; ++i) signal.dispatch(errors);
  EXPECT_THAT(notes,
              ElementsAre("Error: ASSERT failed: no card", "Error, 10 times so far: ASSERT failed: no card"));
  EXPECT_EQ(handledErrors, 12) << "the handler gets every error";
}

TEST_F(SignalTest, ErrorHandlerGetsAStackTraceAndMayThrow) {
  const Listener failing = signal.add([] { ASSERT(1 > 2, "no card"); });
  std::string trace;
  errors.handler = [&](const std::string&) { trace = traceOfCurrentError(); };
  signal.dispatch(errors);
  EXPECT_THAT(trace, testing::HasSubstr("runtime::assertionFailed(char const*)\n"));
  errors.handler = [](const std::string&) { throw 1; };
  signal.dispatch(errors);  // would end the program if the handler's error weren't ignored
}

}  // namespace runtime
