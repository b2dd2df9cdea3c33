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

static constexpr char seasonsKey[] = "seasons";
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

// The number that clients use for the first season of this table. The server itself counts from 0.
static int firstSeasonForClients(const Game& game, const std::string& table) {
  return toInteger(game.rules.value("session.seasons." + table)[1]);
}

Record Ranking::savedState() {
  return game_.database.find(Database::Table::state, seasonsKey)
      .value_or(Record{{"first_month", monthOf(game_.clock.unixTime())}, {"current", Record::object()}});
}

Ranking::Season Ranking::season(const Record& state, const std::string& table, int number) const {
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
  const bool areAllUnchanged = spanWithoutSeasonEnd_.start <= now && now < spanWithoutSeasonEnd_.end;
  if (areAllUnchanged) return;

  static constexpr double never = std::numeric_limits<double>::infinity();
  Season sharedSpan{.start = -never, .end = never};  // by the current seasons of all tables
  game_.database.change([&] {
    Record state = savedState();
    for (const auto& type : ScoreTableType::all) {
      const std::string table(type.id);
      const int number = endSeasonsOf(table, state, now);
      state["current"][table] = number;
      const auto [start, end] = season(state, table, number);
      const bool isFirst = number == 0;  // includes earlier times
      if (!isFirst) sharedSpan.start = std::max(sharedSpan.start, start);
      sharedSpan.end = std::min(sharedSpan.end, end);
    }
    game_.database.save(Database::Table::state, seasonsKey, state);
  });
  spanWithoutSeasonEnd_ = sharedSpan;
}

// Saves the tables of all seasons that are over, and returns the number of the current one.
//
// The system clock may be wrong for some hours. While it is behind, an earlier season is current; afterwards
// the interrupted one continues. If the clock was ahead, the right season is resumed, and ends again later.
// Only if the clock was in the next season, that one continues, since the clock could also have been behind
// since.
int Ranking::endSeasonsOf(const std::string& table, Record& state, double now) {
  const auto hasBegun = [&](int number) { return now >= season(state, table, number).start; };
  int number = toInteger(member(state["current"], table));
  Record& interrupted = state["left"][table];  // the season from which the clock was set back; 0 if it wasn't

  // Skips the seasons before the interrupted one, whose tables are saved already.
  const bool canContinue = toInteger(interrupted) > number && hasBegun(toInteger(interrupted));
  if (canContinue) number = toInteger(interrupted);

  const bool wasClockSetBack = number > 0 && !hasBegun(number);
  if (wasClockSetBack) {
    interrupted = number;
    while (number > 0 && !hasBegun(number)) --number;
  }

  while (now >= season(state, table, number).end) {
    interrupted = 0;
    game_.database.save(Database::Table::state, keyOf(table, number), listBest(table));
    // These count what was won during a season; ratings continue in the next one.
    if (table == ScoreTableType::COINS || table == ScoreTableType::CLAN) game_.database.forgetScores(table);
    ++number;
  }
  return number;
}

Record Ranking::seasons() {
  const Record state = savedState();
  Record seasons = Record::object();
  for (const auto& type : ScoreTableType::all) {
    const std::string table(type.id);
    const int firstForClients = firstSeasonForClients(game_, table);
    const int current = firstForClients + toInteger(member(state["current"], table));
    const double startOfFirst = season(state, table, /*number=*/0).start;
    seasons[table] = {monthsInSeason(game_, table), firstForClients, startOfFirst, current};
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
                      before = toUnsigned(saved[0]);
  if (points <= before) return;
  game_.database.addScore(ScoreTableType::CLAN, {.id = tag, .name = tag, .value = points - before});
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
    if (!score.name.empty()) text += "\n" + cleaned(score.name, score.name.size());
    text += "\b" + std::to_string(score.value) + "\r";
  }
  return text;
}

Record Ranking::fetch(const std::string& table, std::int32_t seasonForClients) {
  const bool exists =
      std::ranges::find(ScoreTableType::all, table, &ScoreTableType::Table::id) != ScoreTableType::all.end();
  rejectUnless(exists, "no such table");
  const Record state = savedState();
  const int current = toInteger(member(state["current"], table));
  const int firstForClients = firstSeasonForClients(game_, table);
  rejectUnless(seasonForClients >= firstForClients && seasonForClients <= firstForClients + current,
               "no such season");

  const int number = seasonForClients - firstForClients;  // on the server, the first season is 0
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
