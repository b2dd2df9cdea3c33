// The data of a login, which are replaced completely when they are renewed. Each new field has to be read in
// login_data.cpp, by a key from login_keys.h, and needs a value for the player "rich" in server.json.
#pragma once

#include <array>
#include <cmath>
#include <cstdint>
#include <map>
#include <optional>
#include <string>

#include "lobby/data/quest_tracker.h"
#include "lobby/rules/faults.h"
#include "runtime/record.h"

namespace lobby {

struct WeeklyEvent {
  std::string type;  // a WeeklyEventType
  double finish_time = 0;

  bool operator==(const WeeklyEvent&) const = default;
};

// The seasons of a score table
struct TopRankTabCategoryInfo {
  std::uint32_t duration_months = 0;
  std::int32_t first_season_id = 0;
  double first_season_start_date = 0;  // Unix time in milliseconds
  std::int32_t current_season_id = 0;

  bool operator==(const TopRankTabCategoryInfo&) const = default;
};

struct LoginData {
  // The original records, for keys that have no field here
  runtime::RecordPtr SESSION_CONFIG_RAW, SESSION_DATA_RAW;

  // The player
  std::string app_version_available;           // the newest version of the game, "1.2.10"
  double login_time = 0;                       // the server's game time when it sent the data
  bool is_first = false;                       // true at the first login to this account
  std::optional<std::string> superuser_level;  // only set for developers
  std::optional<double> last_pdata_set_time;   // when the player chose a name
  std::optional<double> last_donation_time, last_support_ticket_sent;
  std::map<std::string, std::string, std::less<>> appfriends_used_in_mines;  // friend's uid -> id of the mine

  // Battles
  std::array<std::uint32_t, 5> duel_hp_tab{};  // health in duels, by league
  std::uint32_t turn_timeout = 0;              // seconds for a turn in duels; 0: the duel's default
  std::optional<std::string> last_duel_uuid;   // a duel whose results haven't been shown yet
  bool dungeon_is_free = false;                // the last run was cut off; the next is free
  std::optional<double> next_firstvictoryreward_time;
  std::map<std::string, TopRankTabCategoryInfo, std::less<>> toprank_tab_info;  // by score table

  // Offers and events. `next_day_time` is when the daily quests are renewed. Once that time has come, it is
  // infinite until the server sends the next one.
  double next_day_time = 0;
  bool waitsForNextDay() const { return std::isinf(next_day_time); }
  std::map<std::string, QuestTracker, std::less<>> daily_quests_tracker;
  std::optional<WeeklyEvent> weeklyevent;  // may be over; use GameSession::active_weeklyevent
  std::optional<std::string> specialact_type;
  double specialact_end = 0;
  double dragonegg_regen_time = 0;
  std::optional<double> secret_chest_unlock_time, lottery_end_time;

  void readSession(const runtime::Record& session, Faults& faults);  // reads the login's record "session"
  void readUser(const runtime::Record& user);                        // reads the login's record "user"
  bool operator==(const LoginData&) const = default;  // the original records are only compared by pointer
};

}  // namespace lobby
