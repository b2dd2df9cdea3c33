// What a login tells, and what is new as a whole after an answer got lost. Whoever adds a field here reads it
// in login_data.cpp, by a name of login_keys.h, and gives the player "rich" a value in server.json.
#pragma once

#include <array>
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
  // The records as they came, for keys that have no field of their own
  runtime::RecordPtr SESSION_CONFIG_RAW, SESSION_DATA_RAW;

  // The player
  std::string app_version_available;           // the newest version of the game, "1.2.10"
  double login_time = 0;                       // the server's game time when it told all this
  bool is_first = false;                       // nobody has played this account before
  std::optional<std::string> superuser_level;  // any: a developer
  std::optional<double> last_pdata_set_time;   // when the player chose his name himself
  std::optional<double> last_donation_time, last_support_ticket_sent;
  std::map<std::string, std::string, std::less<>> appfriends_used_in_mines;  // the mine where a friend works

  // Battles
  std::array<std::uint32_t, 5> duel_hp_tab{};  // health in duels, by league
  std::uint32_t turn_timeout = 0;              // of duels, in seconds; 0: the duel's own
  std::optional<std::string> last_duel_uuid;   // its results haven't been shown
  bool dungeon_is_paid = false;                // for a run that never began
  std::optional<double> next_firstvictoryreward_time;
  std::map<std::string, TopRankTabCategoryInfo, std::less<>> toprank_tab_info;  // by score table

  // Offers and events
  double next_day_time = 0;  // when quests are renewed; infinite until the server has said so for a new day
  std::map<std::string, QuestTracker, std::less<>> daily_quests_tracker;
  std::optional<WeeklyEvent> weeklyevent;  // perhaps over: GameSession::active_weeklyevent knows
  std::optional<std::string> specialact_type;
  double specialact_end = 0;
  double dragonegg_regen_time = 0;
  std::optional<double> secret_chest_unlock_time, lottery_end_time;

  void readSession(const runtime::Record& session, Faults& faults);
  void readUser(const runtime::Record& user);
  bool operator==(const LoginData&) const = default;  // of the records it compares the place
};

}  // namespace lobby
