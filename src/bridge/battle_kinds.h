// The kinds of battle that the lobby can open, a row for each.
#pragma once

#include <algorithm>
#include <iterator>
#include <string_view>

namespace bridge {

// The modes of the battle module: values of Session::gameMode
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
// The server checks live duels in this mode. No kind of battle has it.
inline constexpr const char* REFEREE = "referee";
}  // namespace mode

// Add new kinds at the end, so that the others keep their numbers.
enum class BattleKind : unsigned {
  MULTIPLAYERPVP,
  PRACTICE,
  TUTORIAL,
  RAID,
  BOSSDUEL,
  TITAN,
  MORTAL,
  POWER,
  BOTPVP,  // against a bot instead of a player
  REPLAY,
  DUNGEON,
  NUM_KINDS
};

// Values that are "" or 0 are set by the lobby's launcher, by the server or at random.
struct BattleRow {
  BattleKind kind;
  const char* name;  // argument of `build/battle`
  const char* mode;  // the mode whose rules apply
  const char *map, *setting;
  unsigned turnTimeout;  // seconds
  unsigned health;       // of each side
  struct {
    const char *ru = "", *en = "", *avatar = "";
    unsigned rating = 0;
  } computer = {};           // the computer opponent
  bool duelBotMode = false;  // true: the computer opponent poses as a player
};
// clang-format off
inline constexpr BattleRow battles[static_cast<unsigned>(BattleKind::NUM_KINDS)] = {
    // kind                      name        mode            map              setting    turn  health
    //  {the computer's names, avatar, rating}, whether it poses as a player
    {BattleKind::MULTIPLAYERPVP, "pvp",      mode::PVP,      "",              "",        0,    0},
    {BattleKind::PRACTICE,       "practice", mode::PRACTICE, "mode_practice", "earth",   1800, 3,
     {"Дух Обучения", "Spirit of Knowledge", "default://avatar_practice_driad.png", 10}},
    {BattleKind::TUTORIAL,       "tutorial", mode::TUTORIAL, "tutorial",      "earth",   0,    2,
     {"Шаманка", "Shaman Girl", "default://avatar_tutor_girl.png"}},
    {BattleKind::RAID,           "raid",     mode::RAID,     "",              "",        0,    6},
    {BattleKind::BOSSDUEL,       "bossduel", mode::PVE,      "",              "",        180,  0, {"Босс", "Boss"}},
    {BattleKind::TITAN,          "titan",    mode::TITAN,    "mode_titan",    "water",   1800, 4,
     {"Дух Удачи", "Spirit of Luck", "default://avatar_trial_luck.png", 10}},
    {BattleKind::MORTAL,         "mortal",   mode::MORTAL,   "mode_mortal",   "earth",   1800, 4,
     {"Дух Мастерства", "Spirit of Mastery", "default://avatar_trial_skill.png", 10}},
    {BattleKind::POWER,          "power",    mode::POWER,    "mode_power",    "fire",    1800, 4,
     {"Дух Силы", "Spirit of Power", "default://avatar_trial_power.png", 9000}},
    {BattleKind::BOTPVP,         "botpvp",   mode::PVE,      "",              "",        0,    0, {}, true},
    {BattleKind::REPLAY,         "replay",   mode::REPLAY,   "mode_practice", "earth",   1800, 0, {}, true},
    {BattleKind::DUNGEON,        "dungeon",  mode::DUNGEON,  "mode_practice", "dungeon", 0,    2,
     {"", "", "default://avatar_tutor_girl.png"}},
};
// clang-format on
constexpr const BattleRow& rowOf(BattleKind kind) { return battles[static_cast<unsigned>(kind)]; }
static_assert(std::ranges::all_of(battles, [](const BattleRow& row) { return &row == &rowOf(row.kind); }),
              "each kind of battle has its row, in the same order");

// Null if there is no such name or mode. If several kinds have the mode, `battleWithMode` returns the first
// one.
constexpr const BattleRow* battleNamed(std::string_view name) {
  const auto* row = std::ranges::find(battles, name, &BattleRow::name);
  return row == std::end(battles) ? nullptr : row;
}
constexpr const BattleRow* battleWithMode(std::string_view mode) {
  const auto* row = std::ranges::find(battles, mode, &BattleRow::mode);
  return row == std::end(battles) ? nullptr : row;
}

// Returns whether the table has a row for the mode of every kind of battle. Each row must have a member
// `name` with the name of its mode.
template <class Table>
constexpr bool knowsEveryBattle(const Table& table) {
  return std::ranges::all_of(battles, [&](const BattleRow& battle) {
    return std::ranges::any_of(table,
                               [&](const auto& row) { return std::string_view(row.name) == battle.mode; });
  });
}

}  // namespace bridge
