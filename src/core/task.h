// Jobs that run over several frames or later, on the game clock. They have names, by which they can be
// replaced, found and stopped.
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

class Task {
 public:
  // A job is any function that returns nothing or a bool. The job of a process may take its progress, from 0
  // to 1. `Answer` is the returned value, or not set if the function returns nothing.
  using Answer = std::optional<bool>;
  class Job;

  Task(const GameClock& clock, runtime::Errors& errors) : clock_(clock), errors_(errors) {}

  // Called immediately, and after the delay once in each frame, until it returns false.
  std::string thread(Job job, double delay = 0);
  void namedThread(std::string name, Job job, double delay = 0);

  // Called immediately, and then once a frame with its progress. It ends when it returns false, or when its
  // progress is 1 and it doesn't return true.
  std::string process(Job job, double duration, double delay = 0);
  void namedProcess(std::string name, Job job, double duration, double delay = 0);

  // Called once, after the delay; without one immediately.
  std::string event(double delay, Job job);
  void namedEvent(std::string name, double delay, Job job);

  // These return false if there is no such job. A new job replaces one of the same name.
  bool exists(std::string_view name) const;
  bool schedule(std::string_view name, double time);  // sets when a thread continues, on the game clock
  bool enable(std::string_view name);
  bool disable(std::string_view name);  // keeps the job, but doesn't call it
  bool stop(std::string_view name);     // it is never called again

  void executeAll();  // called by the frame loop; calls all jobs that are due
  void discardAll();

  class Job {
   public:
    template <class Call>
    requires(!std::is_same_v<std::remove_cvref_t<Call>, Job>) Job(Call call)
        : call_([call = std::move(call)](double progress) mutable -> Answer {
            if constexpr (std::is_invocable_v<Call&, double>) {
              return answer([&] { return call(progress); });
            } else {
              return answer(call);
            }
          }) {}
    Answer operator()(double progress) const { return call_(progress); }

   private:
    template <class Call>
    static Answer answer(Call&& call) {
      if constexpr (std::is_void_v<decltype(call())>) {
        call();
        return {};
      } else {
        return call();
      }
    }
    std::function<Answer(double)> call_;
  };

 private:
  struct Entry;
  void add(std::string name, Job job, double delay, std::optional<double> duration, bool once);
  void run(Entry& entry);
  std::string newName(const char* kind) { return std::to_string(++names_) + kind; }
  Entry* find(std::string_view name) const;

  const GameClock& clock_;
  runtime::Errors& errors_;
  std::vector<std::shared_ptr<Entry>> jobs_;
  std::uint32_t names_ = 1;
};

}  // namespace core
