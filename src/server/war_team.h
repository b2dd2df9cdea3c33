// Teams for clan wars. Players register for their clan's next war. If more players register than the team has
// places, those who found no place in earlier wars are chosen first, then the strongest. If fewer register,
// the clan's bots fill the remaining places. If the clan has fewer members than places, it hires bots for the
// war. Members who haven't played for two days don't count, unless they are registered.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

namespace server {

class Clan;
class Game;
class Player;

struct Recruit {
  enum Power : std::size_t { ARMY, SPELLS, WEAPONS };
  using Powers = std::array<std::uint32_t, 3>;  // by Power

  std::string id;  // of the player or bot
  Powers powers;
  std::uint32_t missedWars = 0;  // wars since the registration for which the team had no place
  bool isHired = false;          // a bot for this war, which isn't a member of the clan and has no record
};
using WarTeam = std::vector<Recruit>;

// Throws a CodedRefusal if the player has no army.
void registerForWar(const Player& player, Clan& clan);

// Returns the clan's team for its next war, which may be incomplete. Its bots have no powers yet.
WarTeam teamOf(Game& game, const Clan& clan, std::size_t fullSize);
// Makes the bots of both teams about as strong as the players, of whom there must be one.
void armBots(Game& game, const std::array<WarTeam*, 2>& teams);

}  // namespace server
