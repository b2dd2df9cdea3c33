// Everything that the lobby knows about the account that is logged in. Each login creates a new session and
// destroys the previous one, so callbacks and jobs only hold weak pointers to it. Times are in seconds of the
// game clock unless noted otherwise.
//
// During a session, newer login records arrive. They replace the server's variables, the player's data
// (`User`) and all other values that change (`LoginData`). Only what is shown once belongs to `LoginNotices`.
#pragma once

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
struct LoginData;
struct WeeklyEvent;

// What a login record reports about the time before the login
struct LoginNotices {
  struct Ban {
    std::string reason;
    double endtime = 0;  // Unix time in milliseconds; 0 if the ban is permanent
  };
  std::optional<Ban> ban;
  std::vector<std::string> chestkey_senders;  // friends who sent keys
  runtime::RecordPtr inapp_txn;  // a paid purchase that hasn't been delivered yet; null if there is none
};

class GameSession {
 public:
  GameSession(const core::GameClock& clock, const core::Language& language, AllItemsDatabase& items,
              PlayerNews& news, runtime::Log& log, const runtime::Clock& device);
  GameSession(const GameSession&) = delete;
  ~GameSession();

  // Reads a login's record: player, prices, clan, quests. If anything is missing or broken, throws one error
  // that lists all of it, and the session can't be used. Doesn't set the clock or contact the server.
  void init(const runtime::Record& bootstrap);
  // Updates the session from a newer login record, for example after a response was lost. If this throws,
  // nothing has changed. `login` is replaced completely. Player and clan are updated in place, since views
  // point to their items. Returns true if a new day has begun, which has its own daily bonus.
  bool renew(const runtime::Record& bootstrap);

  // Dependencies
  const core::GameClock& clock;
  const core::Language& language;
  AllItemsDatabase& items;
  PlayerNews& news;  // notified of the player's gains
  runtime::Log& log;
  const runtime::Clock& device;
  double serverTime() const;          // Unix time in milliseconds; the device's clock may be wrong
  std::uint32_t currentHour() const;  // the number of whole hours since 1970, by the server's clock

  // The login's data; include login_data.h to read them
  const std::unique_ptr<LoginData> login;
  ServerVariables server_vars;  // prices, timings and rewards

  // The player
  User user;
  platform::SocialNetworkUser user_profile;
  std::uint32_t latest_server_achmask = 0;
  std::deque<std::uint32_t> achievement_popup_queue;  // bits of achievements that haven't been shown yet

  std::uint32_t mineReward(const InventoryBuildingMine& mine) const;  // yield of one load, including bonuses

  LoginNotices notices;  // never renewed

  // The row of the daily bonus that the player can take today; not set once it is taken. A newer login record
  // only offers another one on a new day.
  std::optional<std::uint32_t> dailybonus_stage;
  bool dailybonus_unanswered = false;  // the player tapped TAKE, but no answer arrived

  // Quests and events. `quest_update` is a flat list with three values for each quest: its id, the progress,
  // and the time when the next day begins. updateQuest returns false if all ids are unknown.
  bool updateQuest(const runtime::Record& quest_update);
  void beginNewDay();                       // resets the quests; called when the next day begins
  const WeeklyEvent* active_weeklyevent();  // null if there is none; removes an event that is over

  // Clans, by tag. Later records update the same object.
  Clan* user_clan() const { return user.clanTag ? cachedClan(*user.clanTag) : nullptr; }
  Clan* cachedClan(std::string_view tag) const;  // null if no record of this clan was read
  // Reads a clan's record, and keeps the clan. Throws if the record is broken.
  Clan& precacheClan(const runtime::Record& raw);
  Clan& parseAndCacheClan(std::string_view json);

  // Others
  Mailbox mailbox;
  bool unread_chat_message = false;
  // Players whose profiles were looked up, by cross-platform id
  std::map<std::string, std::unique_ptr<User>, std::less<>> cached_users;
  std::map<std::string, platform::SocialNetworkUser, std::less<>>
      socialuser_map;                                      // every known profile, by uid
  std::vector<std::string> appfriends, appfoes;            // uids of friends who play, and of those who don't
  std::shared_ptr<SocialPlayerRankTable> appfriends_rank;  // null, since no feature ranks friends yet
  // Called when the social network has returned the player's friends. `playing` are those who play the game.
  void setFriends(const std::vector<platform::SocialNetworkUser>& playing,
                  const std::vector<platform::SocialNetworkUser>& all);

  // The world map
  runtime::PRNG encounter_roll_rng;
  std::optional<runtime::Point> last_worldmap_viewport_target_ws;

 private:
  void readPlayer(const runtime::Record& session, Faults& faults);
  void readDailyBonus(const runtime::Record& session, Faults& faults);
  void readMineWorkers(const runtime::Record& session);
  void renewServerVariables(ServerVariables&& newer);

  double day_end_ = 0;  // when the current day ends, as sent with the last login record
  std::map<std::string, std::unique_ptr<Clan>, std::less<>> cached_clans_;
  std::deque<ServerVariables> former_vars_;  // old values, kept since views may still point to them
};

// These apply the functions of card_rules.h to a card that the player owns, and take the player's workshops
// and VIP account into account.
bool upgradeAvailable(const GameSession& session, const InventoryCard& card);
CardUpgrade cardUpgrade(GameSession& session, const InventoryCard& card);

}  // namespace lobby
