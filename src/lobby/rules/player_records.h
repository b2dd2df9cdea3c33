// The small records of a player: the public profile, and statistics.
#pragma once

#include <cstdint>
#include <string>

namespace lobby {

struct UserPersonalData {
  static constexpr char EMPTY[] = "?";  // used instead of missing texts

  std::string name = EMPTY;
  std::uint32_t age = 0;
  bool gender_woman = false;
  std::string avatar_url = EMPTY, profile_url = EMPTY;
  std::string lang = EMPTY;

  bool operator==(const UserPersonalData&) const = default;
};

// Counted by the server. The lobby continues the counts between two logins.
struct PlayerStats {
  std::uint32_t duels_played = 0, duel_victories = 0;
  std::uint32_t raids_made = 0;
  std::uint32_t boss_kills = 0, resboss_kills = 0;  // the second one counts revived bosses
  std::uint32_t ressurections = 0;
  std::uint32_t portals_completed = 0;
  std::uint32_t quests_done = 0;
  std::uint32_t trophies_got = 0, boosters_got = 0;
  std::uint32_t cards_fused = 0, unit_skills_unlocked = 0, card_upgrade_attempts = 0;

  // Total amounts earned
  std::uint32_t softcurrency_earned = 0, hardcurrency_earned = 0;
  std::uint32_t catalysts_earned = 0, tomes_acquired = 0, scrolls_earned = 0, runes_earned = 0;
  std::uint32_t honor_earned = 0, miners_acquired = 0, chestkeys_earned = 0;

  bool operator==(const PlayerStats&) const = default;
};

}  // namespace lobby
