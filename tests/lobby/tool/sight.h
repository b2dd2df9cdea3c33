// What a player sees of a lobby.
#pragma once

#include <optional>
#include <set>
#include <string>
#include <vector>

#include "lobby/client.h"

namespace lobby {

class WorldMap;

// Names the screen and the dialog above it, such as "asset_dlg_shop > asset_dlg_msgbox_default".
std::string openViews(Client& client);

struct Control {
  runtime::Point middle;
  std::string name;  // with its caption, such as "btn_buy PURCHASE"
  // For counting taps: the name and the open views, such as "asset_dlg_shop: btn_buy PURCHASE". It has no
  // digits, because a button that shows an amount is always the same control.
  std::string key;
};
// Returns the controls that a tap would reach, but not more than `most`.
std::vector<Control> controlsOf(Client& client, std::size_t most = 1000);

// Returns all texts and controls of the home screen, except for remaining times and the prices for skipping
// them.
std::string homeText(Client& client);

// Returns the result in a battle's last box: "victory", "defeat" or "draw"; "" while the battle runs.
std::string resultOnBoard(const Client& client);

using Places = std::set<std::uint32_t>;  // coordinates, as core::CellWord packs them
// Returns the places that were explored; not set if no world map is open.
std::optional<Places> exploredOnMap(Client& client);

}  // namespace lobby
