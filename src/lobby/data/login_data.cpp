#include "lobby/data/login_data.h"

#include <algorithm>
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

static void readEvents(LoginData& login, const Record& session) {
  if (const Record& event = member(session, LoginKey::WEEKLYEVENT); event.is_object()) {
    const std::string type = runtime::toText(member(event, "type"));
    if (runtime::holds(WeeklyEventType::all_known, type))
      login.weeklyevent = {type, secondsFromMs(event, "finish_time_ms").value_or(0)};
  }
  if (const Record& act = member(session, LoginKey::SPECIALACT); act.is_object()) {
    const std::int32_t seconds_left = runtime::toInteger(member(act, "remains"));
    login.specialact_type = runtime::toText(member(act, "type"));
    login.specialact_end = login.login_time + seconds_left;
  }
}

static TopRankTabCategoryInfo readSeason(const Record& values) {
  if (!values.is_array() || values.size() < 4) throw std::runtime_error("not a list of four values");
  return {.duration_months = runtime::toUnsigned(values[0]),
          .first_season_id = runtime::toInteger(values[1]),
          .first_season_start_date = runtime::toNumber(values[2]),  // stays in Unix milliseconds
          .current_season_id = runtime::toInteger(values[3])};
}

void LoginData::readSession(const Record& session, Faults& faults) {
  const auto required = [&](const char* key, bool (Record::*isOfType)() const noexcept) -> const Record& {
    const Record& value = member(session, key);
    const bool is_valid = (value.*isOfType)();  // such as value.is_array()
    if (!is_valid)
      faults.add(std::string("session, ") + key, value.is_null() ? "missing" : "of the wrong type");
    return value;
  };

  login_time = runtime::toNumber(required(LoginKey::G_TIME_MS, &Record::is_number)) * 0.001;  // seconds
  next_day_time = runtime::toNumber(required(LoginKey::NEXT_DAY_TIME_MS, &Record::is_number)) * 0.001;

  const Record& quests = required(LoginKey::DAILY_QUESTS, &Record::is_object);
  for (const QuestType& quest : QuestType::all_known) {
    const Record* entry = core::find(quests, quest.id);
    if (!entry) continue;
    const std::string id(quest.id);
    faults.addIfThrows("session, daily_quests, " + id,
                       [&] { daily_quests_tracker.emplace(id, QuestTracker(id, *entry)); });
  }

  const Record& hp_by_league = required(LoginKey::HP_TAB, &Record::is_array);
  if (hp_by_league.size() == duel_hp_tab.size()) {
    std::ranges::transform(hp_by_league, duel_hp_tab.begin(),
                           [](const Record& hp) { return runtime::toUnsigned(hp); });
  } else if (hp_by_league.is_array()) {
    faults.add("session, hp_tab", "not one for each league");
  }

  app_version_available = runtime::toText(member(session, LoginKey::APP_VERSION_AVAILABLE));
  superuser_level = textIn(session, LoginKey::SUPERUSER);
  last_pdata_set_time = secondsFromMs(session, LoginKey::LAST_PDATA_SET_MS);
  turn_timeout = runtime::toUnsigned(member(session, LoginKey::TURN_TIMEOUT));
  last_duel_uuid = textIn(session, LoginKey::LAST_DUEL_UUID);
  dungeon_is_free = runtime::toBoolean(member(session, LoginKey::DUNGEON_IS_PAID));

  readEvents(*this, session);
  if (const Record& seasons = member(session, LoginKey::SEASONS); seasons.is_object()) {
    for (const auto& [table, season] : seasons.items()) {
      faults.addIfThrows("session, seasons, " + table, [&] { toprank_tab_info[table] = readSeason(season); });
    }
  }
}

void LoginData::readUser(const Record& user) {
  last_donation_time = secondsFromMs(user, LoginKey::LAST_DONATION_MS);
  last_support_ticket_sent = secondsFromMs(user, LoginKey::LAST_TICKET_SENT_MS);
  lottery_end_time = secondsFromMs(user, LoginKey::LOTTERY_END_TIME_MS);
  dragonegg_regen_time = secondsFromMs(user, LoginKey::DRAGONEGG_REGEN_TIME_MS).value_or(0);
  secret_chest_unlock_time = secondsFromMs(user, LoginKey::SECRET_END_TIME_MS);
  next_firstvictoryreward_time = secondsFromMs(user, LoginKey::NEXT_FIRST_VICTORY_MS);
}

}  // namespace lobby
