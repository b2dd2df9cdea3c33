// Decides duels whose clients see different boards, by playing the moves on a board of its own.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "bridge/lobby_connection.h"
#include "bridge/session.h"
#include "runtime/record.h"

namespace server {

class Rules;

// The referee's decision. If neither `winner`, `isDraw` nor `isUnfinished` is set, the referee can't decide.
struct Ruling {
  std::string reason;              // for the log
  std::optional<int> winner = {};  // the side that has won: 0 or 1
  bool isDraw = false;             // the board has ended without a winner
  bool isUnfinished = false;       // the board hasn't ended after the last move
  bool hasImpossibleMove = false;  // a move can't be played, so the side that made it has lost
};

// Plays the moves of a duel again, and decides who has won. `battle` is the record that both clients got,
// `log` the moves as in replays, `nextMover` the side to move.
Ruling settle(const Rules& rules, const runtime::Record& battle, const std::string& log, int nextMover);

struct LoggedMove {
  int side;
  bridge::Event event;  // as sent to the opponent, but without an EnemyTurn's number
};
// Returns the moves in a duel's log, the first one first.
std::vector<LoggedMove> readMoves(const std::string& log, int nextMover);

// Returns what the battle module needs to begin this battle, as seen by the first player.
bridge::Session sessionOf(const Rules& rules, const runtime::Record& battle);

}  // namespace server
