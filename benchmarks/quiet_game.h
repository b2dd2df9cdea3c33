// A game server's game without clients, with its database in memory
#pragma once

#include "runtime/timer.h"
#include "server/game.h"
#include "server/rules.h"
#include "tests/folders.h"

struct QuietGame {
  static const server::Rules& rules() {
    static const server::Rules rules(applicationFolder() / "assets");
    return rules;
  }

  runtime::ManualClock clock;
  runtime::Log log;
  runtime::Errors errors{log};
  runtime::Timers timers{clock, errors};
  server::Database database{":memory:"};
  server::Game game{rules(), database, clock, timers, {.limited = log, .full = log}, {}};
};
