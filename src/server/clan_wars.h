// Clan wars: registration for the next one, finding opponents, the ends of turns, and rewards.
#pragma once

#include <cstdint>
#include <string>

#include "runtime/record.h"
#include "server/clan_war.h"
#include "server/war_schedule.h"
#include "server/war_team.h"

namespace server {

class Clan;
class Game;
class Player;

class ClanWars {
 public:
  explicit ClanWars(Game& game) : game_(game) {}
  // Call it when the server starts. Schedules the wars that aren't over, and the clans whose players wait for
  // one.
  void scheduleSavedWars();
  void continueDueWars();  // ends turns and waiting times that are over; call it often

  // Registers the player for the clan's next war, which begins once the team is complete and an enemy is
  // found. Call this and all functions below within Game::runTransaction.
  void enlist(Player& player, Clan& clan);
  void cancelRegistration(Player& player, Clan& clan);   // throws a CodedRefusal during a war
  std::uint32_t volunteerCount(const Clan& clan) const;  // for the clan's next war
  // Lets the clan seek an enemy after this transaction, if its team is complete. Call it when a member has
  // left the clan, since the others may all have registered.
  void seekEnemyLater(const std::string& tag);

  // Repeats the message that a war has begun or ended, which the player may have missed. If the player is
  // registered, the next war may begin, since the clan may have stopped counting on absent members.
  void onLogin(const Player& player);

  ClanWar loadAndSettle(const std::string& id);  // also ends the turns that are due
  void save(const ClanWar& war);
  void cancel(const std::string& id);  // ends the war without a winner, and deletes it

 private:
  // Finding an enemy
  std::size_t fullTeamSize() const;
  bool hasFullTeam(const Clan& clan) const;
  bool isReady(const Clan& clan) const;
  void seekEnemy(Clan& clan);
  void endWaitingForEnemy();
  void fightBots(Clan& clan);

  // The beginning of a war
  void begin(Clan& blue, Clan& red);
  void sendToWar(const Recruit& recruit, Clan& clan, const ClanWar& war, std::uint32_t team);

  // Its turns and its end
  void settle(ClanWar& war);
  void correctTurnStart(ClanWar& war);
  void rewardClans(const ClanWar& war);
  void releaseParticipants(const ClanWar& war);

  void scheduleTurn(const ClanWar& war);

  void repeatWarMessage(const std::string& playerId);

  Game& game_;
  WarSchedule schedule_{game_};
  double lastClockReading_ = 0;  // when `continueDueWars` was called last
};

}  // namespace server
