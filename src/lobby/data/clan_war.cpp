#include "lobby/data/clan_war.h"

#include <cmath>
#include <nlohmann/json.hpp>
#include <stdexcept>
#include <utility>

#include "core/cell.h"
#include "core/fields.h"
#include "core/packed_records.h"
#include "runtime/text.h"

namespace lobby {

using runtime::member;
using runtime::Record;

static constexpr core::Field<ClanWarPlayerState> state_fields[] = {
    // The history stores each state as a list of values in this order.
    {"hp", &ClanWarPlayerState::hp},         {"x", &ClanWarPlayerState::x},
    {"y", &ClanWarPlayerState::y},           {"nx", &ClanWarPlayerState::nx},
    {"ny", &ClanWarPlayerState::ny},         {"buff", &ClanWarPlayerState::buff},
    {"debuff", &ClanWarPlayerState::debuff}, {"dmg", &ClanWarPlayerState::dmg},
};
static constexpr core::Field<ClanWarPlayerRecord> player_fields[] = {
    {"team", &ClanWarPlayerRecord::team},       {"qvuid", &ClanWarPlayerRecord::qvuid},
    {"name", &ClanWarPlayerRecord::name},       {"avatar", &ClanWarPlayerRecord::avatar},
    {"army", &ClanWarPlayerRecord::army},       {"spells", &ClanWarPlayerRecord::spells},
    {"weapons", &ClanWarPlayerRecord::weapons}, {"act", &ClanWarPlayerRecord::act},
    {"dmg", &ClanWarPlayerRecord::dmg},         {"mrk", &ClanWarPlayerRecord::history_turn_mark},
};
static constexpr core::Field<ClanWarRecord> war_fields[] = {
    {"team_size", &ClanWarRecord::team_size},
    {"reg_date", &ClanWarRecord::reg_date},
    {"clan1_tag", &ClanWarRecord::clan1_tag},
    {"clan2_tag", &ClanWarRecord::clan2_tag},
    {"clan1_insignia", &ClanWarRecord::clan1_insignia},
    {"clan2_insignia", &ClanWarRecord::clan2_insignia},
    {"clan1_score", &ClanWarRecord::clan1_score},
    {"clan2_score", &ClanWarRecord::clan2_score},
    {"turn", &ClanWarRecord::turn},
    {"total_turns", &ClanWarRecord::total_turns},
    {"turn_duration_ms", &ClanWarRecord::turn_duration_ms},
    {"setting", &ClanWarRecord::setting},
    {"flags", &ClanWarRecord::flags},
};

static void throwUnless(bool is_valid, const std::string& fault) {
  if (!is_valid) throw std::runtime_error("clan war, " + fault);
}

// Throws if the state's cell is outside of the largest possible map, since calculations rely on valid cells.
static void checkCell(const ClanWarPlayerState& state, const std::string& place) {
  constexpr std::uint32_t size = core::CellWord::MAX_SIZE;
  const bool is_on_map = state.x < size && state.y < size;
  throwUnless(is_on_map, place + ": no cell of the map");
}

// `values` is a list in the order of `state_fields`.
static ClanWarPlayerState readPastState(const Record& values) {
  const bool is_complete = values.is_array() && values.size() >= std::size(state_fields);
  throwUnless(is_complete, "history: a state is too short");
  Record named_values;  // such as {"hp": 40, "x": 3, ...}
  for (std::size_t i = 0; i < std::size(state_fields); ++i) {
    const std::string name(state_fields[i].name);
    named_values[name] = values[i];
  }
  ClanWarPlayerState state;
  core::readFields<ClanWarPlayerState>(state, named_values, state_fields);
  checkCell(state, "history");
  return state;
}

// Returns a list of past states for each player. In the text, they are ordered by turn: each turn is a list
// with one state for each player.
static std::vector<std::vector<ClanWarPlayerState>> readHistory(const std::string& text,
                                                                std::size_t num_players) {
  std::vector<std::vector<ClanWarPlayerState>> histories(num_players);
  for (const std::string& turn : runtime::split(text, ";")) {
    const Record states = runtime::parse(turn);
    const bool is_complete = states.is_array() && states.size() == num_players;
    throwUnless(is_complete, "history: not one state for each player");
    for (std::size_t i = 0; i < num_players; ++i) {
      const ClanWarPlayerState state = readPastState(states[i]);
      histories[i].push_back(state);
    }
  }
  return histories;
}

// Reads how the war has ended.
static ClanWarResults readResults(const Record& results) {
  const Record& damage = member(results, "team_damage");
  const bool is_complete = damage.is_array() && damage.size() == 2;
  throwUnless(is_complete, "results: no damage for both teams");
  return {.winner = runtime::toUnsigned(member(results, "winner")),
          .turns = runtime::toUnsigned(member(results, "turns")),
          .team_damage = {runtime::toNumber(damage[0]), runtime::toNumber(damage[1])},
          .alive_players = runtime::share(member(results, "alive_players"))};
}

ClanWar::ClanWar(const Record& raw) {
  const Record& snapshot = member(raw, "snapshot");
  throwUnless(member(raw, "id").is_string(), "id: missing");
  throwUnless(snapshot.is_object(), "snapshot: missing");
  id = runtime::toText(member(raw, "id"));
  core::readFields<ClanWarRecord>(*this, snapshot, war_fields);

  // The record contains results once the war is over. Players and map are optional, too.
  const Record& results = member(snapshot, "results");
  if (!results.is_null()) {
    const std::string json = runtime::toText(results);
    final_results = readResults(runtime::parse(json));
  }

  const Record* players_info = core::find(snapshot, "players_info");
  if (players_info) readPlayers(snapshot, *players_info);

  const Record& map = member(snapshot, "map_file");
  if (!map.is_null()) {
    const std::string packed_map = runtime::toText(map);
    map_raw = runtime::share(core::DecompressJSON(packed_map));
  }
}

// Reads the players of both teams, with their states at the end of each past turn.
void ClanWar::readPlayers(const Record& snapshot, const Record& infos) {
  const std::size_t num_players = std::size_t{team_size} * 2;
  const Record& states = member(snapshot, "players_state");
  const bool has_all_infos = infos.is_array() && infos.size() == num_players;
  const bool has_all_states = states.is_array() && states.size() == num_players;
  throwUnless(has_all_infos, "players_info: not one for each player");
  throwUnless(has_all_states, "players_state: not one for each player");

  std::vector<std::vector<ClanWarPlayerState>> histories(num_players);
  const std::string history = runtime::toText(member(snapshot, "history"));  // empty in the first turn
  if (!history.empty()) {
    histories = readHistory(history, num_players);
    // All players have the same number of past states.
    turns_data_available = num_players ? static_cast<std::uint32_t>(histories[0].size()) : 0;
  }

  for (std::size_t i = 0; i < num_players; ++i) {
    // Both records contain fields of the player.
    ClanWarPlayerRecord player;
    core::readFields<ClanWarPlayerRecord>(player, infos[i], player_fields);
    core::readFields<ClanWarPlayerRecord>(player, states[i], player_fields);
    throwUnless(player.team < 2, "players_info: no such team");

    ClanWarPlayerState latest_state;
    core::readFields<ClanWarPlayerState>(latest_state, states[i], state_fields);
    checkCell(latest_state, "players_state");
    const auto index = static_cast<std::uint32_t>(i);
    players.emplace_back(index, std::move(player), std::move(histories[i]), latest_state);
  }
}

ClanWarPlayer* ClanWar::findPlayer(std::string_view qvuid) {
  for (ClanWarPlayer& player : players) {
    if (player.qvuid == qvuid) return &player;
  }
  return nullptr;
}

ClanWarPlayer* ClanWar::findPlayerAt(std::int32_t x, std::int32_t y) {
  for (ClanWarPlayer& player : players) {
    if (player.livesAt(x, y)) return &player;
  }
  return nullptr;
}

std::optional<double> ClanWar::nextTurnIsMs(double now_ms) const {
  if (turn_duration_ms == 0) return {};         // unknown
  const double elapsed_ms = now_ms - reg_date;  // since the start of the war
  const bool is_in_future = elapsed_ms < 0;
  if (is_in_future) return {};

  const double past_turns = std::floor(elapsed_ms / turn_duration_ms);
  const bool is_over = past_turns >= total_turns;
  if (is_over) return {};
  const double ms_since_turn_began = elapsed_ms - past_turns * turn_duration_ms;
  return turn_duration_ms - ms_since_turn_began;
}

std::optional<ClanWarId> ClanWarId::parse(std::string_view id) {
  // Such as "RED", "500", "3", "BLUE", "450", "7", "sand", "20": both clans with their power and insignia,
  // the setting and the map's size. The last field, the war's start, isn't needed here.
  const std::vector<std::string> fields = runtime::split(id, "@");
  if (fields.size() < 8) return {};
  const auto number_at = [&](std::size_t i) {
    const std::string_view field = fields[i];
    return static_cast<std::uint32_t>(runtime::toInteger(field));
  };

  ClanWarId war;
  war.sides[0] = {.tag = fields[0], .power = number_at(1), .insignia = number_at(2)};
  war.sides[1] = {.tag = fields[3], .power = number_at(4), .insignia = number_at(5)};
  war.setting = fields[6];
  war.map_size = number_at(7);
  return war;
}

}  // namespace lobby
