// When the player's data have to be fetched from the server again, and how often that has happened. This only
// remembers it; `Unanswered` sends the request.
#pragma once

#include <algorithm>
#include <limits>
#include <utility>

namespace lobby {

class SessionRenewal {
 public:
  // To be called if the session is out of date. It is renewed as soon as possible, and the player's next
  // request waits for that.
  void request() { is_requested_ = true; }
  bool isRequested() const { return is_requested_; }
  // Called when the data are about to be fetched. Returns whether that was requested. If the session becomes
  // outdated before the answer arrives, it is requested again.
  bool takeRequest() { return std::exchange(is_requested_, false); }

  // For changes that come with time, such as a new day. The player's requests don't wait for this renewal.
  // Times are in milliseconds.
  void schedule(double time) { scheduled_at_ = std::min(scheduled_at_, time); }  // an earlier one stays
  void postpone(double time) { scheduled_at_ = time; }
  void cancelSchedule() { scheduled_at_ = never; }
  bool isScheduled() const { return scheduled_at_ < never; }
  bool isDue(double now) const { return now >= scheduled_at_; }

  void clear() {  // after a new login
    is_requested_ = false;
    cancelSchedule();
  }

  void countRenewal() { ++renewals_; }
  int renewals() const { return renewals_; }  // since the program's start

 private:
  static constexpr double never = std::numeric_limits<double>::infinity();
  bool is_requested_ = false;
  double scheduled_at_ = never;
  int renewals_ = 0;
};

}  // namespace lobby
