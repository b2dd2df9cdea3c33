#include "server/ranking.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <limits>
#include <nlohmann/json.hpp>

#include "core/formats.h"
#include "lobby/rules/enums.h"
#include "lobby/rules/user_keys.h"
#include "runtime/bytes.h"
#include "server/clean_text.h"
#include "server/game.h"

using lobby::ScoreTableType, runtime::member, runtime::Record, runtime::toInteger, runtime::toNumber,
    runtime::toText, runtime::toUnsigned;
using lobby::UserKey;

namespace server {

static constexpr char seasonsKey[] = "seasons";       // of the saved state in the database
static constexpr char interruptedSeasons[] = "left";  // field of this state; see `seasonToContinue`
static constexpr std::size_t mostListed = 100;

// Returns the months since the year 0.
static int monthOf(double unixTime) {
  const int daysSince1970 = static_cast<int>(std::floor(unixTime / core::MS_IN_DAY));
  const std::chrono::year_month_day date = std::chrono::sys_days(std::chrono::days(daysSince1970));
  const int year = static_cast<int>(date.year());
  const unsigned monthOfYear = static_cast<unsigned>(date.month());  // 1 to 12
  return year * 12 + static_cast<int>(monthOfYear) - 1;
}

// Returns the Unix time at which a month begins. Months are counted from the year 0.
static double startOfMonth(int month) {
  const int year = month / 12;
  const int monthOfYear = month % 12 + 1;
  const std::chrono::sys_days firstDay = std::chrono::year(year) / monthOfYear / 1;
  const auto daysSince1970 = firstDay.time_since_epoch().count();
  return static_cast<double>(daysSince1970) * core::MS_IN_DAY;
}

// Seasons

static int monthsInSeason(const Game& game, const std::string& table) {
  return toInteger(game.rules.value("session.seasons." + table)[0]);
}

// The id of the table's first season in messages, from the settings. The server counts seasons from 0.
static int firstSeasonId(const Game& game, const std::string& table) {
  return toInteger(game.rules.value("session.seasons." + table)[1]);
}

Record Ranking::savedState() {
  const std::optional<Record> saved = game_.database.find(Database::Table::state, seasonsKey);
  if (saved) return *saved;
  // A new database: the first seasons of all tables begin with this month.
  return {{"first_month", monthOf(game_.clock.unixTime())}, {"current", Record::object()}};
}

// Returns when the season with this number begins and ends.
Ranking::TimeSpan Ranking::season(const Record& state, const std::string& table, int number) const {
  const int length = std::max(monthsInSeason(game_, table), 1);
  const int firstMonth = toInteger(state["first_month"]) + number * length;
  return {.start = startOfMonth(firstMonth), .end = startOfMonth(firstMonth + length)};
}

// The key under which the final table of a season is saved
static std::string keyOf(const std::string& table, int number) {
  return table + "/" + std::to_string(number);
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
      state["current"][table] = endSeasonsOf(table, state, now);
    }
    game_.database.save(Database::Table::state, seasonsKey, state);
  });
  spanWithoutSeasonEnd_ = spanOfCurrentSeasons(state);
}

// Returns the time in which the current season of each table has begun and isn't over yet.
Ranking::TimeSpan Ranking::spanOfCurrentSeasons(const Record& state) const {
  static constexpr double never = std::numeric_limits<double>::infinity();
  TimeSpan common{.start = -never, .end = never};
  for (const auto& type : ScoreTableType::all) {
    const std::string table(type.id);
    const int number = toInteger(member(state["current"], table));
    const TimeSpan current = season(state, table, number);
    if (number > 0) common.start = std::max(common.start, current.start);  // there is no season before 0
    common.end = std::min(common.end, current.end);
  }
  return common;
}

// Returns the season that was current at the last call, unless the clock was set. If it was set back from
// season 5 to 3, season 3 continues, and 5 is saved as interrupted, until the clock reaches it again.
int Ranking::seasonToContinue(const std::string& table, Record& state, double now) const {
  const auto hasBegun = [&](int number) { return now >= season(state, table, number).start; };
  const int latest = toInteger(member(state["current"], table));
  Record& savedInterrupted = state[interruptedSeasons][table];
  const int interrupted = toInteger(savedInterrupted);                    // 0 if there is none
  if (interrupted > latest && hasBegun(interrupted)) return interrupted;  // the clock is right again
  if (latest == 0 || hasBegun(latest)) return latest;                     // the usual case

  // The clock was set back to a time before the latest season.
  savedInterrupted = latest;
  int earlier = latest - 1;
  while (earlier > 0 && !hasBegun(earlier)) --earlier;
  return earlier;
}

// Saves the tables of all seasons that are over, and returns the number of the current one.
int Ranking::endSeasonsOf(const std::string& table, Record& state, double now) {
  int number = seasonToContinue(table, state, now);
  while (now >= season(state, table, number).end) {
    game_.database.save(Database::Table::state, keyOf(table, number), listBest(table));
    // These two count what was won during a season. Ratings continue in the next one.
    const bool beginsAtZero = table == ScoreTableType::COINS || table == ScoreTableType::CLAN;
    if (beginsAtZero) game_.database.forgetScores(table);
    ++number;

    // While the clock was ahead for a moment, season 7 may have begun and been interrupted. It is forgotten
    // when season 5 ends; otherwise it would continue later without ending season 6.
    state[interruptedSeasons][table] = 0;
  }
  return number;
}

Record Ranking::seasons() {
  const Record state = savedState();
  Record seasons = Record::object();
  for (const auto& type : ScoreTableType::all) {
    const std::string table(type.id);
    const int firstId = firstSeasonId(game_, table);
    const int currentId = firstId + toInteger(member(state["current"], table));  // the server counts from 0
    const double startOfFirst = season(state, table, /*number=*/0).start;
    // Clients read these values by their positions.
    seasons[table] = {monthsInSeason(game_, table), firstId, startOfFirst, currentId};
  }
  return seasons;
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
  const Record state = savedState();
  const std::string table = ScoreTableType::RATING_CURRENT;  // whose season counts for all tables
  const int currentSeason = toInteger(member(state["current"], table));
  player.record["left_out_until"] = season(state, table, currentSeason).end;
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

  const Record state = savedState();
  const int current = toInteger(member(state["current"], table));
  const int firstId = firstSeasonId(game_, table);
  const int currentId = firstId + current;  // the server counts from 0
  rejectUnless(seasonId >= firstId && seasonId <= currentId, "no such season");

  const int number = seasonId - firstId;
  std::string rows;
  if (number == current) {
    rows = listBest(table);
  } else {
    const auto savedRows = game_.database.find(Database::Table::state, keyOf(table, number));
    rows = toText(savedRows.value_or(""));
  }
  const TimeSpan period = season(state, table, number);
  const double lastMillisecond = period.end - 1;
  return {{"table", runtime::toBase64(runtime::deflate(rows))},
          {"period_start", period.start},
          {"period_end", lastMillisecond}};
}

}  // namespace server
