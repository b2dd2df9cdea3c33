#include "server/replays.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "core/durations.h"
#include "runtime/text.h"
#include "server/game.h"

using runtime::member, runtime::Record, runtime::toNumber, runtime::toText;
using Table = server::Database::Table;

namespace server {

bool Replays::isOld(double unixTime) const {
  const double keptFor = game_.rules.number("rules.database.replay_days") * core::MS_IN_DAY;
  return unixTime + keptFor < game_.clock.unixTime();
}

static constexpr char sizeOfDuelsKey[] = "duels_kept";

// Returns the size of all saved duels in bytes. This sum is saved, since computing it means reading them all.
std::uint64_t Replays::sizeOfDuels() const {
  const std::optional<Record> saved = game_.database.find(Table::state, sizeOfDuelsKey);
  if (!saved) return game_.database.size(Table::duels);
  return (*saved)["bytes"].get<std::uint64_t>();
}

void Replays::setSizeOfDuels(std::uint64_t bytes) {
  game_.database.save(Table::state, sizeOfDuelsKey, {{"bytes", bytes}});
}

// Joins the texts of a list.
static std::string joinTexts(const Record& texts, const char* separator) {
  return runtime::join(texts.get<std::vector<std::string>>(), separator);
}

// Joins cards and their levels, such as "c_yellow_imp:3;c_red_monk:1".
static std::string joinCardLevels(const Record& levels) {
  std::vector<std::string> texts;
  for (const auto& [card, level] : levels.items()) texts.push_back(card + ":" + toText(level));
  return runtime::join(texts, ";");
}

// Returns the duel as clients read it to watch it again.
static Record recordOfDuel(const Duel& duel, const std::string& result, double unixTime) {
  const Record& battle = *duel.setup.battle;
  const Record& first = battle[duel.players[0]];
  const Record& second = battle[duel.players[1]];
  const auto ofBoth = [&](const char* field) { return Record::array({first[field], second[field]}); };
  const Record gamestart = {
      {"nm", ofBoth("name")}, {"hp", ofBoth("hp")}, {"r", ofBoth("rating")}, {"av", ofBoth("avatar")}};
  Record record = {{"gamestart", gamestart},
                   {"creation", unixTime},
                   {"initial_seed", battle["seed"]},
                   {"map", battle["snapshot_id"]},
                   {"first_turn", battle["first_turn_player_index"]},
                   {"result", result},
                   {"log", duel.log()}};
  for (const int side : {0, 1}) {
    const Record& player = side == 0 ? first : second;
    const std::string number = std::to_string(side + 1);
    const std::string prefix = "p" + number + "_init_";  // such as "p1_init_hand"
    record["player" + number] = duel.players[side];
    record[prefix + "hand"] = joinTexts(player["hand"], ",");
    record[prefix + "skills"] = joinTexts(player["skilled_units"], ";");
    record[prefix + "grinds"] = joinCardLevels(player["grinds"]);
  }
  return record;
}

void Replays::keep(const Duel& duel, const std::string& result) {
  keep(duel.uuid, recordOfDuel(duel, result, game_.clock.unixTime()));
}

void Replays::keep(const std::string& uuid, const Record& duel) {
  const std::uint64_t sizeBefore = sizeOfDuels();
  game_.database.save(Table::duels, uuid, duel);
  setSizeOfDuels(sizeBefore + game_.database.size(Table::duels, uuid));

  const std::uint64_t megabytes = game_.rules.number("rules.database.replay_mb");
  const std::uint64_t limit = megabytes << 20;  // in bytes
  if (sizeOfDuels() <= limit) return;
  // The chat's 50 lines may link to duels, which are kept. So at least 10 of 60 duels can be deleted.
  static constexpr std::size_t mostAtOnce = 60;
  for (const std::string& oldest : game_.database.oldestDuels(mostAtOnce)) {
    if (sizeOfDuels() > limit) forgetDuelUnlessInChat(oldest);
  }
}

// Deletes a duel, unless the chat still offers to watch it.
void Replays::forgetDuelUnlessInChat(const std::string& uuid) {
  if (game_.database.mentions(Table::chats, Chat::events, uuid)) return;
  const std::uint64_t all = sizeOfDuels();
  const std::uint64_t freed = game_.database.size(Table::duels, uuid);
  setSizeOfDuels(all - std::min(all, freed));  // never less than 0
  game_.database.remove(Table::duels, uuid);
}

// Returns the next few ids after the one that was checked last, and remembers the last of them. After the end
// of the table, begins again with the first.
std::vector<std::string> Replays::nextIds(Table table, std::string& lastChecked) const {
  static constexpr std::size_t checkedAtOnce = 3;
  std::vector<std::string> ids = game_.database.idsAfter(table, lastChecked, checkedAtOnce);
  lastChecked = ids.empty() ? "" : ids.back();
  return ids;
}

void Replays::forgetOldDuels() {
  static constexpr const char* pathOfTime[] = {"creation"};
  for (const std::string& id : nextIds(Table::duels, lastCheckedDuel_)) {
    const Record values = game_.database.values(Table::duels, id, pathOfTime);
    const double savedAt = toNumber(values[0]);
    if (isOld(savedAt)) forgetDuelUnlessInChat(id);
  }
}

void Replays::forgetOldWars() {
  for (const std::string& id : nextIds(Table::wars, lastCheckedWar_)) {
    const ClanWar war(game_.rules, *game_.database.find(Table::wars, id));
    const double beganAt = toNumber(member(war.snapshot(), "reg_date"));
    const bool isOldWar = war.over() && isOld(beganAt);
    if (isOldWar && !isLinkedInLogOrMail(id, war)) game_.database.remove(Table::wars, id);
  }
}

// Whether a clan's log or a fighter's mail still offers to watch the war
bool Replays::isLinkedInLogOrMail(const std::string& id, const ClanWar& war) const {
  for (const std::uint32_t team : {0u, 1u}) {
    const std::string clanKey = Clan::keyOf(war.tag(team));
    if (game_.database.mentions(Table::clans, clanKey, id)) return true;
  }
  for (const ClanWar::Fighter& fighter : war.fighters()) {
    if (game_.database.mentions(Table::mailboxes, fighter.id, id)) return true;
  }
  return false;
}

}  // namespace server
