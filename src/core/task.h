// Jobs that are called in every frame for some time, or once after a delay. Times are measured on the game
// clock. Each job has a name, by which it can be replaced, found and stopped.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "core/game_clock.h"
#include "runtime/log.h"

namespace core {

// A function that is called by a `Task`. It may have a parameter for the progress of a process, from 0 to 1,
// and may return a bool.
class Job {
 public:
  using Answer = std::optional<bool>;  // not set if the function returns nothing

  template <class Call>
  requires(!std::is_same_v<std::remove_cvref_t<Call>, Job>) Job(Call call)
      : call_([call = std::move(call)](double progress) mutable -> Answer {
          if constexpr (std::is_invocable_v<Call&, double>) {
            return answerOf([&] { return call(progress); });
          } else {
            return answerOf(call);
          }
        }) {}
  Answer operator()(double progress) const { return call_(progress); }

 private:
  // Calls the function, and returns its value if it has one.
  template <class Call>
  static Answer answerOf(Call&& call) {
    constexpr bool returnsNothing = std::is_void_v<decltype(call())>;
    if constexpr (returnsNothing) {
      call();
      return {};
    } else {
      return call();
    }
  }

  std::function<Answer(double)> call_;
};

// Keeps all jobs, and calls those that are due.
class Task {
 public:
  Task(const GameClock& clock, runtime::Errors& errors) : clock_(clock), errors_(errors) {}

  // Calls the job immediately, and after the delay once in each frame, until it returns false.
  std::string runEachFrame(Job job, double delay = 0);
  void runNamedEachFrame(std::string name, Job job, double delay = 0);

  // Calls the job immediately, and after the delay once in each frame with its progress from 0 to 1. It ends
  // when the job returns false. At progress 1 it also ends, unless the job returns true.
  std::string process(Job job, double duration, double delay = 0);
  void namedProcess(std::string name, Job job, double duration, double delay = 0);

  // Calls the job once: after the delay, or immediately if that is 0.
  std::string event(double delay, Job job);
  void namedEvent(std::string name, double delay, Job job);

  // These return false if there is no job of this name. A new job replaces an existing one of the same name.
  bool exists(std::string_view name) const;
  // Sets the time on the game clock at which a job of `runEachFrame` continues.
  bool schedule(std::string_view name, double time);
  bool enable(std::string_view name);
  bool disable(std::string_view name);  // keeps the job, but doesn't call it until `enable`
  bool stop(std::string_view name);     // removes the job; it is never called again

  void executeAll();  // called by the frame loop; calls all jobs that are due
  void discardAll();

 private:
  struct Entry;
  enum class Kind { eachFrame, process, event };
  void add(std::string name, Kind kind, Job job, double delay, double duration = 0);
  void run(Entry& entry);
  std::string newName(const char* kind) { return std::to_string(++lastNumber_) + kind; }  // such as "5_event"
  Entry* find(std::string_view name) const;

  const GameClock& clock_;
  runtime::Errors& errors_;
  std::vector<std::shared_ptr<Entry>> jobs_;
  std::uint32_t lastNumber_ = 1;  // in the names of jobs that have no name of their own
};

}  // namespace core
