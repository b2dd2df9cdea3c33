// Clans as clients read them. A clan's record only has the ids of its members, so their names, pictures and
// ranks are added here.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "runtime/record.h"

namespace server {

class Clan;
class Game;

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

// How much clients get of a clan. `withMembers` lists all members, the leader first.
enum class ClanDetail { summary, withMembers };

runtime::Record describeClan(Game& game, const Clan& clan, ClanDetail detail);
// The same for a clan's record whose members needn't be in the database: `findProfile` finds their data.
runtime::Record describeClan(const runtime::Record& clan,
                             const std::function<PublicProfile(const std::string& player)>& findProfile,
                             ClanDetail detail);

}  // namespace server
