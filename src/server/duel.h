// One duel. Both ends compute the board by themselves; the server knows whose move it is, hands moves on, and
// decides how it ended by what both ends say. Against the computer it only keeps the record.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "runtime/record.h"
#include "runtime/timer.h"

namespace server {

class Game;

class Duel {
 public:
  struct Setup {
    runtime::RecordPtr battle;  // what both players get to know of it
    std::string salt;           // of their signatures
    bool againstComputer;       // who is the second side then
  };
  // Hears one of the codes that clients know, once; "" if the two didn't even come together.
  using Ended = std::function<void(const std::string& code)>;

  Duel(Game& game, Setup setup, Ended ended);

  // The operations of "duel.commands"; throws a Refusal for what isn't due.
  runtime::Record command(int side, const runtime::Record& request);
  void leave(int side);                                // without a word
  void endAgainstComputer(const std::string& result);  // in the words of the battle module

  const Setup setup;
  const std::string uuid;
  const std::array<std::string, 2> players;
  int sideOf(const std::string& player) const { return player == players[0] ? 0 : 1; }

  // How it went
  std::array<bool, 2> ready{};                    // to load
  std::array<std::vector<std::string>, 2> cards;  // as they were placed
  int turn = 0;                                   // changes of side
  double seconds() const;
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
  void checkEnd(int side, const runtime::Record& request);

  bool playing() const { return setup.againstComputer || (loaded_[0] && loaded_[1]); }
  void write(int side, std::vector<std::string> event);
  void await();
  void part();
  void tell(int side, const char* event, runtime::Record data);
  void end(const std::string& code);
  void endBy(int side, const char* reason) { end((side == 0 ? "P1_" : "P2_") + std::string(reason)); }

  Game& game_;
  Ended ended_;
  runtime::DelayedCall due_;
  double begun_;
  std::array<bool, 2> loaded_{};
  std::array<int, 2> skips_{};
  std::array<std::optional<Values>, 2> ends_;  // the board's last values, as each end sees them
  int mover_;
  std::string log_;
};

}  // namespace server
