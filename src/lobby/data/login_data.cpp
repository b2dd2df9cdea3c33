/*
 * Fills a LoginData from the two records of a login, "session" and "user". readSession hands the
 * larger parts to static helpers that write straight into the struct, while readUser needs only
 * the time conversion from records.h. Required values that are missing or wrong are noted in
 * Faults and reading goes on, whereas absent optional sections leave their fields at the defaults.
 * The helpers count on a fresh LoginData, and login_time must be set before the special act is
 * read.
 */
#include "lobby/data/login_data.h"

#include <nlohmann/json.hpp>
#include <stdexcept>

#include "core/fields.h"
#include "lobby/data/records.h"
#include "lobby/rules/enums.h"
#include "lobby/rules/login_keys.h"
#include "runtime/lists.h"

namespace lobby {

using runtime::member;
using runtime::Record;

static void readWeeklyEvent(LoginData& login, const Record& session) {
  const Record& event = member(session, LoginKey::WEEKLYEVENT);
  if (!event.is_object()) return;
  const std::string type = runtime::toText(member(event, "type"));
  // An event of an unknown type is dropped like a missing one, so weeklyevent stays unset.
  const bool is_known = runtime::holds(WeeklyEventType::all_known, type);
  if (!is_known) return;
  const double finish_time = secondsFromMs(event, "finish_time_ms").value_or(0);
  login.weeklyevent = {type, finish_time};
}

static void readSpecialAct(LoginData& login, const Record& session) {
  const Record& act = member(session, LoginKey::SPECIALACT);
  if (!act.is_object()) return;
  const std::int32_t seconds_left = runtime::toInteger(member(act, "remains"));
  login.specialact_type = runtime::toText(member(act, "type"));
  // The record holds the seconds left, not an end time: with login_time 5000 and 120 seconds left,
  // the act ends at 5120.
  login.specialact_end = login.login_time + seconds_left;
}

static TopRankTabCategoryInfo readSeason(const Record& values) {
  // Further values are allowed but ignored. readSeasons turns the error into a fault of that
  // season.
  const bool is_complete = values.is_array() && values.size() >= 4;
  if (!is_complete) throw std::runtime_error("not a list of four values");
  return {.duration_months = runtime::toUnsigned(values[0]),
          .first_season_id = runtime::toInteger(values[1]),
          .first_season_start_date = runtime::toNumber(values[2]),  // stays in Unix milliseconds
          .current_season_id = runtime::toInteger(values[3])};
}

// Reports a required value that is missing or has the wrong type.
static void addTypeFault(Faults& faults, const char* key, const Record& value) {
  const std::string place = std::string("session, ") + key;
  faults.add(place, value.is_null() ? "missing" : "of the wrong type");
}

// Converts a time from milliseconds to seconds. Adds a fault if it isn't a number.
static double requiredSeconds(const Record& session, const char* key, Faults& faults) {
  const Record& milliseconds = member(session, key);
  // A fault doesn't end the conversion, so the caller still gets a number to store. For example,
  // 1500 ms become 1.5 s.
  if (!milliseconds.is_number()) addTypeFault(faults, key, milliseconds);
  return runtime::toNumber(milliseconds) * 0.001;
}

static void readDailyQuests(LoginData& login, const Record& session, Faults& faults) {
  const Record& quests = member(session, LoginKey::DAILY_QUESTS);
  if (!quests.is_object()) {
    addTypeFault(faults, LoginKey::DAILY_QUESTS, quests);
    return;
  }
  // Goes through the known quest types, not through the record, so unknown ids are ignored and an
  // absent quest isn't a fault.
  for (const QuestType& type : QuestType::all_known) {
    const Record* entry = core::find(quests, type.id);
    if (!entry) continue;
    const std::string id(type.id);
    // QuestTracker throws if its entry is broken. Here that costs only this quest, and the loop
    // goes on with the next.
    faults.addIfThrows("session, daily_quests, " + id, [&] {
      const QuestTracker quest(id, *entry);
      login.daily_quests_tracker.emplace(id, quest);
    });
  }
}

static void readHealthInDuels(LoginData& login, const Record& session, Faults& faults) {
  const Record& hp_by_league = member(session, LoginKey::HP_TAB);
  if (!hp_by_league.is_array()) {
    addTypeFault(faults, LoginKey::HP_TAB, hp_by_league);
    return;
  }
  const std::size_t num_leagues = login.duel_hp_tab.size();
  // The sizes must match exactly, since the loop below uses one index for both lists. After a
  // fault, all leagues keep 0.
  if (hp_by_league.size() != num_leagues) {
    faults.add("session, hp_tab", "not one for each league");
    return;
  }
  for (std::size_t league = 0; league < num_leagues; ++league) {
    login.duel_hp_tab[league] = runtime::toUnsigned(hp_by_league[league]);
  }
}

static void readSeasons(LoginData& login, const Record& session, Faults& faults) {
  const Record& seasons = member(session, LoginKey::SEASONS);
  if (!seasons.is_object()) return;
  for (const auto& [table, season] : seasons.items()) {
    // The right side of an assignment is evaluated first, so if readSeason throws, no empty entry
    // is left for this table.
    faults.addIfThrows("session, seasons, " + table,
                       [&] { login.toprank_tab_info[table] = readSeason(season); });
  }
}

void LoginData::readSession(const Record& session, Faults& faults) {
  login_time = requiredSeconds(session, LoginKey::G_TIME_MS, faults);
  next_day_time = requiredSeconds(session, LoginKey::NEXT_DAY_TIME_MS, faults);
  readDailyQuests(*this, session, faults);
  readHealthInDuels(*this, session, faults);

  app_version_available = runtime::toText(member(session, LoginKey::APP_VERSION_AVAILABLE));
  superuser_level = textIn(session, LoginKey::SUPERUSER);
  last_pdata_set_time = secondsFromMs(session, LoginKey::LAST_PDATA_SET_MS);
  turn_timeout = runtime::toUnsigned(member(session, LoginKey::TURN_TIMEOUT));
  last_duel_uuid = textIn(session, LoginKey::LAST_DUEL_UUID);
  // If the last run was cut off, the player has already paid for the next one.
  dungeon_is_free = runtime::toBoolean(member(session, LoginKey::DUNGEON_IS_PAID));

  readWeeklyEvent(*this, session);
  readSpecialAct(*this, session);
  readSeasons(*this, session, faults);
}

// Takes no Faults: a time of the wrong type throws out of here, and the fields after it aren't
// read. Missing times are left unset, except dragonegg_regen_time, which becomes 0.
void LoginData::readUser(const Record& user) {
  last_donation_time = secondsFromMs(user, LoginKey::LAST_DONATION_MS);
  last_support_ticket_sent = secondsFromMs(user, LoginKey::LAST_TICKET_SENT_MS);
  lottery_end_time = secondsFromMs(user, LoginKey::LOTTERY_END_TIME_MS);
  dragonegg_regen_time = secondsFromMs(user, LoginKey::DRAGONEGG_REGEN_TIME_MS).value_or(0);
  secret_chest_unlock_time = secondsFromMs(user, LoginKey::SECRET_END_TIME_MS);
  next_firstvictoryreward_time = secondsFromMs(user, LoginKey::NEXT_FIRST_VICTORY_MS);
}

}  // namespace lobby
