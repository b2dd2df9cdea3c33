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

static constexpr char seasonsKey[] = "seasons", interruptedSeasons[] = "left";
static constexpr std::size_t mostListed = 100;

// Returns the months since the year 0.
static int monthOf(double unixTime) {
  const int days = static_cast<int>(std::floor(unixTime / core::MS_IN_DAY));
  const std::chrono::year_month_day date = std::chrono::sys_days(std::chrono::days(days));
  return static_cast<int>(date.year()) * 12 + static_cast<int>(static_cast<unsigned>(date.month())) - 1;
}

// Returns the Unix time at which a month begins. Months are counted from the year 0.
static double startOfMonth(int month) {
  const std::chrono::sys_days first = std::chrono::year(month / 12) / (month % 12 + 1) / 1;
  return static_cast<double>(first.time_since_epoch().count()) * core::MS_IN_DAY;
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
  return game_.database.find(Database::Table::state, seasonsKey)
      .value_or(Record{{"first_month", monthOf(game_.clock.unixTime())}, {"current", Record::object()}});
}

Ranking::TimeSpan Ranking::season(const Record& state, const std::string& table, int number) const {
  const int length = std::max(monthsInSeason(game_, table), 1);
  const int month = toInteger(state["first_month"]) + number * length;
  return {.start = startOfMonth(month), .end = startOfMonth(month + length)};
}

// The key under which the final table of a season is saved
static std::string keyOf(const std::string& table, int number) {
  return table + "/" + std::to_string(number);
}

void Ranking::endSeasons() {
  const double now = game_.clock.unixTime();
  // Each transaction calls this, so the time in which there is nothing to do is cached.
  const bool areAllUnchanged = spanWithoutSeasonEnd_.start <= now && now < spanWithoutSeasonEnd_.end;
  if (areAllUnchanged) return;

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

// The time in which the current seasons of all tables last. The clock may leave it in both directions.
Ranking::TimeSpan Ranking::spanOfCurrentSeasons(const Record& state) const {
  static constexpr double never = std::numeric_limits<double>::infinity();
  TimeSpan common{.start = -never, .end = never};
  for (const auto& type : ScoreTableType::all) {
    const std::string table(type.id);
    const int number = toInteger(member(state["current"], table));
    const auto [start, end] = season(state, table, number);
    if (number > 0) common.start = std::max(common.start, start);  // there is no season before 0
    common.end = std::min(common.end, end);
  }
  return common;
}

// Returns the season that was current at the last call, unless the clock was set. If it was set back from
// season 5 to 3, season 3 continues, and 5 is saved as interrupted, until the clock reaches it again.
int Ranking::seasonToContinue(const std::string& table, Record& state, double now) const {
  const auto hasBegun = [&](int number) { return now >= season(state, table, number).start; };
  const int latest = toInteger(member(state["current"], table));
  Record& savedInterrupted = state[interruptedSeasons][table];
  const int interrupted = toInteger(savedInterrupted);  // 0 if there is none
  if (interrupted > latest && hasBegun(interrupted)) return interrupted;
  if (latest == 0 || hasBegun(latest)) return latest;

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
    // These count what was won during a season; ratings continue in the next one.
    if (table == ScoreTableType::COINS || table == ScoreTableType::CLAN) game_.database.forgetScores(table);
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
    seasons[table] = {monthsInSeason(game_, table), firstId, startOfFirst, currentId};
  }
  return seasons;
}

// Scores

void updateRatings(Database& database, const std::string& player, const Record& record) {
  static constexpr std::pair<const char*, const char*> ratings[] = {
      // tables, and keys in the record
      {ScoreTableType::RATING_CURRENT, UserKey::RATING},
      {ScoreTableType::MMR, UserKey::RATING_ELO}};
  const std::string name = toText(member(member(member(record, "session"), UserKey::PERSONAL_DATA), "name"));
  for (const auto& [table, key] : ratings) {
    database.setScore(table, {player, name, toUnsigned(member(member(record, "user"), key))});
  }
}

void Ranking::update(const Player& player) {
  const double leftOutUntil = toNumber(member(player.record, "left_out_until"));
  if (leftOutUntil > game_.clock.unixTime()) return;
  updateRatings(game_.database, player.id, player.record);
  const std::uint32_t coins = player.coinsEarned(), before = player.formerCoinsEarned;
  if (coins > before) {
    game_.database.addScore(ScoreTableType::COINS, {player.id, player.name(), coins - before});
  }
}

void Ranking::update(const Clan& clan) {
  static constexpr const char* pathOfPoints[] = {"snapshot.points"};
  const std::string tag = clan.tag();
  const Record saved = game_.database.values(Database::Table::clans, Clan::keyOf(tag), pathOfPoints);
  const std::uint32_t points = toUnsigned(member(member(clan.record(), "snapshot"), "points")),
                      savedPoints = toUnsigned(saved[0]);  // the clan is saved after this call
  if (points <= savedPoints) return;
  game_.database.addScore(ScoreTableType::CLAN, {.id = tag, .name = tag, .value = points - savedPoints});
}

void Ranking::leaveOut(Player& player) {
  const Record state = savedState();
  const std::string table = ScoreTableType::RATING_CURRENT;
  const int currentSeason = toInteger(member(state["current"], table));
  player.record["left_out_until"] = season(state, table, currentSeason).end;
  game_.database.forgetScoresOf(player.id);
}

// Tables

// A row is "id\nname\bvalue\r", or "id\bvalue\r" for players without a name, whom clients call "Anonymous".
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
  const bool exists =
      std::ranges::find(ScoreTableType::all, table, &ScoreTableType::Table::id) != ScoreTableType::all.end();
  rejectUnless(exists, "no such table");
  const Record state = savedState();
  const int current = toInteger(member(state["current"], table));
  const int firstId = firstSeasonId(game_, table);
  rejectUnless(seasonId >= firstId && seasonId <= firstId + current, "no such season");

  const int number = seasonId - firstId;  // the server counts from 0
  const auto savedList = [&] {
    return toText(game_.database.find(Database::Table::state, keyOf(table, number)).value_or(""));
  };
  const std::string rows = number == current ? listBest(table) : savedList();
  const auto [start, end] = season(state, table, number);
  const double lastMillisecond = end - 1;
  return {{"table", runtime::toBase64(runtime::deflate(rows))},
          {"period_start", start},
          {"period_end", lastMillisecond}};
}

}  // namespace server
