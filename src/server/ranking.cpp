#include "server/ranking.h"

#include <algorithm>
#include <limits>
#include <nlohmann/json.hpp>

#include "lobby/rules/enums.h"
#include "lobby/rules/user_keys.h"
#include "runtime/compression.h"
#include "runtime/encodings.h"
#include "server/clean_text.h"
#include "server/game.h"

using lobby::ScoreTableType, runtime::member, runtime::Record, runtime::toInteger, runtime::toNumber,
    runtime::toText, runtime::toUnsigned;
using lobby::UserKey;

namespace server {

static constexpr std::size_t mostListed = 100;

// Seasons

static constexpr char seasonsKey[] = "seasons";  // of the saved state in the database
// Fields of this state. Each has a season for each table, as in `Seasons::State`. A season is interrupted
// while the system clock is set back to an earlier one, so most tables have none, and 0 or null there.
static constexpr char currentSeasons[] = "current", interruptedSeasons[] = "left";

// What the rules set for a table's seasons
struct SeasonRules {
  int months;   // that a season lasts
  int firstId;  // the first season's id in messages; the server counts seasons from 0
};

static SeasonRules seasonRulesOf(const Game& game, const std::string& table) {
  const Record& values = game.rules.value("session.seasons." + table);  // such as [1, 1, ...]
  return {.months = toInteger(values[0]), .firstId = toInteger(values[1])};
}

Record Ranking::savedState() {
  const std::optional<Record> saved = game_.database.find(Database::Table::state, seasonsKey);
  if (saved) return *saved;
  // A new database: the first seasons of all tables begin with this month.
  return {{"first_month", Seasons::monthOf(game_.clock.unixTime())}, {currentSeasons, Record::object()}};
}

Seasons Ranking::seasonsOf(const std::string& table, const Record& state) const {
  const Seasons::State seasons{.current = toInteger(member(state[currentSeasons], table)),
                               .interrupted = toInteger(member(member(state, interruptedSeasons), table))};
  return {toInteger(state["first_month"]), seasonRulesOf(game_, table).months, seasons};
}

// Writes the table's current seasons into the state, which has to be saved.
static void updateState(Record& state, const std::string& table, const Seasons::State& seasons) {
  Record& interrupted = state[interruptedSeasons][table];
  Record& current = state[currentSeasons][table];
  // Seasons are only interrupted or resumed when the current one changes. Before the first change, null
  // stays.
  const bool hasChanged = seasons.current != toInteger(current);
  if (hasChanged) interrupted = seasons.interrupted;
  current = seasons.current;
}

void Ranking::endSeasons() {
  const double now = game_.clock.unixTime();
  // Each transaction calls this, so the time in which there is nothing to do is cached.
  const bool isNothingDue = spanWithoutSeasonEnd_.start <= now && now < spanWithoutSeasonEnd_.end;
  if (isNothingDue) return;

  Record state;
  game_.database.runTransaction([&] {
    state = savedState();
    for (const auto& type : ScoreTableType::all) {
      const std::string table(type.id);
      Seasons seasons = seasonsOf(table, state);
      endSeasonsOf(table, seasons, now);
      updateState(state, table, seasons.state());
    }
    game_.database.save(Database::Table::state, seasonsKey, state);
  });
  spanWithoutSeasonEnd_ = spanOfCurrentSeasons(state);
}

// The key under which the final table of a season is saved
static std::string keyOf(const std::string& table, int season) {
  return table + "/" + std::to_string(season);
}

// Saves the tables of all seasons that are over, and begins the next ones.
void Ranking::endSeasonsOf(const std::string& table, Seasons& seasons, double now) {
  seasons.followClock(now);
  while (seasons.isCurrentOver(now)) {
    game_.database.save(Database::Table::state, keyOf(table, seasons.current()), listBest(table));
    // These two count what was won during a season. Ratings continue in the next one.
    const bool beginsAtZero = table == ScoreTableType::COINS || table == ScoreTableType::CLAN;
    if (beginsAtZero) game_.database.forgetScores(table);
    seasons.beginNext();
  }
}

// Returns the time in which the current season of each table has begun and isn't over yet.
Seasons::TimeSpan Ranking::spanOfCurrentSeasons(const Record& state) const {
  static constexpr double never = std::numeric_limits<double>::infinity();
  Seasons::TimeSpan common{.start = -never, .end = never};
  for (const auto& type : ScoreTableType::all) {
    const Seasons seasons = seasonsOf(std::string(type.id), state);
    const Seasons::TimeSpan current = seasons.spanOf(seasons.current());
    const bool hasPrevious = seasons.current() > 0;  // which would continue if the clock was set back
    if (hasPrevious) common.start = std::max(common.start, current.start);
    common.end = std::min(common.end, current.end);
  }
  return common;
}

Record Ranking::seasons() {
  const Record state = savedState();
  Record records = Record::object();
  for (const auto& type : ScoreTableType::all) {
    const std::string table(type.id);
    const Seasons seasons = seasonsOf(table, state);
    const auto [months, firstId] = seasonRulesOf(game_, table);
    const int currentId = firstId + seasons.current();
    const double startOfFirst = seasons.spanOf(/*season=*/0).start;
    // Clients read these values by their positions.
    records[table] = {months, firstId, startOfFirst, currentId};
  }
  return records;
}

// Scores

void updateRatings(Database& database, const std::string& player, const Record& record) {
  const Record& personalData = member(member(record, "session"), UserKey::PERSONAL_DATA);
  const std::string name = toText(member(personalData, "name"));
  const Record& user = member(record, "user");
  const std::uint32_t rating = toUnsigned(member(user, UserKey::RATING));
  const std::uint32_t eloRating = toUnsigned(member(user, UserKey::RATING_ELO));
  database.setScore(ScoreTableType::RATING_CURRENT, {.id = player, .name = name, .value = rating});
  database.setScore(ScoreTableType::MMR, {.id = player, .name = name, .value = eloRating});
}

// Updates the player's ratings in the tables, and adds newly earned coins to the table of coins.
void Ranking::update(const Player& player) {
  const double leftOutUntil = toNumber(member(player.record, "left_out_until"));  // see `leaveOut`
  const bool isLeftOut = leftOutUntil > game_.clock.unixTime();
  if (isLeftOut) return;
  updateRatings(game_.database, player.id, player.record);

  const std::uint32_t coins = player.coinsEarned();
  const std::uint32_t coinsBefore = player.formerCoinsEarned;  // when this transaction began
  if (coins <= coinsBefore) return;
  game_.database.addScore(ScoreTableType::COINS,
                          {.id = player.id, .name = player.name(), .value = coins - coinsBefore});
}

// Adds the points that the clan has won in this transaction to the table of clans.
void Ranking::update(const Clan& clan) {
  if (clan.points() <= clan.formerPoints) return;
  const std::uint32_t newPoints = clan.points() - clan.formerPoints;
  game_.database.addScore(ScoreTableType::CLAN, {.id = clan.tag(), .name = clan.tag(), .value = newPoints});
}

void Ranking::leaveOut(Player& player) {
  // The end of this table's season counts for all tables.
  const Seasons seasons = seasonsOf(ScoreTableType::RATING_CURRENT, savedState());
  player.record["left_out_until"] = seasons.spanOf(seasons.current()).end;
  game_.database.forgetScoresOf(player.id);
}

// Tables

// Returns the current best players or clans as the text that clients read. A row is "id\nname\bvalue\r", or
// "id\bvalue\r" for players without a name, whom clients call "Anonymous".
std::string Ranking::listBest(const std::string& table) {
  std::string text;
  for (const Database::Score& score : game_.database.bestScores(table, mostListed)) {
    text += score.id;
    if (!score.name.empty()) text += "\n" + cleaned(score.name);
    text += "\b" + std::to_string(score.value) + "\r";
  }
  return text;
}

Record Ranking::fetch(const std::string& table, std::int32_t seasonId) {
  const auto found = std::ranges::find(ScoreTableType::all, table, &ScoreTableType::Table::id);
  const bool exists = found != ScoreTableType::all.end();
  rejectUnless(exists, "no such table");

  const Seasons seasons = seasonsOf(table, savedState());
  const int firstId = seasonRulesOf(game_, table).firstId;
  const int currentId = firstId + seasons.current();
  rejectUnless(seasonId >= firstId && seasonId <= currentId, "no such season");

  const int season = seasonId - firstId;
  std::string rows;
  if (season == seasons.current()) {
    rows = listBest(table);
  } else {
    const auto savedRows = game_.database.find(Database::Table::state, keyOf(table, season));
    rows = toText(savedRows.value_or(""));
  }
  const Seasons::TimeSpan period = seasons.spanOf(season);
  const double lastMillisecond = period.end - 1;
  return {{"table", runtime::toBase64(runtime::deflate(rows))},
          {"period_start", period.start},
          {"period_end", lastMillisecond}};
}

}  // namespace server
