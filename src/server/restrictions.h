// What administrators can do to players: ban or mute them for a while, or replace their data.
#pragma once

#include <functional>
#include <string>

#include "runtime/record.h"

namespace server {

class Game;
class Player;

// Bans and mutes expire by themselves. A ban is returned as in login records; null if there is none
runtime::Record banOf(const Player& player);
bool isMuted(const Player& player);
// The kind of a restriction is "ban" or "mute".
void restrict(Player& player, const char* kind, double minutes, const std::string& reason);
void liftRestriction(Player& player, const char* kind);

// At the next login, the player gets the data of `belongings`. If that is null, the player gets the data of a
// new player. The id, the key and the clan stay.
void replaceAtLogin(Player& player, runtime::Record belongings);
// Called at each login. Replaces the player's data if `replaceAtLogin` was called since the last one.
// `beginner` returns the record of a new player.
void applyReplacement(Game& game, const std::string& player,
                      const std::function<runtime::Record()>& beginner);

}  // namespace server
