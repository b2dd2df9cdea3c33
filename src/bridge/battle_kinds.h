// The kinds of battle.
#pragma once

namespace bridge {

// The battle module's modes, as a session names them
namespace mode {
inline constexpr const char* TUTORIAL = "tutorial";
inline constexpr const char* PVP = "pvp";
inline constexpr const char* TEAM_PVP = "team_pvp";
inline constexpr const char* PVE = "bossduel";
inline constexpr const char* PRACTICE = "practice";
inline constexpr const char* RAID = "raid";
inline constexpr const char* TITAN = "titan";
inline constexpr const char* MORTAL = "mortal";
inline constexpr const char* POWER = "power";
inline constexpr const char* DUNGEON = "dungeon";
inline constexpr const char* REPLAY = "replay";
inline constexpr const char* REFEREE = "referee";  // of a live duel, beside its two players
}  // namespace mode

}  // namespace bridge
