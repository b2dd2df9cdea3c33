#include "server/restrictions.h"

#include <nlohmann/json.hpp>

#include "lobby/rules/user_keys.h"
#include "server/game.h"

using lobby::UserKey;
using runtime::member, runtime::Record, runtime::toNumber;

namespace server {

static double unixTimeOf(const Player& player) {
  return player.now + toNumber(member(player.user(), UserKey::REG_DATE));
}

static const Record& standing(const Player& player, const char* how) {
  static const Record none;
  const Record& restriction = member(player.record, how);
  return toNumber(member(restriction, "endtime")) > unixTimeOf(player) ? restriction : none;
}

Record banOf(const Player& player) { return standing(player, "ban"); }
bool isMuted(const Player& player) { return !standing(player, "mute").is_null(); }

void restrict(Player& player, const char* how, double minutes, const std::string& reason) {
  const double end = unixTimeOf(player) + minutes * 60e3;
  player.record[how] = {{"endtime", end}, {"reason", reason}};
}

void release(Player& player, const char* how) { player.record.erase(how); }

void replaceAtLogin(Player& player, Record belongings) { player.record["next"] = std::move(belongings); }

void applyReplacement(Game& game, const std::string& player, const std::function<Record()>& beginner) {
  const Record old = game.database.find(Database::Table::players, player).value();
  if (!old.contains("next")) return;
  Record next = old["next"].is_null() ? beginner() : old["next"];
  game.database.forgetScoresOf(player);
  for (const char* kept : {"key", "logins", "ban", "mute"}) {
    next.erase(kept);
    if (old.contains(kept)) next[kept] = old[kept];
  }
  for (const char* kept :
       {UserKey::CLAN_TAG, UserKey::CLANWAR_ID, UserKey::CLANWAR_REG}) {  // the player stays in the clan
    next["user"].erase(kept);
    if (old["user"].contains(kept)) next["user"][kept] = old["user"][kept];
  }
  game.database.save(Database::Table::players, player, next);
}

}  // namespace server
