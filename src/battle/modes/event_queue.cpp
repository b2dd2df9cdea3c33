/*
 * Holds lobby events back in their order of arrival and passes them on one at a time, from a
 * listener that is subscribed only while events wait.
 */
#include "battle/modes/event_queue.h"

#include <utility>

#include "battle/mode.h"

namespace battle {

EventQueue::EventQueue(runtime::Application& application, const Mode& mode,
                       std::function<void(const bridge::Event& event)> handle)
    : application_(application), mode_(mode), handle_(std::move(handle)) {}

void EventQueue::Add(const bridge::Event& event) {
  events_.push_back(event);
  if (!turnListener_) turnListener_ = application_.poll.add([this] { HandleNext(); });
}

void EventQueue::HandleNext() {
  if (!mode_.isAtRest()) return;
  const bridge::Event event = events_.front();
  events_.pop_front();
  // Comes before handle_, so that an event which the handler adds can subscribe again.
  if (events_.empty()) turnListener_.remove();  // this function isn't called any more
  handle_(event);
}

void EventQueue::Clear() {
  events_.clear();
  turnListener_.remove();
}

}  // namespace battle
