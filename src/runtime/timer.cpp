#include "runtime/timer.h"

#include <algorithm>
#include <utility>

namespace runtime {

static constexpr double longestStep = 250;  // milliseconds by which the time advances per turn at most
static constexpr double shortestDelay = 1;  // milliseconds between two ticks of a timer at least

// The state that a timer shares with the loop, since the timer may be destroyed during its own tick.
struct Timers::Entry {
  Timer* timer;  // null after the timer has been destroyed
  bool isRunning = false;
  double dueAt = 0;
  std::uint64_t startNumber = 0;  // number of timers that had been started before; set by each `start`

  // Of two timers that are due at the same time, the one that was started first ticks first.
  bool ticksBefore(const Entry& other) const {
    if (dueAt != other.dueAt) return dueAt < other.dueAt;
    return startNumber < other.startNumber;
  }
};

Timers::Timers(const Clock& clock, Errors& errors)
    : clock_(clock), errors_(errors), lastClockTime_(clock.milliseconds()) {}

Timers::~Timers() = default;

double Timers::now() const {
  if (dueTime_) return *dueTime_;
  // After a long pause, the next turn continues as if it had been short.
  const double timePassed = clock_.milliseconds() - lastClockTime_;
  return turnTime_ + std::min(timePassed, longestStep);
}

void Timers::beginTurn() { numStartsBeforeTurn_ = numStarts_; }

void Timers::turn() {
  const double clockTime = clock_.milliseconds();
  const double timePassed = clockTime - lastClockTime_;
  lastClockTime_ = clockTime;
  turnTime_ += std::min(timePassed, longestStep);  // after a long pause, the time advances only a little

  if (!numStartsBeforeTurn_) beginTurn();  // loops without input needn't call it
  // Timers that were started later only tick from the next turn on.
  const std::uint64_t numStartsBeforeTurn = *std::exchange(numStartsBeforeTurn_, std::nullopt);

  // A tick may run the loop itself. That turn advances `turnTime_`, and ends inside of this tick.
  const double turnTime = turnTime_;
  const std::optional<double> dueTimeOfOuterTick = dueTime_;
  while (const std::shared_ptr<Entry> entry = nextDue(turnTime, numStartsBeforeTurn)) {
    dueTime_ = entry->dueAt;
    tick(*entry);
  }
  dueTime_ = dueTimeOfOuterTick;
}

// Returns the timer that ticks next, or null if no other is due. Timers started during this turn aren't due.
std::shared_ptr<Timers::Entry> Timers::nextDue(double turnTime, std::uint64_t numStartsBeforeTurn) const {
  std::shared_ptr<Entry> next;
  for (const auto& entry : running_) {
    const bool wasStartedBeforeTurn = entry->startNumber < numStartsBeforeTurn;
    const bool isDue = wasStartedBeforeTurn && entry->dueAt <= turnTime;
    if (!isDue) continue;
    if (!next || entry->ticksBefore(*next)) next = entry;
  }
  return next;
}

// Calls the functions of a due timer. They may destroy the timer or start it again, but the entry stays.
void Timers::tick(Entry& entry) {
  Timer& timer = *entry.timer;
  ++timer.count_;
  const bool isLastTick = timer.repeatCount > 0 && timer.count_ >= timer.repeatCount;
  if (isLastTick) {
    timer.stop();
  } else {
    const bool isLongEnough = timer.delay > shortestDelay;
    entry.dueAt += isLongEnough ? timer.delay : shortestDelay;
  }

  const std::uint64_t startNumberBefore = entry.startNumber;  // only `Timer::start` changes it
  const auto onTick = timer.tick;  // copied like the completion, because the call may destroy the timer
  if (onTick) errors_.guard(onTick);

  const bool isDestroyed = entry.timer == nullptr;  // set by the timer's destructor
  const bool wasStartedAgain = entry.startNumber != startNumberBefore;
  if (!isLastTick || isDestroyed || wasStartedAgain) return;
  const auto onCompletion = timer.completion;
  if (onCompletion) errors_.guard(onCompletion);
}

Timer::Timer(Timers& timers, double delay, int repeatCount, Function tick, Function completion)
    : delay(delay),
      repeatCount(repeatCount),
      tick(std::move(tick)),
      completion(std::move(completion)),
      timers_(timers),
      entry_(std::make_shared<Timers::Entry>(Timers::Entry{this})) {}

Timer::~Timer() {
  stop();
  entry_->timer = nullptr;  // for `Timers::tick`, which may be running
}

void Timer::start() {
  if (entry_->isRunning) return;
  const double validDelay = delay > 0 ? delay : 0;  // it may be negative or not a number
  const double dueAt = timers_.now() + validDelay;
  *entry_ = {.timer = this, .isRunning = true, .dueAt = dueAt, .startNumber = timers_.numStarts_};
  ++timers_.numStarts_;
  timers_.running_.push_back(entry_);
}

void Timer::stop() {
  if (!entry_->isRunning) return;
  entry_->isRunning = false;
  std::erase(timers_.running_, entry_);
}

void Timer::reset() {
  stop();
  count_ = 0;
}

bool Timer::running() const { return entry_->isRunning; }

DelayedCall::DelayedCall(Timers& timers, double delay, std::function<void()> call)
    : timer_(std::make_unique<Timer>(timers, delay, /*repeatCount=*/1, std::move(call))) {
  timer_->start();
}

void DelayedCalls::after(double delay, std::function<void()> call) {
  const auto hasEnded = [](const DelayedCall& oldCall) { return !oldCall.pending(); };
  std::erase_if(calls_, hasEnded);  // so that the list doesn't grow forever
  calls_.emplace_back(timers_, delay, std::move(call));
}

void DelayedCalls::clear() {
  // Removed from `calls_` first, because destroying the calls may call `clear` again.
  std::vector<DelayedCall> canceledCalls;
  canceledCalls.swap(calls_);
}

}  // namespace runtime
