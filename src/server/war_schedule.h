// When clan wars continue. Each change is made in a transaction of its own, so wars need no processor time
// between their turns.
#pragma once

#include <functional>
#include <map>

namespace server {

class Game;

class WarSchedule {
 public:
  explicit WarSchedule(Game& game) : game_(game) {}

  // Schedules changes for a Unix time; 0 means as soon as possible. If the current transaction fails, they
  // are cancelled.
  void add(double unixMs, std::function<void()> changes);
  void cancelAfter(double unixMs);
  void makeDueChanges(double now);

 private:
  using Changes = std::multimap<double, std::function<void()>>;  // by their time
  void makeChanges(Changes::node_type entry, double now);

  Game& game_;
  Changes scheduled_;
};

}  // namespace server
