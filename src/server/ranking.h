// The hundred best players and clans of each season, by rating, or by the coins and points that they have won
// since it began. Seasons last calendar months; when one ends, its tables are kept as they are.
#pragma once

#include <cstdint>
#include <string>

#include "runtime/record.h"

namespace server {

class Clan;
class Database;
class Game;
class Player;

// Updates a player in the tables of ratings.
void updateRatings(Database& database, const std::string& player, const runtime::Record& record);

class Ranking {
 public:
  explicit Ranking(Game& game) : game_(game) {}

  void endSeasons();                  // ends the seasons that are over; called before each transaction
  void update(const Player& player);  // called whenever a player is saved
  void update(const Clan& clan);      // called before a clan is saved
  void leaveOut(Player& player);      // removes the player for the rest of the current season

  runtime::Record seasons();  // as in login records
  // For clients; throws a Refusal for unknown tables and seasons
  runtime::Record fetch(const std::string& table, std::int32_t seasonId);

 private:
  struct TimeSpan {
    double start, end;  // Unix time in milliseconds
  };
  // The first month and the current season of each table. Seasons are numbered from 0.
  runtime::Record savedState();
  TimeSpan season(const runtime::Record& state, const std::string& table, int number) const;
  TimeSpan spanOfCurrentSeasons(const runtime::Record& state) const;
  int seasonToContinue(const std::string& table, runtime::Record& state, double now) const;
  int endSeasonsOf(const std::string& table, runtime::Record& state, double now);
  std::string listBest(const std::string& table);

  Game& game_;
  TimeSpan spanWithoutSeasonEnd_{};  // a time in which no season begins or ends; empty until it is computed
};

}  // namespace server
