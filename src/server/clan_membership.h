// How players join clans and leave them. All functions also change the player's record and the clan's log.
#pragma once

#include <string>

namespace server {

class Clan;
class Game;
class Player;

// Sends a request to join to the leader of an invite-only clan. Further ones are rejected until it expires.
void askToJoin(Game& game, Player& player, Clan& clan);
// Adds the player to an open clan, or to one whose leader has accepted the request. Throws a CodedRefusal if
// the player can't join.
void joinClan(Game& game, Player& player, Clan& clan);
// Returns how many days have passed since the member's last visit.
double daysOfAbsence(Game& game, const std::string& member);
// Whether the leader hasn't played for so long that another member can take the lead.
bool isLongAbsent(Game& game, const std::string& leader);
// Removes the player from the clan. `logType` is the type of the log entry: "MEMBER_LEFT" or "MEMBER_KICK".
void leaveClan(Game& game, Player& player, const char* logType);

}  // namespace server
