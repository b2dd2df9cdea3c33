// The hundred best players and clans of each season, by rating, or by the coins and points that they have won
// since it began. Seasons last calendar months; when one ends, its tables are kept as they are.
#pragma once

#include <cstdint>
#include <string>

#include "runtime/record.h"
#include "server/seasons.h"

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
  // The first month, and the current seasons of all tables
  runtime::Record savedState();
  Seasons seasonsOf(const std::string& table, const runtime::Record& state) const;
  Seasons::TimeSpan spanOfCurrentSeasons(const runtime::Record& state) const;
  void endSeasonsOf(const std::string& table, Seasons& seasons, double now);
  std::string listBest(const std::string& table);

  Game& game_;
  Seasons::TimeSpan spanWithoutSeasonEnd_{};  // in which no season begins or ends; empty until it is computed
};

}  // namespace server
