// A war as its id tells it: both clans on their banners, and the land.
#pragma once

#include <string>
#include <string_view>

#include "lobby/data/clan_war.h"
#include "lobby/dialogs/view.h"

namespace lobby {

// On two clan_war_banners. Damage and lead are for the war's map to show.
void fillupClanWarBanners(const ClanWarId& war, Symbol& wg_clan1, Symbol& wg_clan2);

// On an asset_mc_clanwar_slot, which is hidden if nobody can read the id.
void fillupClanWarSlot(std::string_view id, Symbol& wg_slot);
void replaceClanWarPicture(Symbol& wg_slot, const std::string& picture);

}  // namespace lobby
