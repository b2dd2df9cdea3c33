// Whose request comes next: that of who has cost the least lately. So whoever asks without end, over however
// many connections, keeps only himself waiting.
#pragma once

#include <deque>
#include <functional>
#include <map>
#include <set>
#include <string>
#include <utility>

#include "runtime/clock.h"

namespace server {

class WaitingLine {
 public:
  using Request = std::function<void()>;

  void add(const std::string& asker, Request request);
  void serve();  // for a moment, in which others can't join
  bool isEmpty() const { return next_.empty(); }

 private:
  struct Asker {
    std::deque<Request> requests;
    double spent = 0;  // milliseconds of the server's time; each second halves them
  };
  void forget(double now);

  const runtime::SystemClock clock_;  // whatever time the game has
  std::map<std::string, Asker> askers_;
  std::set<std::pair<double, Asker*>> next_;  // those who wait, by what they have spent
  double halved_ = 0;
};

}  // namespace server
