// Everything that the lobby knows about the account that is logged in. Each login makes a new session and
// forgets the last one whole; so whoever waits for an answer or runs a job holds the session weakly.
// Times are seconds of the game clock; one that is none isn't set.
#pragma once

#include <array>
#include <cstdint>
#include <deque>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/game_clock.h"
#include "core/language.h"
#include "lobby/data/clan.h"
#include "lobby/data/quest_tracker.h"
#include "lobby/data/user.h"
#include "lobby/rules/all_items_database.h"
#include "lobby/rules/card_rules.h"
#include "lobby/rules/mailbox.h"
#include "lobby/rules/server_variables.h"
#include "platform/social_network_user.h"
#include "runtime/clock.h"
#include "runtime/geometry.h"
#include "runtime/log.h"
#include "runtime/prng.h"
#include "runtime/record.h"

namespace lobby {

class SocialPlayerRankTable;

struct WeeklyEvent {
  std::string type;  // a WeeklyEventType
  double finish_time = 0;
};

// The seasons of a score table
struct TopRankTabCategoryInfo {
  std::uint32_t duration_months = 0;
  std::int32_t first_season_id = 0;
  double first_season_start_date = 0;  // Unix time in milliseconds
  std::int32_t current_season_id = 0;
};

class GameSession {
 public:
  GameSession(const core::GameClock& clock, const core::Language& language, AllItemsDatabase& items,
              PlayerNews& news, runtime::Log& log, const runtime::Clock& device);
  GameSession(const GameSession&) = delete;

  // Reads a login's record: player, prices, clan, quests. An error names everything that is missing or broken
  // in it, and the session is of no use then. Neither the clock nor the server is touched.
  void init(const runtime::Record& bootstrap);
  // Reads such a record again, after an answer got lost. Throws as above, and then nothing has changed.
  void renew(const runtime::Record& bootstrap);

  // What it stands on
  const core::GameClock& clock;
  const core::Language& language;
  AllItemsDatabase& items;
  PlayerNews& news;  // hears what the player gains
  runtime::Log& log;
  const runtime::Clock& device;  // for Unix time

  // The login's records as they came, for keys that have no field of their own
  runtime::RecordPtr SESSION_CONFIG_RAW, SESSION_DATA_RAW;

  // The player
  ServerVariables server_vars;
  User user;
  platform::SocialNetworkUser user_profile;
  std::string app_version_available;           // the newest version of the game, "1.2.10"
  double login_time = 0;                       // the server's game time at the login
  bool is_first = false;                       // nobody has played this account before
  std::optional<std::string> superuser_level;  // any: a developer
  std::optional<double> last_pdata_set_time;   // when the player chose his name himself
  std::array<std::uint32_t, 5> duel_hp_tab{};  // health in duels, by league
  std::uint32_t turn_timeout = 0;              // of duels, in seconds; 0: the duel's own
  std::uint32_t latest_server_achmask = 0;
  std::deque<std::uint32_t> achievement_popup_queue;  // bits that wait to be shown

  std::uint32_t mineReward(const InventoryBuildingMine& mine) const;  // at a time

  // What waits for him after the login
  struct Ban {
    std::string reason;
    double endtime = 0;  // Unix time in milliseconds; 0: without end
  };
  std::optional<Ban> ban;
  std::vector<std::string> chestkey_senders;  // friends who sent keys
  std::optional<std::string> last_duel_uuid;  // its results haven't been shown
  bool dungeon_is_paid = false;               // for a run that never began
  std::optional<std::uint32_t> dailybonus_stage;
  runtime::RecordPtr inapp_txn;  // what he has paid for, and hasn't got; none: nothing

  // Offers and events
  double next_day_time = 0;  // when quests are renewed; infinite until the server has said so for a new day
  std::map<std::string, QuestTracker, std::less<>> daily_quests_tracker;
  bool updateQuest(const runtime::Record& quest_update);  // [quest, progress, next day]; false: no such quest
  void beginNewDay();                                     // once next_day_time has come
  const WeeklyEvent* active_weeklyevent();                // none: forgotten for good once it is over
  std::optional<std::string> specialact_type;
  double specialact_end = 0;
  double dragonegg_regen_time = 0;
  std::optional<double> secret_chest_unlock_time, lottery_end_time;
  std::optional<double> next_firstvictoryreward_time;
  std::optional<double> last_donation_time, last_support_ticket_sent;
  std::map<std::string, TopRankTabCategoryInfo, std::less<>> toprank_tab_info;  // by score table

  // Clans, by tag. A clan keeps its place; a later record only renews it.
  Clan* user_clan() const { return user.clanTag ? cachedClan(*user.clanTag) : nullptr; }
  Clan* cachedClan(std::string_view tag) const;
  Clan& precacheClan(const runtime::Record& raw);
  Clan& parseAndCacheClan(std::string_view json);

  // Others
  Mailbox mailbox;
  bool unread_chat_message = false;
  std::map<std::string, std::unique_ptr<User>, std::less<>> cached_users;  // looked up, by cross-platform id
  std::map<std::string, platform::SocialNetworkUser, std::less<>>
      socialuser_map;                                      // every known profile, by uid
  std::vector<std::string> appfriends, appfoes;            // uids of friends who play, and of those who don't
  std::shared_ptr<SocialPlayerRankTable> appfriends_rank;  // for whoever compares them; no login fills it
  void setFriends(const std::vector<platform::SocialNetworkUser>& playing,
                  const std::vector<platform::SocialNetworkUser>& all);
  std::map<std::string, std::string, std::less<>> appfriends_used_in_mines;  // the mine where a friend works

  // The world map
  runtime::PRNG encounter_roll_rng;
  std::optional<runtime::Point> last_worldmap_viewport_target_ws;

 private:
  void readSession(const runtime::Record& session, Faults& faults);
  void readUser(const runtime::Record& user);
  void readMines(const runtime::Record& session);

  std::optional<WeeklyEvent> weeklyevent_;
  std::map<std::string, std::unique_ptr<Clan>, std::less<>> cached_clans_;
};

// What the rules say of one of the player's cards, with his buildings and his VIP account
bool upgradeAvailable(const GameSession& session, const InventoryCard& card);
CardUpgrade cardUpgrade(GameSession& session, const InventoryCard& card);

}  // namespace lobby
