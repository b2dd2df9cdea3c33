// Shows a short description of a clan in a symbol with the layout asset_mc_clan_brief.
#pragma once

#include "lobby/dialogs/view.h"

namespace lobby {

class Clan;

void fillupClanBrief(Symbol& wg_brief, const Clan& clan);

}  // namespace lobby
