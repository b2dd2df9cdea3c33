// Settles a duel whose two ends see different boards: plays its moves on a board of its own, by the rules
// that hold for players.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "bridge/lobby_connection.h"
#include "bridge/session.h"
#include "runtime/record.h"

namespace server {

class Rules;

struct Ruling {
  std::string reason;              // for the log
  std::optional<int> winner = {};  // a side
  bool isDraw = false;             // the board has ended without one
  bool goesOn = false;             // it hasn't ended. None of these: nobody can tell
  bool hasEnded = false;           // the board; otherwise the winner's opponent has cheated
};

// `battle` is what both players got to know of it, `log` their moves as replays have them, `mover` the side
// whose move is next.
Ruling settle(const Rules& rules, const runtime::Record& battle, const std::string& log, int mover);

struct LoggedMove {
  int side;
  bridge::Event event;  // as the other one hears it: a turn without its number, or a skip
};
std::vector<LoggedMove> readMoves(const std::string& log, int mover);

// The battle as the first player's end plays it
bridge::Session sessionOf(const Rules& rules, const runtime::Record& battle);

}  // namespace server
