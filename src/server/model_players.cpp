#include "server/model_players.h"

#include <nlohmann/json.hpp>

#include "core/durations.h"
#include "lobby/rules/user_keys.h"
#include "server/first_clans.h"

using lobby::UserKey;
using runtime::member, runtime::Record;

namespace server {

Record modelMergedWithBase(const Record& file, const std::string& name) {
  const Record& model = member(member(file, "players"), name);
  const Record& baseName = member(model, "like");
  if (baseName.is_null()) return model;  // the model has all values itself

  Record merged = modelMergedWithBase(file, runtime::toText(baseName));
  merged.merge_patch(model);
  merged.erase("like");
  return merged;
}

Record modelPlayer(const Record& file, const std::string& name) {
  Record player = modelMergedWithBase(file, name);
  const std::string id = "se@" + name;  // "se" is the platform of players without a network
  const Record clan = clanOfModelPlayer(file, player, id);
  if (!clan.is_null()) player["session"]["clan"] = clan;
  return player;
}

Record newPlayerLike(const Record& file, const std::string& model, double unixTime) {
  Record player = modelPlayer(file, model);
  // Some models simulate players who registered some days ago.
  const double ageDays = runtime::toNumber(member(player, "age_days"));
  player["user"][UserKey::REG_DATE] = unixTime - ageDays * core::MS_IN_DAY;
  player.erase("age_days");
  player["registered"] = unixTime;  // the actual time, which may be later than the model's REG_DATE
  player["session"].erase("clan");  // clans have records of their own
  return player;
}

void replaceRelativeDates(Record& record, double unixTime) {
  if (!record.is_structured()) return;  // neither an object nor a list

  const bool isRelativeDate = record.is_object() && record.size() == 1 && record.contains("days_ago");
  if (isRelativeDate) {
    const double daysAgo = runtime::toNumber(record["days_ago"]);
    record = unixTime - daysAgo * core::MS_IN_DAY;
    return;
  }
  for (Record& value : record) replaceRelativeDates(value, unixTime);
}

}  // namespace server
