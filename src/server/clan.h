// One clan, with only its own data. Names, pictures and ranks of its members are read from the players'
// records whenever a client gets the clan, so they are never stale.
#pragma once

#include <cstdint>
#include <functional>
#include <nlohmann/json.hpp>
#include <optional>
#include <string>
#include <string_view>

#include "runtime/record.h"

namespace lobby {
struct ServerVariables;
}

namespace server {

class Game;
class Player;

// How much clients get of a clan. `withMembers` lists all members, the leader first.
enum class ClanDetail { summary, withMembers };

class Clan {
 public:
  Clan(const lobby::ServerVariables& variables, runtime::Record record);
  // The record of a newly founded clan, with citadel, shop and treasury
  static runtime::Record newRecord(const std::string& tag, const std::string& leader, double unixMs);
  // A tag has 5 to 15 Latin letters, digits and single spaces. Returns an error code for clients, or "" if
  // the tag is valid.
  static const char* faultOf(std::string_view tag);
  static std::string keyOf(std::string_view tag);  // in upper case: "Wolves" and "WOLVES" are the same clan

  // "snapshot" and "realtime" are in the format of clients, but without the members' data. The other fields
  // are only for the server: "members" with their deposits, in the order of joining; "requests" to join with
  // their expiry times; and the "log", newest first.
  runtime::Record record;

  std::string tag() const;
  std::string leader() const;  // player id
  std::uint32_t faction() const;
  std::uint32_t insignia() const;
  bool inviteOnly() const;

  // Members
  const runtime::Record& members() const;
  bool has(const std::string& player) const { return members().contains(player); }
  std::uint32_t freePlaces() const;  // how many more members the clan can have
  void add(const std::string& player, std::uint32_t deposit = 0);
  void remove(const std::string& player);
  // The Unix time at which the player's request to join expires, even if the leader has denied it; 0 if there
  // is none. Until then, further requests are rejected.
  double requestExpires(const std::string& player) const;
  bool hasPendingRequest(const std::string& player, double unixMs) const {
    return requestExpires(player) > unixMs;
  }

  // Returns the level of one of the clan's buildings; not set if it isn't built.
  std::optional<std::uint32_t> building(std::string_view id) const;
  std::uint32_t valueOf(std::string_view building) const;  // its effect, such as a discount; 0 if not built
  // Returns the price after the building's discount.
  std::uint32_t discounted(std::uint32_t price, std::string_view building) const;
  // Called when a building was bought (level 0) or upgraded to this level.
  void build(const std::string& id, std::uint32_t level);

  // The treasury, in coins
  std::uint32_t treasury() const;
  void gain(std::uint32_t coins);  // adds them to the treasury
  void pay(std::uint32_t coins);   // throws a CodedRefusal if the treasury has fewer

  // Add and remove the id of a war, which clients show as long as it lasts.
  void beginWar(const std::string& id);
  void endWar(const std::string& id);

  // Points count for the ranking of clans.
  std::uint32_t points() const;
  const std::uint32_t formerPoints;  // when this transaction began
  void gainPoints(std::uint32_t points);

  void increment(const char* statistic);  // adds 1 to one of the clan's statistics, such as "joins"
  // Adds an entry to the clan's log; `more` has the fields of its type. The first function also adds the
  // player's id and name.
  void addToLog(const char* type, const Player& player, double unixMs, const runtime::Record& more = {});
  void addToLog(const char* type, double unixMs, const runtime::Record& more);

  runtime::Record describe(Game& game, ClanDetail detail) const;  // for clients

 private:
  const lobby::ServerVariables& variables_;
};

// What others see of a player: name, picture, rank and last visit
struct PublicProfile {
  explicit PublicProfile(const runtime::Record& values);  // the values at `paths`, in their order
  enum : std::size_t { NAME, AVATAR, RANK, REGISTERED_AT, MS_FROM_REGISTRATION_TO_LOGIN };
  static constexpr const char* paths[] = {"session.personal_data.name", "session.personal_data.avatar_url",
                                          "user.inv_items.items.mrank.N", "user.reg_date",
                                          "user.last_login_ms"};
  std::string name, avatar;
  std::uint32_t rank;
  double lastVisit;  // Unix time in milliseconds
};
PublicProfile profileOf(Game& game, const std::string& player);  // reads it from the database
// Returns a clan's record in the format of clients; `findProfile` finds the data of the leader and members.
runtime::Record describeClan(const runtime::Record& clan,
                             const std::function<PublicProfile(const std::string& player)>& findProfile,
                             ClanDetail detail);

// Sends a request to join to the leader of an invite-only clan. Further ones are rejected until it expires.
void askToJoin(Game& game, Player& player, Clan& clan);
// Adds the player to an open clan, or to one whose leader has accepted the request. Throws a CodedRefusal if
// the player can't join.
void joinClan(Game& game, Player& player, Clan& clan);
// Removes the player from the clan. `logType` is the type of the log entry: "MEMBER_LEFT" or "MEMBER_KICK".
void leaveClan(Game& game, Player& player, const char* logType);

}  // namespace server
