// A clan's record as the server sends it, and the constants for factions and buildings.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "core/language.h"

namespace lobby {

// Each faction has the same number as its element in CardElementType.
struct ClanFactionType {
  enum : std::uint32_t { ALCHEMISTS, WIZARDS, DRUIDS, MYSTICS, FACTIONS_NUM };
  static constexpr std::array<core::Text, FACTIONS_NUM> names{
      {{"Алхимики", "Alchemists"}, {"Волшебники", "Wizards"}, {"Друиды", "Druids"}, {"Мистики", "Mystics"}}};
  static_assert(!names.back().en.empty());
};

// The ids of the clan's buildings. Each comment says what the first value in the building's configuration
// determines.
struct ClanBuildingType {
  static constexpr char CITADEL[] = "bld_clancitadel",  // how many members the clan can have
      FOUNTAIN[] = "bld_clanfountain",                  // how many revival points members can have
      ALTAR[] = "bld_clanaltar",                        // discount on sacrifices, in percent
      WALL1[] = "bld_clanwall1", WALL2[] = "bld_clanwall2", WALL3[] = "bld_clanwall3",
                        GATES[] = "bld_clangates",  // no value; required for clan wars
      SHOP[] = "bld_clanshop",                      // discount in the clan shop, in percent
      MASONRY[] = "bld_clanmasonry",                // reduction of the mines' waiting times, in percent
      OBELISK[] = "bld_clanobelisk",                // percentage points added to the effect of catalysts
      TREASURY[] = "bld_clantreasury";              // percent added to each donation
};

struct ClanMember {
  std::string qvuid, name, avatar_url;
  std::uint32_t rank = 0;     // a MilitaryRankType
  std::uint32_t deposit = 0;  // coins given to the treasury so far

  // The lowest four bits of a member's flags are the rank.
  static std::uint32_t ExtractMemberRank(std::uint32_t flags) { return flags & 15; }
  static std::uint32_t EmbedMemberRank(std::uint32_t flags, std::uint32_t rank) {
    return (flags & ~15u) | rank;
  }

  bool operator==(const ClanMember&) const = default;
};

struct ClanStats {
  std::int32_t clanwars = 0, clanwars_victories = 0;
  std::int32_t treasury_income = 0, treasury_expenses = 0;
  std::int32_t joins = 0, disjoins = 0;
  std::int32_t buildings = 0, upgrades = 0;
  std::int32_t citadel = 0;  // the citadel's level

  bool operator==(const ClanStats&) const = default;
};

// The fields that are read from the server's records
struct ClanRecord {
  enum Flag : std::uint32_t { FLAG_DEVELOPER = 1, FLAG_INVITEONLY = 2 };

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

  // Not set until a record contains them
  std::optional<ClanStats> clan_stats;
  std::optional<std::vector<ClanMember>> members;

  bool operator==(const ClanRecord&) const = default;
};

}  // namespace lobby
