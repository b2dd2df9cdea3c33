// What administrators do to a player: he is shut out or silenced for a while, or begins anew.
#pragma once

#include <functional>
#include <string>

#include "runtime/record.h"

namespace server {

class Game;
class Player;

// Both end by themselves. A ban is told as logins carry it; null: there is none.
runtime::Record banOf(const Player& player);
bool isMuted(const Player& player);
void restrict(Player& player, const char* how /*"ban", "mute"*/, double minutes, const std::string& reason);
void release(Player& player, const char* how);

// From his next login on he has the belongings of another record; null: he begins anew. His id, his key and
// his clan stay.
void replaceAtLogin(Player& player, runtime::Record belongings);
void applyReplacement(Game& game, const std::string& player,
                      const std::function<runtime::Record()>& beginner);

}  // namespace server
