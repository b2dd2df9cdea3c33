// A building's price and effect, and what its next level requires. It can be the player's own or a building
// of the clan, which only the clan's leader can build and upgrade.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "lobby/data/game_session.h"
#include "lobby/dialogs/item_icons.h"
#include "lobby/dialogs/view.h"

namespace lobby {

class Dialog_MissingBuildingInfo : public Symbol {
 public:
  explicit Dialog_MissingBuildingInfo(Gui& gui) : Symbol(gui, "asset_dlg_missing_building_info") {}
  // `clan` is null for the player's own buildings.
  void fillup(ItemIcons& icons, const GameSession& session, const InventoryBuildingSKU& kind,
              std::uint32_t price, const Clan* clan = nullptr);

  Button &btn_close = child("btn_close"), &btn_buy = child("btn_buy");

 private:
  TextField &lbl_name_ = child("lbl_name"), &lbl_desc_ = child("lbl_desc"),
            &lbl_price_coins_ = child("lbl_price_coins");
};

class Dialog_BuildingInfo : public Symbol {
 public:
  explicit Dialog_BuildingInfo(Gui& gui) : Symbol(gui, "asset_dlg_building_info") {}
  // `clan` is null for the player's own buildings.
  void fillup(ItemIcons& icons, const GameSession& session, const InventoryBuilding& building,
              const Clan* clan = nullptr);
  // The price of the upgrade, in coins. Not set if none is available.
  std::optional<std::uint32_t> upgradePrice() const { return upgrade_price_; }

  Button &btn_close = child("btn_close"), &btn_enter = child("btn_enter"),
         &btn_upgrade = child("btn_upgrade");

 private:
  std::optional<std::uint32_t> upgrade_price_;
  TextField &lbl_name_ = child("lbl_name"), &lbl_level_ = child("lbl_level"), &lbl_desc_ = child("lbl_desc"),
            &lbl_error_ = child("lbl_error"), &lbl_upgrade_coins_ = child("lbl_upgrade_coins"),
            &lbl_upgrade_time_ = child("wg_upgrade_time.lbl_upgrade_time");
  DisplayObject& wg_upgrade_time_ = child("wg_upgrade_time");
};

// The message that is shown after the player has built the building
std::string builtText(const GameSession& session, const InventoryBuildingSKU& kind);

}  // namespace lobby
