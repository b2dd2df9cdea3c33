// One duel. Both clients compute the board themselves. The server knows whose move it is, forwards the moves,
// and decides the result by what both clients report, or with a referee's board if they disagree. Duels
// against bots are only recorded.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "runtime/record.h"
#include "runtime/timer.h"
#include "server/duel_cards.h"

namespace bridge {
struct EnemyTurn;
}

namespace server {

class Game;
struct Ruling;

constexpr double shortestBattle = 15;  // seconds; nobody can win faster

class Duel {
 public:
  struct Setup {
    runtime::RecordPtr battle;  // as sent to both clients
    std::string salt;           // for the signatures of requests
    bool againstBot;            // the second side is a bot
    int version;                // of the gameplay rules of both clients
    int checksum = 0;           // their bridge::battleChecksum; 0 for older clients
  };
  // Called with the result, as a code that clients know, or with `neverMet`. If the result can't be saved, it
  // is called again later.
  using EndCallback = std::function<void(const std::string& code)>;
  static constexpr char neverMet[] = "";
  static constexpr char calledOff[] = "NOT_STARTED";  // nobody wins or loses
  // Additional code for duels against bots: the player left before the board had ended
  static constexpr char brokenOff[] = "BROKEN_OFF";
  // The side that has won by a result such as "P1_VICTORY" or "P2_RETREAT"; not set after a draw
  static std::optional<int> winnerOf(const std::string& result);

  Duel(Game& game, Setup setup, EndCallback ended);
  // Resumes a duel from its saved state, for instance after a restart of the server.
  Duel(Game& game, Setup setup, EndCallback ended, const runtime::Record& state);
  runtime::Record state() const;  // what must be saved to resume it

  // Handles a request of "duel.commands". Throws a Refusal if the player can't do this now.
  runtime::Record command(int side, const runtime::Record& request);
  // `isAnnounced` is true if the client has reported that the player leaves, and false if the connection was
  // lost.
  void leave(int side, bool isAnnounced = true);

  const Setup setup;
  const std::string uuid;
  const std::array<std::string, 2> players;
  int sideOf(const std::string& player) const { return player == players[0] ? 0 : 1; }

  double seconds() const;                          // since the battle has begun
  int turn() const { return turn_; }               // counts finished turns
  const std::string& log() const { return log_; }  // of all moves, as in replays

  struct Health {  // of both sides, as one client sees it
    std::uint32_t own, opponents;
    bool operator==(const Health&) const = default;
  };
  struct Report {                       // what a client has sent since the last move
    bool boardContinues = false;        // also sent when reconnecting, so the board may still end
    std::optional<Health> finalHealth;  // set if the board has ended, or if the client can't play the move
    int emotes = 0;
    bool hasOnlyEnd() const { return finalHealth && !boardContinues; }
  };
  struct Side {                       // what the server knows about a player and the client
    bool isReady = false;             // to load the battle
    bool hasLoaded = false;           // the battle
    bool hasFailedToRespond = false;  // before the duel began; such players only meet bots for a while
    bool hasLeftEarly = false;        // the opponent earns nothing; has the same effect if it happens often
    bool mustReconnect = false;       // hasn't reconnected since the server's restart
    bool isDisconnected = false;      // while the server waits for the opponent; see `waitForOpponent`
    Report report;
    int skippedTurns = 0;
    std::vector<std::string> playedCards;  // in the order in which they were placed
    std::string lastMoveSignature;         // by which repeated requests are recognised
    std::size_t receivedMoves = 0;         // of the opponent
  };
  const Side& side(int index) const { return sides_[index]; }
  // Whether the player has placed a card and fought for long enough to earn something
  bool fought(int side) const;

 private:
  void restoreFromLog();
  void handle(const std::string& command, int side, const runtime::Record& request);
  void getReady(int side);
  bool finishLoading(int side);  // returns whether the opponent has finished, too
  void moveOnce(int side, const runtime::Record& request);
  void move(int side, const runtime::Record& request);
  void logMove(int side, const runtime::Record& request, const std::string& card, const std::string& drawn);
  std::string requireCard(const runtime::Record& request, const char* field) const;
  void sendEmote(int side, const runtime::Record& request);
  void skipOnce(int side, const runtime::Record& request);
  void skip(int side);
  void skipOverdueTurn();
  void checkEnd(int side, const runtime::Record& request);
  // The mover's board continues after the last move, but the opponent's client has only reported the end.
  bool boardsDiffer(int mover) const { return sides_[1 - mover].report.hasOnlyEnd(); }

  bool areBothReady() const { return sides_[0].isReady && sides_[1].isReady; }
  bool mustAnyoneReconnect() const { return sides_[0].mustReconnect || sides_[1].mustReconnect; }
  bool playing() const { return setup.againstBot || (sides_[0].hasLoaded && sides_[1].hasLoaded); }
  void addToLog(int side, std::vector<std::string> event);
  void sendNewMovesTo(int side);
  void sendMove(int opponent, const bridge::EnemyTurn& move, int finishedTurns);
  void reconnect(int side, const runtime::Record& receivedMoves);
  void leaveBot(int side);
  void leaveRunning(int side, bool isAnnounced);
  void waitForOpponent(int disconnectedSide);
  void leaveBeforeStart(int side, bool isAnnounced);
  void restartDeadline();
  void settleUnconfirmedEnd();
  Ruling askReferee() const;
  void letRefereeDecide();
  bool tryToEndByBoard();
  void giveUp(int side, const char* reason);
  void endByBoardOrCallOff();
  void sendEvent(int side, const char* event, runtime::Record data);
  void end(const std::string& code);
  void callOff() { end(calledOff); }
  void endAgainstBot(const std::string& result);  // `result` comes from the battle module
  std::string codeOfBotResult(const std::string& result) const;
  void endBy(int side, const char* reason) { end((side == 0 ? "P1_" : "P2_") + std::string(reason)); }

  Game& game_;
  const EndCallback endCallback_;
  std::optional<std::string> result_;  // set when the duel ends; exists until it can be saved
  runtime::DelayedCall timeout_;
  runtime::DelayedCall absenceTimeout_;
  double beganAt_;  // milliseconds
  std::array<Side, 2> sides_;
  int turn_ = 0;
  int sideToMove_;
  DuelCards handsAndDecks_;
  std::string log_;
  bool serverLostMoves_ = false;  // in a failure, so only the clients know the board
};

}  // namespace server
