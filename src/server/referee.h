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

// The referee's decision
struct Ruling {
  enum class Outcome {
    undecided,       // the referee can't decide
    unfinished,      // the board hasn't ended after the last move
    draw,            // the board has ended without a winner
    victory,         // the board has ended with a winner
    impossibleMove,  // a move can't be played, so the opponent of the side that made it wins
  };
  Outcome outcome = Outcome::undecided;
  std::string reason;              // for the log
  std::optional<int> winner = {};  // the side that has won, 0 or 1; set for the last two outcomes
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
