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

// The player's ban or mute; null if there is none, or if it has expired
static const Record& currentRestriction(const Player& player, const char* kind) {
  static const Record none;
  const Record& restriction = member(player.record, kind);
  const bool isCurrent = toNumber(member(restriction, "endtime")) > unixTimeOf(player);
  return isCurrent ? restriction : none;
}

Record banOf(const Player& player) { return currentRestriction(player, "ban"); }
bool isMuted(const Player& player) { return !currentRestriction(player, "mute").is_null(); }

void restrict(Player& player, const char* kind, double minutes, const std::string& reason) {
  const double end = unixTimeOf(player) + minutes * 60e3;
  player.record[kind] = {{"endtime", end}, {"reason", reason}};
}

void liftRestriction(Player& player, const char* kind) { player.record.erase(kind); }

void replaceAtLogin(Player& player, Record belongings) { player.record["next"] = std::move(belongings); }

// Replaces these values by those of the old record, and removes what the old record doesn't have.
static void keepValues(Record& replacement, const Record& old, std::initializer_list<const char*> names) {
  for (const char* name : names) {
    replacement.erase(name);
    if (old.contains(name)) replacement[name] = old[name];
  }
}

void applyReplacement(Game& game, const std::string& player, const std::function<Record()>& beginner) {
  const Record old = game.database.find(Database::Table::players, player).value();
  if (!old.contains("next")) return;
  // `replaceAtLogin` has saved the new record; null stands for that of a beginner.
  const bool startsAgain = old["next"].is_null();
  Record replacement = startsAgain ? beginner() : old["next"];
  game.database.forgetScoresOf(player);
  keepValues(replacement, old, {"key", "logins", "ban", "mute"});
  // The player stays in the clan.
  keepValues(replacement["user"], old["user"],
             {UserKey::CLAN_TAG, UserKey::CLANWAR_ID, UserKey::CLANWAR_REG});
  game.database.save(Database::Table::players, player, replacement);
}

}  // namespace server
