#include "runtime/timer.h"

#include <algorithm>

namespace runtime {

static constexpr double longestStep = 250, shortestDelay = 1;

// The state that a timer shares with the loop, since the timer may be destroyed during its own tick.
struct Timers::Entry {
  Timer* timer;  // null after the timer has been destroyed
  bool running = false;
  double due = 0;
  std::uint64_t start = 0;
};

Timers::Timers(const Clock& clock, Errors& errors)
    : clock_(clock), errors_(errors), lastReading_(clock.milliseconds()) {}

Timers::~Timers() = default;

double Timers::now() const {
  return ticking_ ? now_ : now_ + std::min(clock_.milliseconds() - lastReading_, longestStep);
}

void Timers::beginTurn() { waiting_ = starts_; }

void Timers::turn() {
  const double reading = clock_.milliseconds();
  const double end = now_ + std::min(reading - lastReading_, longestStep);
  const std::uint64_t waiting = std::min(waiting_, starts_);
  lastReading_ = reading;
  ticking_ = true;
  while (true) {
    std::shared_ptr<Entry> next;
    for (const auto& entry : running_) {
      if (entry->start >= waiting || entry->due > end) continue;
      if (!next || entry->due < next->due || (entry->due == next->due && entry->start < next->start)) {
        next = entry;
      }
    }
    if (!next) break;
    fire(*next);
  }
  ticking_ = false;
  now_ = end;
  waiting_ = noneWaits;
}

void Timers::fire(Entry& entry) {
  Timer& timer = *entry.timer;
  const std::uint64_t start = entry.start;
  now_ = entry.due;
  ++timer.count_;
  const bool last = timer.repeatCount > 0 && timer.count_ >= timer.repeatCount;
  if (last) {
    timer.stop();
  } else {
    entry.due += timer.delay > shortestDelay ? timer.delay : shortestDelay;
  }
  // Copies the callbacks, because they may destroy the timer.
  if (const auto tick = timer.tick) errors_.guard(tick);
  if (!last || !entry.timer || entry.start != start) return;
  if (const auto completion = timer.completion) errors_.guard(completion);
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
  entry_->timer = nullptr;
}

void Timer::start() {
  if (entry_->running) return;
  *entry_ = {this, true, timers_.now() + (delay > 0 ? delay : 0), timers_.starts_++};
  timers_.running_.push_back(entry_);
}

void Timer::stop() {
  if (!entry_->running) return;
  entry_->running = false;
  std::erase(timers_.running_, entry_);
}

void Timer::reset() {
  stop();
  count_ = 0;
}

bool Timer::running() const { return entry_->running; }

DelayedCall::DelayedCall(Timers& timers, double delay, std::function<void()> call)
    : timer_(std::make_unique<Timer>(timers, delay, 1, std::move(call))) {
  timer_->start();
}

void DelayedCalls::after(double delay, std::function<void()> call) {
  std::erase_if(calls_, [](const DelayedCall& other) { return !other.pending(); });
  calls_.emplace_back(timers_, delay, std::move(call));
}

void DelayedCalls::clear() {
  // Removed from `calls_` first, because destroying the calls may call `clear` again.
  std::vector<DelayedCall> ended;
  ended.swap(calls_);
}

}  // namespace runtime
