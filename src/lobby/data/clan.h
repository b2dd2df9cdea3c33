// A clan: its members, treasury and buildings. The session has one object for each clan tag, and updates it
// with later records.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <string_view>

#include "lobby/rules/clan_record.h"
#include "lobby/rules/inventory_item.h"
#include "runtime/record.h"

namespace lobby {

class GameSession;

class Clan : public ClanRecord {
 public:
  explicit Clan(const GameSession& session) : session_(session) {}

  // Reads a record {"tag", "snapshot", "realtime"}. Values that it doesn't contain stay unchanged. If the
  // record is broken, throws and changes nothing.
  void init(const runtime::Record& raw);
  double update_time = 0;  // when the last record was read, in Unix milliseconds

  bool hasFullData() const { return members.has_value(); }
  // Returns null if the player isn't in this clan, or if its members aren't known yet.
  ClanMember* findMember(std::string_view qvuid);
  bool leaderAbsentTooLong() const;       // if true, another member can take over as leader
  std::uint32_t membersCapacity() const;  // how many members the clan can have
  void adjustSoftCurrency(std::uint32_t total) { softcurrency = total; }

  // Buildings
  InventoryBuilding* inventoryBuilding(std::string_view id) const;  // null if it isn't built
  void putNewInventoryBuilding(const InventoryBuildingSKU& sku);
  // Returns a building's effect at its level, such as the discount of the shop. 0 if it isn't built.
  std::uint32_t valueOf(std::string_view building) const;
  std::uint32_t catalystExtraPercents() const;
  std::uint32_t clanshopDiscountPercents() const;
  std::uint32_t clanaltarDiscountPercents() const;

  // Wars
  bool readyForClanWars() const { return inventoryBuilding(ClanBuildingType::GATES); }
  void onNewClanWar(const std::string& id);  // adds the war to `active_wars`

 private:
  const GameSession& session_;
  std::map<std::string, std::unique_ptr<InventoryBuilding>, std::less<>> buildings_;
};

}  // namespace lobby
