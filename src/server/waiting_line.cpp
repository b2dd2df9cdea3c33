#include "server/waiting_line.h"

#include <algorithm>
#include <ctime>

namespace server {

void WaitingLine::add(const std::string& asker, Request request) {
  Asker& joining = askers_[asker];
  joining.requests.push_back(std::move(request));
  if (joining.requests.size() == 1) queue(joining);
}

void WaitingLine::queue(Asker& asker) {
  asker.place = std::max(asker.place, place_);
  next_.emplace(asker.place, ++number_, &asker);
}

// In the processor's time: a busy machine makes nobody's request dearer.
void WaitingLine::serve() {
  static constexpr double moment = 0.005;  // seconds
  const auto now = [] { return static_cast<double>(std::clock()) / CLOCKS_PER_SEC; };
  for (const double end = now() + moment; !next_.empty() && now() < end;) {
    Asker& asker = *std::get<Asker*>(next_.extract(next_.begin()).value());
    place_ = asker.place;
    const double before = now();
    asker.requests.front()();
    asker.requests.pop_front();
    asker.place += now() - before;
    if (!asker.requests.empty()) queue(asker);
  }
  if (!next_.empty()) return;
  askers_.clear();
  place_ = 0;
  number_ = 0;
}

}  // namespace server
