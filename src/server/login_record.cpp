#include "server/login_record.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "core/durations.h"
#include "lobby/rules/building_kinds.h"
#include "lobby/rules/enums.h"
#include "lobby/rules/login_keys.h"
#include "lobby/rules/user_keys.h"
#include "runtime/compression.h"
#include "runtime/encodings.h"
#include "runtime/text.h"
#include "server/first_clans.h"

using lobby::LoginKey, lobby::UserKey;

namespace server {

using runtime::member;
using runtime::Record;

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

// In the file, each building has its own prices and effects; the clients' configuration has separate tables
// for these.
static void addBuildings(Record& config, const Record& buildings) {
  const std::string coins = std::to_string(lobby::CurrencyType::CURRENCY_COINS);
  for (const auto& [id, building] : buildings.items()) {
    const std::string key = lobby::BuildingKind::of(id).key();
    if (building.contains("price")) {
      const std::string price = runtime::toText(building["price"]);
      config["SHOP_PRICELIST"].push_back(id + "," + coins + "," + price);  // item, currency, price
    }
    if (building.contains("upgrades")) config["BUILDINGS_UPGRADE_" + key] = building["upgrades"];
    if (building.contains("levels")) config["BUILDINGS_CONFIG_" + key] = building["levels"];
  }
}

// Returns the configuration for clients. In server.json its tables are lists of lines; clients get each table
// as one string.
static Record configOf(const Record& file) {
  Record config = member(file, "config");
  addBuildings(config, member(file, "buildings"));
  for (Record& value : config) {
    const bool isTable =
        value.is_array() && std::ranges::all_of(value, [](const Record& line) { return line.is_string(); });
    if (!isTable) continue;
    const auto lines = value.get<std::vector<std::string>>();
    value = runtime::join(lines, "\n");
  }
  return config;
}

static std::string pack(const Record& record) {
  const std::string compressed = runtime::deflate(record.dump());
  return runtime::toBase64(compressed);
}

std::string packedConfig(const Record& file) { return pack(configOf(file)); }

Record loginRecord(const Record& file, const Record& player, const std::string& qvuid, double unixTime,
                   const std::string& packedConfig) {
  Record user = member(player, "user");
  const bool isModelPlayer = !user.contains(UserKey::REG_DATE);
  if (isModelPlayer) {
    const double ageDays = runtime::toNumber(member(player, "age_days"));
    user[UserKey::REG_DATE] = unixTime - ageDays * core::MS_IN_DAY;
  }
  // The player's game clock counts from the registration.
  const double gameTime = unixTime - runtime::toNumber(user[UserKey::REG_DATE]);
  const bool registersNow = gameTime == 0;

  Record session = member(file, "session");  // the same for all players
  session.update(member(player, "session"));
  session[LoginKey::G_TIME_MS] = gameTime;
  replaceRelativeDates(session, unixTime);

  const bool isPacked = !packedConfig.empty();
  const auto toJsonOrPacked = [isPacked](const Record& record) {
    return isPacked ? pack(record) : record.dump();
  };
  return {{"first_session", registersNow},
          {"user", toJsonOrPacked(user)},
          {"config", isPacked ? packedConfig : configOf(file).dump()},
          {"session", toJsonOrPacked(session)},
          {"qvuid", qvuid}};
}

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

}  // namespace server
