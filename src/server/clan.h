// One clan as the server keeps it: what the clan alone knows. Names, pictures and ranks of its members come
// from the players' own records whenever somebody gets the clan, so they are never stale.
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

class Clan {
 public:
  Clan(const lobby::ServerVariables& variables, runtime::Record record);
  // Just founded: with citadel, shop and treasury
  static runtime::Record newRecord(const std::string& tag, const std::string& leader, double unixTime);
  // A tag has 5 to 15 Latin letters, digits and single blanks; "" or what is wrong with it, as clients know
  // it
  static const char* faultOf(std::string_view tag);
  static std::string keyOf(std::string_view tag);  // "Wolves" and "WOLVES" are the same clan

  // "snapshot" and "realtime" are as clients read them, without what they need of the members. Only the
  // server knows "members" with their deposits, in the order in which they came, "requests" to join with the
  // time at which each expires, and the "log", newest first.
  const runtime::Record& record() const { return record_; }
  runtime::Record& change();  // is saved then
  bool changed() const { return changed_; }

  std::string tag() const;
  std::string leader() const;  // his id
  std::uint32_t faction() const;
  std::uint32_t insignia() const;
  bool inviteOnly() const;

  // Members
  const runtime::Record& members() const;
  bool has(const std::string& player) const { return members().contains(player); }
  std::uint32_t freePlaces() const;  // for that many more
  void add(const std::string& player, std::uint32_t deposit = 0);
  void remove(const std::string& player);
  // A request to join holds for some days, also one that was denied. 0: there is none
  double requestExpires(const std::string& player) const;
  bool hasPendingRequest(const std::string& player, double unixTime) const {
    return requestExpires(player) > unixTime;
  }

  // Buildings, each with its level
  std::optional<std::uint32_t> building(std::string_view id) const;
  std::uint32_t valueOf(std::string_view building) const;  // what it is good for; 0 without it
  std::uint32_t discounted(std::uint32_t price, std::string_view building) const;
  void build(const std::string& id, std::uint32_t level);

  // The treasury, in coins
  std::uint32_t treasury() const;
  void gain(std::uint32_t coins);
  void pay(std::uint32_t coins);  // or refuses

  // Wars that last, by their ids, and what the ranking counts
  void beginWar(const std::string& id);
  void endWar(const std::string& id);
  void gainPoints(std::uint32_t points);

  void increment(const char* statistic);  // one more
  // Into the log: what happened, to whom, and what else its kind tells
  void note(const char* type, const Player& player, double unixTime, const runtime::Record& more = {});
  void note(const char* type, double unixTime, const runtime::Record& more);

  // As clients read it; full: with its members, the leader first
  runtime::Record describe(Game& game, bool full) const;

 private:
  const lobby::ServerVariables& variables_;
  runtime::Record record_;
  bool changed_ = false;
};

// What others see of a player: his name and picture, his rank, and when he came last
struct Looks {
  explicit Looks(const runtime::Record& values);  // of these paths
  static constexpr const char* paths[] = {"session.personal_data.name", "session.personal_data.avatar_url",
                                          "user.inv_items.items.mrank.N", "user.reg_date",
                                          "user.last_login_ms"};
  std::string name, avatar;
  std::uint32_t rank;
  double visit;  // Unix time in milliseconds
};
Looks looksOf(Game& game, const std::string& player);
runtime::Record describeClan(const runtime::Record& clan,
                             const std::function<Looks(const std::string& player)>& look, bool full);

// An invite-only clan hears that he would like to come; once, until that expires.
void askToJoin(Game& game, Player& player, Clan& clan);
// Takes the player into his clan, or refuses. Also what an accepted request ends with.
void joinClan(Game& game, Player& player, Clan& clan);
// He leaves it, or is made to: "MEMBER_LEFT", "MEMBER_KICK".
void leaveClan(Game& game, Player& player, const char* how);

}  // namespace server
