// The wars of clans: who has registered for the next one, which teams meet, when turns end, and what a war
// brings.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <vector>

#include "runtime/record.h"
#include "server/clan_war.h"

namespace server {

class Clan;
class Game;
class Player;

class ClanWars {
 public:
  explicit ClanWars(Game& game) : game_(game) {}
  void resume();  // those that last
  void turn();    // settles what is due

  // All others are called within a change of the game.
  using Powers = std::array<std::uint32_t, 3>;  // units, spells, weapons
  void enlist(Player& player, Clan& clan);      // with all that his cards give; a war may begin at once
  void cancelRegistration(Player& player, Clan& clan);   // who leaves the clan; refuses who fights
  std::uint32_t volunteerCount(const Clan& clan) const;  // how many there are for its next war

  // He logs in again, and may have missed that his war has begun or ended.
  void notifyAfterLogin(const Player& player);

  ClanWar loadAndSettle(const std::string& id);  // as it stands now
  void save(const ClanWar& war);
  void cancel(const std::string& id);  // nobody wins it, and nothing remembers it

 private:
  struct Recruit {
    std::string id;
    Powers powers;
  };
  struct Side {
    Clan& clan;
    std::vector<Recruit> team;
  };

  // Finding an enemy
  std::vector<Recruit> teamOf(const Clan& clan) const;
  bool isReady(const Clan& clan) const;
  void seekEnemy(Clan& clan);
  void fightBots();

  // A war
  void begin(Clan& blue, Clan& red);
  void armBots(std::array<Side, 2>& sides);
  ClanWar createWar(const std::array<Side, 2>& sides);
  void settle(ClanWar& war);
  void report(const ClanWar& war, const ClanWar::Fall& fall, std::uint32_t turn);
  void finish(const ClanWar& war);
  void release(const ClanWar& war);

  void schedule(double unixTime, std::function<void()> changes);
  void scheduleTurn(const ClanWar& war);

  Game& game_;
  std::multimap<double, std::function<void()>> due_;  // in Unix time
  double turned_ = 0;                                 // when it last was
};

}  // namespace server
