#include "server/waiting_line.h"

namespace server {

void WaitingLine::add(const std::string& asker, Request request) {
  Asker& waiting = askers_[asker];
  waiting.requests.push_back(std::move(request));
  if (waiting.requests.size() == 1) next_.emplace(waiting.spent, &waiting);
}

void WaitingLine::serve() {
  static constexpr double moment = 5;  // milliseconds
  double now = clock_.milliseconds();
  forget(now);
  for (const double end = now + moment; !next_.empty() && now < end;) {
    Asker& asker = *next_.extract(next_.begin()).value().second;
    const double before = now;
    asker.requests.front()();
    asker.requests.pop_front();
    now = clock_.milliseconds();
    asker.spent += now - before;
    if (!asker.requests.empty()) next_.emplace(asker.spent, &asker);
  }
}

void WaitingLine::forget(double now) {
  static constexpr double second = 1000;
  if (now < halved_ + second) return;
  halved_ = now;
  next_.clear();
  std::erase_if(askers_, [](const auto& entry) {
    return entry.second.requests.empty() && entry.second.spent < 0.1;
  });
  for (auto& [name, asker] : askers_) {
    asker.spent /= 2;
    if (!asker.requests.empty()) next_.emplace(asker.spent, &asker);
  }
}

}  // namespace server
