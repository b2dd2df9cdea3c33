// One duel. Both ends compute the board by themselves; the server knows whose move it is, hands moves on, and
// decides how it ended by what both ends say, and by a referee's board where they disagree. Against the
// computer it only keeps the record.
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

namespace server {

class Game;
struct Ruling;

constexpr double shortestBattle = 15;  // seconds: nobody wins one faster

class Duel {
 public:
  struct Setup {
    runtime::RecordPtr battle;  // what both players get to know of it
    std::string salt;           // of their signatures
    bool againstComputer;       // who is the second side then
    int version;                // of the rules that both play by
  };
  // Hears one of the codes that clients know; "" if the two didn't even come together. If that can't be
  // saved, it hears the same again.
  using EndCallback = std::function<void(const std::string& code)>;
  // Another code, of a duel against the computer: the player has left it before the board had ended
  static constexpr char brokenOff[] = "BROKEN_OFF";

  Duel(Game& game, Setup setup, EndCallback ended);
  // One that goes on, also after the server was started anew
  Duel(Game& game, Setup setup, EndCallback ended, const runtime::Record& state);
  runtime::Record state() const;

  // The operations of "duel.commands"; throws a Refusal for what isn't due.
  runtime::Record command(int side, const runtime::Record& request);
  void leave(int side, bool saysSo = true);  // or he is gone without a word

  const Setup setup;
  const std::string uuid;
  const std::array<std::string, 2> players;
  int sideOf(const std::string& player) const { return player == players[0] ? 0 : 1; }

  // How it went
  std::array<bool, 2> ready{};                    // to load
  std::array<bool, 2> wasMissed{}, hasLeft{};     // before it began: silently, or he has said so
  std::array<std::vector<std::string>, 2> cards;  // as they were placed
  int turn = 0;                                   // changes of side
  double seconds() const;
  bool fought(int side) const;  // nothing is earned without a move of one's own, nor in no time
  runtime::Record record(const std::string& code) const;  // for replays

 private:
  struct Values {
    std::uint32_t mine, theirs;
    bool operator==(const Values&) const = default;
  };

  void getReady(int side);
  bool finishLoading(int side);  // has the opponent, too?
  void move(int side, const runtime::Record& request);
  void skip(int side);
  void skipLate();
  void checkEnd(int side, const runtime::Record& request);
  bool hasEndedFor(int side) const { return boards_[side].end && !boards_[side].goesOn; }

  bool playing() const { return setup.againstComputer || (loaded_[0] && loaded_[1]); }
  void write(int side, std::vector<std::string> event);
  void tellMoves(int side);
  void reconnect(int side, const runtime::Record& heard);
  void restartDeadline();
  void settleUnconfirmedEnd();
  Ruling askReferee() const;
  void letRefereeDecide();
  bool endByBoard();
  void giveUp(int side, const char* reason);
  void callOff();
  void tell(int side, const char* event, runtime::Record data);
  void end(const std::string& code);
  void endAgainstComputer(const std::string& result);  // in the words of the battle module
  void endBy(int side, const char* reason) { end((side == 0 ? "P1_" : "P2_") + std::string(reason)); }

  Game& game_;
  const EndCallback endCallback_;
  std::optional<std::string> verdict_;
  runtime::DelayedCall due_;
  double begun_;
  std::array<bool, 2> loaded_{};
  std::array<bool, 2> isAway_{};            // since the server was started anew
  std::array<std::size_t, 2> sentMoves_{};  // of the other one's moves
  bool lacksMoves_ = false;                 // only the players know how the board stands
  std::array<int, 2> skips_{};
  struct Board {  // what an end has told of it since the last move
    bool goesOn = false;
    std::optional<Values> end;  // the last values
    int emotes = 0;
  };
  std::array<Board, 2> boards_;
  int mover_;
  DuelCards cards_;
  std::array<std::string, 2> lastMoves_;  // their signatures
  std::string log_;
};

}  // namespace server
