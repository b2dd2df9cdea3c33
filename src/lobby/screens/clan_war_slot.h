// A clan war as described by its id: both clans on their banners, and the land.
#pragma once

#include <string>
#include <string_view>

#include "lobby/data/clan_war.h"
#include "lobby/dialogs/view.h"

namespace lobby {

// Fills two clan_war_banners. Hides their damage and the mark of the leading clan, which only the war's map
// shows.
void fillupClanWarBanners(const ClanWarId& war, Symbol& wg_clan1, Symbol& wg_clan2);

// Fills an asset_mc_clanwar_slot, or hides it if the id can't be read.
void fillupClanWarSlot(std::string_view id, Symbol& wg_slot);
// Shows this picture, which is that of a land, behind the slot's controls.
void replaceClanWarPicture(Symbol& wg_slot, const std::string& picture);

}  // namespace lobby
