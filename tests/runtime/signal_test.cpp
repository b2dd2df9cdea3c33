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
  const Listener a = signal.add(note("a")), b = signal.add([] { ASSERT(false); });
  const Listener c = signal.add(note("c")), d = signal.add(note("d"), 1), e = signal.add(note("e"), -1);
  signal.dispatch(errors);
  EXPECT_THAT(notes, ElementsAre("d", "a", "Error: ASSERT failed: null", "c", "e"));
}

TEST_F(SignalTest, ListenersMayBeAddedAndRemovedDuringADispatch) {
  Listener first, second, late;
  const std::shared_ptr<int> held = std::make_shared<int>();
  first = signal.add([&, held] {
    first.remove();
    second.remove();
    late = signal.add(note("late"));
    // The listener has been removed, but its captures exist as long as it runs.
    notes.push_back("first " + std::to_string(held.use_count()));
  });
  second = signal.add(note("second"));
  signal.dispatch(errors);
  EXPECT_THAT(notes, ElementsAre("first 2"));
  EXPECT_EQ(held.use_count(), 1);  // the removed listener's captures were destroyed after its return
  signal.dispatch(errors);
  EXPECT_THAT(notes, ElementsAre("first 2", "late"));
}

TEST_F(SignalTest, SignalMayBeDestroyedDuringItsDispatchAndBeforeItsListeners) {
  auto events = std::make_unique<Events>(errors);
  const Listener end = events->on("end", [&] { events.reset(); });
  Listener after = events->on("end", note("after"));
  events->dispatch("unheard");
  events->dispatch("end");
  EXPECT_THAT(notes, ElementsAre("after"));
}

TEST_F(SignalTest, RepeatedErrorsAreLoggedOnceAndCounted) {
  const Listener listener = signal.add([] { ASSERT(1 > 2, "no card"); });
  int reports = 0;
  errors.handler = [&](const std::string&) { ++reports; };
  for (int i = 0; i < 12; ++i) signal.dispatch(errors);
  EXPECT_THAT(notes,
              ElementsAre("Error: ASSERT failed: no card", "Error, 10 times so far: ASSERT failed: no card"));
  EXPECT_EQ(reports, 12) << "the handler gets every error";
  std::string trace;
  errors.handler = [&](const std::string&) { trace = traceOfCurrentError(); };
  signal.dispatch(errors);
  EXPECT_THAT(trace, testing::HasSubstr("runtime::assertionFailed(char const*)\n"));
  errors.handler = [](const std::string&) { throw 1; };  // an error in the error handler is ignored
  signal.dispatch(errors);
}

}  // namespace runtime
