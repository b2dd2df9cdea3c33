/*
 * Builds the login answer from the server's file and the player's record. Both variants take the
 * player's parts from playersDataOf: loginRecord writes them as plain JSON text, while
 * packedLoginRecord compresses them. The configuration is the same for all players, so
 * packedLoginRecord receives it already packed by packConfig.
 */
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
#include "server/model_players.h"

using lobby::LoginKey, lobby::UserKey;
using runtime::member, runtime::Record;

namespace server {

// In the file, each building has its own prices and effects; the clients' configuration has separate tables
// for these.
static void addBuildings(Record& config, const Record& buildings) {
  const std::string coins = std::to_string(lobby::CurrencyType::CURRENCY_COINS);
  for (const auto& [id, building] : buildings.items()) {
    const std::string key = lobby::BuildingKind::of(id).key();
    if (building.contains("price")) {
      const std::string price = runtime::toText(building["price"]);
      // If the table doesn't exist yet, push_back turns the new null value into a list.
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
  // This must precede the loop: prices are appended to a list, which the loop turns into a string.
  addBuildings(config, member(file, "buildings"));
  for (Record& value : config) {
    // An empty list also counts as a table. Lists with anything but strings stay lists.
    const bool isTable =
        value.is_array() && std::ranges::all_of(value, [](const Record& line) { return line.is_string(); });
    if (!isTable) continue;
    const auto lines = value.get<std::vector<std::string>>();
    value = runtime::join(lines, "\n");
  }
  return config;
}

// The parts that depend on the player
struct PlayersData {
  Record user, session;
  bool registersNow;
};

static PlayersData playersDataOf(const Record& file, const Record& player, double unixTime) {
  Record user = member(player, "user");
  const bool isModelPlayer = !user.contains(UserKey::REG_DATE);
  if (isModelPlayer) {
    const double ageDays = runtime::toNumber(member(player, "age_days"));
    // With an age of 2 days, the date is 172,800,000 ms before now, and this is also the game time
    // below. With an age of 0, the game time is 0, which marks the player as registering now.
    user[UserKey::REG_DATE] = unixTime - ageDays * core::MS_IN_DAY;
  }
  // The player's game clock counts from the registration.
  const double gameTime = unixTime - runtime::toNumber(user[UserKey::REG_DATE]);

  Record session = member(file, "session");  // the same for all players
  // The player's values replace those of the file, key by key; a nested record is replaced as a
  // whole, not merged. The game time is set afterwards, so that neither source can override it.
  session.update(member(player, "session"));
  session[LoginKey::G_TIME_MS] = gameTime;
  replaceRelativeDates(session, unixTime);
  return {.user = std::move(user), .session = std::move(session), .registersNow = gameTime == 0};
}

Record loginRecord(const Record& file, const Record& player, const std::string& qvuid, double unixTime) {
  const PlayersData data = playersDataOf(file, player, unixTime);
  return {{"first_session", data.registersNow},
          {"user", data.user.dump()},
          {"config", configOf(file).dump()},
          {"session", data.session.dump()},
          {"qvuid", qvuid}};
}

static std::string pack(const Record& record) {
  const std::string compressed = runtime::deflate(record.dump());
  // Compressed data is arbitrary bytes, which a JSON string can't hold; Base64 turns them into
  // plain text.
  return runtime::toBase64(compressed);
}

std::string packConfig(const Record& file) { return pack(configOf(file)); }

Record packedLoginRecord(const Record& file, const Record& player, const std::string& qvuid, double unixTime,
                         const std::string& packedConfig) {
  const PlayersData data = playersDataOf(file, player, unixTime);
  return {{"first_session", data.registersNow},
          {"user", pack(data.user)},
          {"config", packedConfig},
          {"session", pack(data.session)},
          {"qvuid", qvuid}};
}

}  // namespace server
