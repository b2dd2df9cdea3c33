// Everything that the lobby knows about the account that is logged in. Each login makes a new session and
// forgets the last one whole; so whoever waits for an answer or runs a job holds the session weakly.
// Times are seconds of the game clock; one that is none isn't set.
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

class GameSession {
 public:
  GameSession(const core::GameClock& clock, const core::Language& language, AllItemsDatabase& items,
              PlayerNews& news, runtime::Log& log, const runtime::Clock& device);
  GameSession(const GameSession&) = delete;
  ~GameSession();

  // Reads a login's record: player, prices, clan, quests. An error names everything that is missing or broken
  // in it, and the session is of no use then. Neither the clock nor the server is touched.
  void init(const runtime::Record& bootstrap);
  // Reads such a record again, after an answer got lost or time has passed. Throws as above, and then nothing
  // has changed. All of `login` is new then; player and clan are renewed in place, since views point at what
  // they hold. True: another day has begun, with a bonus of its own.
  bool renew(const runtime::Record& bootstrap);

  // What it stands on
  const core::GameClock& clock;
  const core::Language& language;
  AllItemsDatabase& items;
  PlayerNews& news;  // hears what the player gains
  runtime::Log& log;
  const runtime::Clock& device;
  double serverTime() const;  // Unix time in milliseconds; the device may show another

  // What the login has told; login_data.h is for those who read it
  const std::unique_ptr<LoginData> login;
  ServerVariables server_vars;  // prices, timings and rewards

  // The player
  User user;
  platform::SocialNetworkUser user_profile;
  std::uint32_t latest_server_achmask = 0;
  std::deque<std::uint32_t> achievement_popup_queue;  // bits that wait to be shown

  std::uint32_t mineReward(const InventoryBuildingMine& mine) const;  // at a time

  // What waits for him after the login, and is told only then
  struct Ban {
    std::string reason;
    double endtime = 0;  // Unix time in milliseconds; 0: without end
  };
  std::optional<Ban> ban;
  std::vector<std::string> chestkey_senders;  // friends who sent keys
  std::optional<std::uint32_t> dailybonus_stage;
  bool dailybonus_unanswered = false;  // he has pressed TAKE, and there was no answer
  runtime::RecordPtr inapp_txn;        // what he has paid for, and hasn't got; none: nothing

  // Quests and events
  // [quest, progress, next day], and so on for others; false: there is no such quest
  bool updateQuest(const runtime::Record& quest_update);
  void beginNewDay();                       // once the next day has come
  const WeeklyEvent* active_weeklyevent();  // none: forgotten for good once it is over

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

  // The world map
  runtime::PRNG encounter_roll_rng;
  std::optional<runtime::Point> last_worldmap_viewport_target_ws;

 private:
  void readPlayer(const runtime::Record& session, Faults& faults);
  void readMines(const runtime::Record& session);

  double day_end_ = 0;  // as the server has told it
  std::map<std::string, std::unique_ptr<Clan>, std::less<>> cached_clans_;
  std::deque<ServerVariables> former_vars_;  // before renewals: a view may still point at their prices
};

// What the rules say of one of the player's cards, with his buildings and his VIP account
bool upgradeAvailable(const GameSession& session, const InventoryCard& card);
CardUpgrade cardUpgrade(GameSession& session, const InventoryCard& card);

}  // namespace lobby
