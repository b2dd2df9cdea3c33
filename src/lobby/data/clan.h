// A clan: its members, treasury and buildings. The session keeps one object for each tag; whatever the server
// tells about that clan later goes into the same object.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/language.h"
#include "lobby/data/inventory_item.h"
#include "runtime/record.h"

namespace lobby {

class GameSession;

// Faction n goes with element n of the cards.
struct ClanFactionType {
  enum : std::uint32_t { ALCHEMISTS, WIZARDS, DRUIDS, MYSTICS, FACTIONS_NUM };
  static constexpr std::array<core::Text, FACTIONS_NUM> names{
      {{"Алхимики", "Alchemists"}, {"Волшебники", "Wizards"}, {"Друиды", "Druids"}, {"Мистики", "Mystics"}}};
};

// Beside each: what the first value of its configuration means
struct ClanBuildingType {
  static constexpr char CITADEL[] = "bld_clancitadel",  // members
      FOUNTAIN[] = "bld_clanfountain",                  // revival points a day
      ALTAR[] = "bld_clanaltar",                        // percent off upgrades of faction cards
      WALL1[] = "bld_clanwall1", WALL2[] = "bld_clanwall2", WALL3[] = "bld_clanwall3",
                        GATES[] = "bld_clangates",  // admits to clan wars
      SHOP[] = "bld_clanshop",                      // percent off everything in it
      MASONRY[] = "bld_clanmasonry",                // percent off the mines' waiting times
      OBELISK[] = "bld_clanobelisk",                // percent more effect of catalysts
      TREASURY[] = "bld_clantreasury";              // percent more of each donation
};

struct ClanMember {
  std::string qvuid, name, avatar_url;
  std::uint32_t rank = 0;     // a MilitaryRankType
  std::uint32_t deposit = 0;  // coins given to the treasury so far

  // The rank's place in a member's flags
  static std::uint32_t ExtractMemberRank(std::uint32_t flags) { return flags & 15; }
  static std::uint32_t EmbedMemberRank(std::uint32_t flags, std::uint32_t rank) {
    return (flags & ~15u) | rank;
  }
};

// What the server's records name directly
struct ClanRecord {
  enum Flag : std::uint32_t { FLAG_DEVELOPER = 1, FLAG_INVITEONLY = 2 };
  struct Stats {
    std::int32_t clanwars = 0, clanwars_victories = 0;
    std::int32_t treasury_income = 0, treasury_expenses = 0;
    std::int32_t joins = 0, disjoins = 0;
    std::int32_t buildings = 0, upgrades = 0;
    std::int32_t citadel = 0;  // its level
  };

  std::string tag;
  std::string leader_qvuid, leader_name;
  double reg_date = 0, last_leader_visit = 0;  // Unix time in milliseconds
  std::int32_t members_count = 0;
  std::uint32_t points = 0, score = 0;
  std::uint32_t insignia = 0;  // the code of its logo
  std::uint32_t faction = 0;
  std::uint32_t flags = 0;
  std::uint32_t softcurrency = 0;  // coins in the treasury
  std::uint32_t honor_x100 = 0;
  std::optional<std::string> active_wars;  // ids joined by ";", the newest first

  // None until a record came with them
  std::optional<Stats> clan_stats;
  std::optional<std::vector<ClanMember>> members;
};

class Clan : public ClanRecord {
 public:
  explicit Clan(const GameSession& session) : session_(session) {}

  // Takes over {"tag", "snapshot", "realtime"}. What it doesn't name stays; a broken one changes nothing.
  void init(const runtime::Record& raw);
  double update_time = 0;  // when that was, in Unix milliseconds

  bool hasFullData() const { return members.has_value(); }
  ClanMember* findMember(std::string_view qvuid);
  bool leaderAbsentTooLong() const;  // then another member may take over
  std::uint32_t membersCapacity() const;
  void adjustSoftCurrency(std::uint32_t total) { softcurrency = total; }

  // Buildings
  InventoryBuilding* inventoryBuilding(std::string_view id) const;
  void putNewInventoryBuilding(const InventoryBuildingSKU& sku);
  std::uint32_t valueOf(std::string_view building) const;  // see ClanBuildingType; 0 without it
  std::uint32_t catalystExtraPercents() const;
  std::uint32_t clanshopDiscountPercents() const;
  std::uint32_t clanaltarDiscountPercents() const;

  // Wars
  bool readyForClanWars() const { return inventoryBuilding(ClanBuildingType::GATES); }
  void onNewClanWar(const std::string& id);

 private:
  const GameSession& session_;
  std::map<std::string, std::unique_ptr<InventoryBuilding>, std::less<>> buildings_;
};

}  // namespace lobby
