// A short description of a clan, on an asset_mc_clan_brief.
#pragma once

#include "lobby/dialogs/view.h"

namespace lobby {

class Clan;

void fillupClanBrief(Symbol& wg_brief, const Clan& clan);

}  // namespace lobby
