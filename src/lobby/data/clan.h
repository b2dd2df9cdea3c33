// A group of players with buildings of its own.
#pragma once

#include <map>
#include <memory>
#include <string>
#include <string_view>

#include "lobby/data/inventory_item.h"

namespace lobby {

struct ClanBuildingType {
  static constexpr char FOUNTAIN[] = "bld_clanfountain";
};

class Clan {
 public:
  InventoryBuilding* inventoryBuilding(std::string_view id) const {
    const auto building = buildings_.find(id);
    return building == buildings_.end() ? nullptr : building->second.get();
  }

 private:
  std::map<std::string, std::unique_ptr<InventoryBuilding>, std::less<>> buildings_;
};

}  // namespace lobby
