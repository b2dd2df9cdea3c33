// One clan, with only its own data. Names, pictures and ranks of its members are read from the players'
// records whenever a client gets the clan (`describeClan`), so they are never stale.
#pragma once

#include <cstdint>
#include <nlohmann/json.hpp>
#include <optional>
#include <string>
#include <string_view>

#include "runtime/record.h"

namespace lobby {
struct ServerVariables;
}

namespace server {

class Database;
class Player;

class Clan {
 public:
  Clan(const lobby::ServerVariables& variables, runtime::Record record);

  // Founding. Returns the record of a new clan, with citadel, shop and treasury, but without members.
  struct Founding {
    std::string tag, leader;  // `leader` is a player's id
    double unixMs;
    std::uint32_t faction = 0, insignia = 0;
    bool isInviteOnly = false;
  };
  static runtime::Record newRecord(const Founding& founding);
  // A tag has 5 to 15 Latin letters, digits and single spaces. Returns an error code for clients, or "" if
  // the tag is valid.
  static const char* faultOf(std::string_view tag);
  static std::string keyOf(std::string_view tag);  // in upper case: "Wolves" and "WOLVES" are the same clan

  // "snapshot" and "realtime" are in the format of clients, but without the members' data. The other fields
  // are only for the server: "members" with their deposits, in the order of joining; "requests" to join with
  // their expiry times; "registrations" for the next war; and the "log", newest first.
  const runtime::Record& record() const { return record_; }
  void save(Database& database);

  std::string tag() const;
  std::uint32_t faction() const;
  std::uint32_t insignia() const;
  std::uint32_t score() const;
  bool inviteOnly() const;
  std::string leader() const;  // player id
  void setLeader(const std::string& player);

  // Members
  const runtime::Record& members() const;
  bool has(const std::string& player) const { return members().contains(player); }
  std::uint32_t freePlaces() const;  // how many more members the clan can have
  void add(const std::string& player, std::uint32_t deposit = 0);
  void remove(const std::string& player);
  void countDeposit(const std::string& member, std::uint32_t coins);  // which the member gave to the treasury

  // Requests to join. Each blocks further ones by the same player until it expires, even if the leader has
  // denied it. Times are Unix times in milliseconds.
  double requestExpires(const std::string& player) const;  // 0 if there is none
  bool hasRequest(const std::string& player, double now) const { return requestExpires(player) > now; }
  void addRequest(const std::string& player, double now, double expires);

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

  // Wars. Members register for the next one, each with an entry that names the player in "qvuid". The ids of
  // current wars are shown by clients.
  const runtime::Record& registrations() const;  // the oldest first
  void addRegistration(runtime::Record entry);
  void removeRegistration(const std::string& player);
  void countMissedWar();  // adds 1 to the "missed_wars" of each registered member
  void beginWar(const std::string& id);
  void endWar(const std::string& id);

  // Points count for the ranking of clans.
  std::uint32_t points() const;
  const std::uint32_t formerPoints;  // when this transaction began
  void gainPoints(std::uint32_t points);

  void increment(const char* statistic);  // adds 1 to one of the clan's statistics, such as "joins"

  const runtime::Record& log() const;
  // Adds an entry to the clan's log; `more` has the fields of its type. The first function also adds the
  // player's id and name.
  void addToLog(const char* type, const Player& player, double unixMs, const runtime::Record& more = {});
  void addToLog(const char* type, double unixMs, const runtime::Record& more);

 private:
  runtime::Record record_;
  const lobby::ServerVariables& variables_;
};

}  // namespace server
