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
static constexpr std::size_t listed = 100;

// Months since the year 0

static int monthOf(double unixTime) {
  const std::chrono::year_month_day date =
      std::chrono::sys_days(std::chrono::days(static_cast<int>(std::floor(unixTime / core::MS_IN_DAY))));
  return static_cast<int>(date.year()) * 12 + static_cast<int>(static_cast<unsigned>(date.month())) - 1;
}

static double startOf(int month) {
  const std::chrono::sys_days first = std::chrono::year(month / 12) / (month % 12 + 1) / 1;
  return static_cast<double>(first.time_since_epoch().count()) * core::MS_IN_DAY;
}

// Seasons. The rules have their length in months, and the number of the first one.

static const Record& rulesOf(const Game& game, const std::string& table) {
  return game.rules.value("session.seasons." + table);
}

Record Ranking::state() {
  return game_.database.find(Database::Table::state, seasonsKey)
      .value_or(Record{{"first_month", monthOf(game_.clock.unixTime())}, {"current", Record::object()}});
}

Ranking::Season Ranking::season(const Record& state, const std::string& table, int number) const {
  const int length = std::max(toInteger(rulesOf(game_, table)[0]), 1),
            month = toInteger(state["first_month"]) + number * length;
  return {startOf(month), startOf(month + length)};
}

static std::string keyOf(const std::string& table, int number) {
  return table + "/" + std::to_string(number);
}

// The system clock may be wrong for some hours. If it was ahead, seasons that ended too early are resumed,
// and end again later. While it is behind, no season ends. Once it is right, everything continues as before.
void Ranking::endSeasons() {
  const double now = game_.clock.unixTime();
  if (running_.start <= now && now < running_.end) return;
  static constexpr double never = std::numeric_limits<double>::infinity();
  Season running{-never, never};
  game_.database.change([&] {
    Record state = this->state();
    for (const auto& type : ScoreTableType::all) {
      const std::string table(type.id);
      int number = toInteger(member(state["current"], table));
      Record& left = state["left"][table];  // the season before the clock was set back
      if (const int former = toInteger(left); former > number && now >= season(state, table, former).start) {
        number = former;
      }
      if (number > 0 && now < season(state, table, number).start) left = number;
      while (number > 0 && now < season(state, table, number).start) --number;
      for (; now >= season(state, table, number).end; ++number) {
        left = 0;
        game_.database.save(Database::Table::state, keyOf(table, number), best(table));
        if (table == ScoreTableType::COINS || table == ScoreTableType::CLAN)
          game_.database.forgetScores(table);
      }
      state["current"][table] = number;
      const auto [start, end] = season(state, table, number);
      if (number > 0) running.start = std::max(running.start, start);
      running.end = std::min(running.end, end);
    }
    game_.database.save(Database::Table::state, seasonsKey, state);
  });
  running_ = running;
}

Record Ranking::seasons() {
  const Record state = this->state();
  Record seasons = Record::object();
  for (const auto& type : ScoreTableType::all) {
    const std::string table(type.id);
    const Record& rules = rulesOf(game_, table);
    seasons[table] = {rules[0], rules[1], season(state, table, 0).start,
                      toInteger(rules[1]) + toInteger(member(state["current"], table))};
  }
  return seasons;
}

// Scores

void updateRatings(Database& database, const std::string& player, const Record& record) {
  static constexpr std::pair<const char*, const char*> ratings[] = {
      {ScoreTableType::RATING_CURRENT, UserKey::RATING}, {ScoreTableType::MMR, UserKey::RATING_ELO}};
  const std::string name = toText(member(member(member(record, "session"), UserKey::PERSONAL_DATA), "name"));
  for (const auto& [table, value] : ratings) {
    database.setScore(table, {player, name, toUnsigned(member(member(record, "user"), value))});
  }
}

void Ranking::update(const Player& player) {
  const Record& leftOut = member(player.record, "left_out_until");
  if (toNumber(leftOut) > game_.clock.unixTime()) return;
  updateRatings(game_.database, player.id, player.record);
  const std::uint32_t earned = player.coinsEarned();
  if (earned > player.formerCoinsEarned) {
    game_.database.addScore(ScoreTableType::COINS,
                            {player.id, player.name(), earned - player.formerCoinsEarned});
  }
}

void Ranking::update(const Clan& clan) {
  static constexpr const char* points[] = {"snapshot.points"};
  const std::string tag = clan.tag();
  const std::uint32_t now = toUnsigned(member(member(clan.record(), "snapshot"), "points")),
                      before = toUnsigned(
                          game_.database.values(Database::Table::clans, Clan::keyOf(tag), points)[0]);
  if (now > before) game_.database.addScore(ScoreTableType::CLAN, {tag, tag, now - before});
}

void Ranking::leaveOut(Player& player) {
  const Record state = this->state();
  const std::string table = ScoreTableType::RATING_CURRENT;
  player.record["left_out_until"] = season(state, table, toInteger(member(state["current"], table))).end;
  game_.database.forgetScoresOf(player.id);
}

// Tables

// A row is "id\nname\bvalue\r". Clients call players without a name "Anonymous".
std::string Ranking::best(const std::string& table) {
  std::string text;
  for (const Database::Score& score : game_.database.bestScores(table, listed)) {
    text += score.id + (score.name.empty() ? "" : "\n" + cleaned(score.name, score.name.size())) + "\b" +
            std::to_string(score.value) + "\r";
  }
  return text;
}

Record Ranking::fetch(const std::string& table, std::int32_t number) {
  demand(
      std::ranges::find(ScoreTableType::all, table, &ScoreTableType::Table::id) != ScoreTableType::all.end(),
      "no such table");
  const Record state = this->state();
  const int current = toInteger(member(state["current"], table)), first = toInteger(rulesOf(game_, table)[1]);
  demand(number >= first && number <= first + current, "no such season");
  const int asked = number - first;
  const std::string text =
      asked == current
          ? best(table)
          : toText(game_.database.find(Database::Table::state, keyOf(table, asked)).value_or(""));
  const auto [start, end] = season(state, table, asked);
  return {
      {"table", runtime::toBase64(runtime::deflate(text))}, {"period_start", start}, {"period_end", end - 1}};
}

}  // namespace server
