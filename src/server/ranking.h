// The hundred best of each season, by rating and by what they have won since it began. Seasons last calendar
// months; when one ends, its tables are kept as they are.
#pragma once

#include <cstdint>
#include <string>

#include "runtime/record.h"

namespace server {

class Clan;
class Database;
class Game;
class Player;

// Into the tables of ratings, as his record stands
void bookRatings(Database& database, const std::string& player, const runtime::Record& record);

class Ranking {
 public:
  explicit Ranking(Game& game) : game_(game) {}

  void endSeasons();                // that are over; before each change of the game
  void book(const Player& player);  // as he stands now, after each change
  void book(const Clan& clan);      // as it will be saved
  void leaveOut(Player& player);    // for the rest of the running season

  runtime::Record seasons();  // as a login tells them
  // As clients read it; refuses unknown tables and seasons
  runtime::Record fetch(const std::string& table, std::int32_t season);

 private:
  struct Season {
    double start, end;  // in Unix time
  };
  runtime::Record state();
  Season season(const runtime::Record& state, const std::string& table, int number) const;
  std::string best(const std::string& table);

  Game& game_;
  Season running_{};  // while no season begins or ends; empty: to be found out
};

}  // namespace server
