// The game behind the server: its players, their duels, and changes that happen whole or not at all.
#pragma once

#include <functional>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include "runtime/clock.h"
#include "runtime/log.h"
#include "runtime/random.h"
#include "runtime/timer.h"
#include "server/database.h"
#include "server/duels.h"
#include "server/player.h"
#include "server/rules.h"

namespace server {

class Game {
 public:
  using Push = std::function<void(const std::string& player, runtime::Record data)>;
  Game(const Rules& rules, Database& database, const runtime::Clock& clock, runtime::Timers& timers,
       runtime::Log& log, Push push);

  // Afterwards players are saved, the answer leaves and then the pushes. If it throws, nothing has changed.
  void change(
      const std::function<void()>& changes, const std::function<void()>& answer = [] {});
  Player& player(const std::string& id);  // only within a change
  void push(const std::string& player, runtime::Record data);
  [[nodiscard]] runtime::DelayedCall after(double milliseconds, std::function<void()> changes);

  std::uint32_t pick(std::size_t choices);  // any below

  const Rules& rules;
  Database& database;
  const runtime::Clock& clock;
  runtime::Log& log;
  Duels duels{*this};

 private:
  runtime::Timers& timers_;
  runtime::Random random_;
  Push push_;
  std::map<std::string, Player> players_;  // of the change that is under way
  std::vector<std::pair<std::string, runtime::Record>> pushes_;
};

}  // namespace server
