#include "core/task.h"

#include <algorithm>

namespace core {

struct Task::Entry {
  std::string name;
  Kind kind;
  Job job;
  double delay;     // in seconds
  double start;     // on the game clock, in seconds
  double duration;  // of a process, in seconds
  enum { active, disabled, stopped } state = active;
};

// Adds a job, and calls it immediately unless it is an event with a delay.
void Task::add(std::string name, Kind kind, Job job, double delay, double duration) {
  stop(name);  // a new job replaces the old one of the same name
  const double start = clock_.now() + delay;
  const auto entry = std::make_shared<Entry>(Entry{.name = std::move(name),
                                                   .kind = kind,
                                                   .job = std::move(job),
                                                   .delay = delay,
                                                   .start = start,
                                                   .duration = duration});
  jobs_.push_back(entry);

  const bool isDue = clock_.now() >= start;
  // Jobs that run in each frame are called now even if they have a delay. So an animated object already has
  // its first position while the animation waits.
  if (isDue || kind != Kind::event) run(*entry);
}

// Calls the job, and marks it as stopped if this was its last call.
void Task::run(Entry& entry) {
  if (entry.kind == Kind::event) entry.state = Entry::stopped;  // set before the call, which may throw
  const bool isProcess = entry.kind == Kind::process;
  double progress = 0;
  if (isProcess) progress = clock_.progress(entry.start, entry.duration);
  const Job::Answer answer = entry.job(progress);

  bool continues = true;
  if (answer.has_value()) {
    continues = *answer;  // the job decides itself
  } else if (isProcess) {
    continues = progress != 1;
  }
  if (!continues) entry.state = Entry::stopped;
}

std::string Task::runEachFrame(Job job, double delay) {
  std::string name = newName("_thread");
  runNamedEachFrame(name, std::move(job), delay);
  return name;
}
void Task::runNamedEachFrame(std::string name, Job job, double delay) {
  add(std::move(name), Kind::eachFrame, std::move(job), delay);
}

std::string Task::process(Job job, double duration, double delay) {
  std::string name = newName("_process");
  namedProcess(name, std::move(job), duration, delay);
  return name;
}
void Task::namedProcess(std::string name, Job job, double duration, double delay) {
  add(std::move(name), Kind::process, std::move(job), delay, duration);
}

std::string Task::event(double delay, Job job) {
  std::string name = newName("_event");
  namedEvent(name, delay, std::move(job));
  return name;
}
void Task::namedEvent(std::string name, double delay, Job job) {
  add(std::move(name), Kind::event, std::move(job), delay);
}

// Returns null if there is no such job. Stopped jobs may still be in the list.
Task::Entry* Task::find(std::string_view name) const {
  for (const auto& job : jobs_) {
    if (job->state != Entry::stopped && job->name == name) return job.get();
  }
  return nullptr;
}

bool Task::exists(std::string_view name) const { return find(name) != nullptr; }

bool Task::schedule(std::string_view name, double time) {
  Entry* entry = find(name);
  if (!entry) return false;
  ASSERT(entry->kind == Kind::eachFrame);  // processes and events can't be rescheduled
  entry->start = time;
  entry->delay = time - clock_.now();
  return true;
}

bool Task::enable(std::string_view name) {
  Entry* entry = find(name);
  if (entry) entry->state = Entry::active;
  return entry != nullptr;
}

bool Task::disable(std::string_view name) {
  Entry* entry = find(name);
  if (entry) entry->state = Entry::disabled;
  return entry != nullptr;
}

bool Task::stop(std::string_view name) {
  Entry* entry = find(name);
  if (entry) entry->state = Entry::stopped;
  return entry != nullptr;
}

void Task::executeAll() {
  const double now = clock_.now();
  // Skips jobs that are added during the loop, since `add` has already called those that are due.
  const std::size_t count = jobs_.size();
  for (std::size_t i = 0; i < count; ++i) {
    const std::shared_ptr<Entry> job = jobs_[i];
    job->start = std::min(job->start, now + job->delay);  // the clock may have been set back
    const bool isDue = now >= job->start;
    if (job->state != Entry::active || !isDue) continue;
    errors_.guard([&] { run(*job); });  // logs errors, so that the other jobs are still called
  }
  std::erase_if(jobs_, [](const auto& job) { return job->state == Entry::stopped; });
}

void Task::discardAll() {
  for (const auto& job : jobs_) job->state = Entry::stopped;
}

}  // namespace core
