// What the game counts for each player and clan.
#pragma once

#include "core/language.h"
#include "lobby/dialogs/user_stats_pane.h"

namespace lobby {

class Clan;
class GameSession;
class User;

// Fills the pane with four pages about any player. `session` belongs to the player who looks at them.
void fillupStatsPage(Widget_UserStatsPane& pane, User& player, const GameSession& session);
// Fills the pane with a page about a clan.
void fillupClanStatsPage(Widget_UserStatsPane& pane, const Clan& clan, const core::Language& language);

}  // namespace lobby
