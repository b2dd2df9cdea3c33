#include "lobby/data/clan_war.h"

#include <algorithm>
#include <cmath>
#include <nlohmann/json.hpp>
#include <stdexcept>

#include "core/cell.h"
#include "core/easing.h"
#include "core/fields.h"
#include "core/formats.h"
#include "runtime/text.h"

namespace lobby {

using runtime::member;
using runtime::Record;

static constexpr core::Field<ClanWarPlayerState> stateFields[] = {
    // The history stores each state as a list of values in this order.
    {"hp", &ClanWarPlayerState::hp},         {"x", &ClanWarPlayerState::x},
    {"y", &ClanWarPlayerState::y},           {"nx", &ClanWarPlayerState::nx},
    {"ny", &ClanWarPlayerState::ny},         {"buff", &ClanWarPlayerState::buff},
    {"debuff", &ClanWarPlayerState::debuff}, {"dmg", &ClanWarPlayerState::dmg},
};
static constexpr core::Field<ClanWarPlayerRecord> playerFields[] = {
    {"team", &ClanWarPlayerRecord::team},       {"qvuid", &ClanWarPlayerRecord::qvuid},
    {"name", &ClanWarPlayerRecord::name},       {"avatar", &ClanWarPlayerRecord::avatar},
    {"army", &ClanWarPlayerRecord::army},       {"spells", &ClanWarPlayerRecord::spells},
    {"weapons", &ClanWarPlayerRecord::weapons}, {"act", &ClanWarPlayerRecord::act},
    {"dmg", &ClanWarPlayerRecord::dmg},         {"mrk", &ClanWarPlayerRecord::history_turn_mark},
};
static constexpr core::Field<ClanWarRecord> warFields[] = {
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

ClanWarPlayer::ClanWarPlayer(std::uint32_t index, ClanWarPlayerRecord record,
                             std::vector<ClanWarPlayerState> history, const ClanWarPlayerState& latest)
    : ClanWarPlayerRecord(std::move(record)),
      index(index),
      timeline_(std::move(history)),
      state_index_(timeline_.size()) {  // selects `latest`, which is appended here
  timeline_.push_back(latest);
}

void ClanWarPlayer::setTime(double history_position) {
  const double present = static_cast<double>(timeline_.size() - 1);
  const double position = history_position > 0 ? std::min(history_position, present) : 0;  // 0 also for NaN
  state_index_ = static_cast<std::size_t>(position);
  progress_to_next_ = position - std::floor(position);
}

// The value of a member, such as &ClanWarPlayerState::hp, at the selected time between two states
template <class Number>
std::uint32_t ClanWarPlayer::interpolated(Number ClanWarPlayerState::*member) const {
  const double start = state().*member, end = nextState().*member;
  return static_cast<std::uint32_t>(std::max(0., std::floor(start + (end - start) * progress_to_next_)));
}
std::uint32_t ClanWarPlayer::hp() const { return interpolated(&ClanWarPlayerState::hp); }
std::uint32_t ClanWarPlayer::buff() const { return interpolated(&ClanWarPlayerState::buff); }
std::uint32_t ClanWarPlayer::debuff() const { return interpolated(&ClanWarPlayerState::debuff); }
std::uint32_t ClanWarPlayer::damage_done() const { return interpolated(&ClanWarPlayerState::dmg); }

core::FractionalHex ClanWarPlayer::position() const {
  const auto cellOf = [](const ClanWarPlayerState& state) -> core::FractionalHex {
    const core::Hex hex =
        core::qoffsetToCube(core::OffsetCoord::ODD, {static_cast<int>(state.x), static_cast<int>(state.y)});
    return {double(hex.q), double(hex.r), double(hex.s)};
  };
  return core::hexLerp(cellOf(state()), cellOf(nextState()), core::easing::circ_inout(progress_to_next_));
}

void ClanWarPlayer::setMovementIntent(std::int32_t x, std::int32_t y) {
  timeline_[state_index_].nx = x;  // the cell to move to
  timeline_[state_index_].ny = y;
}
bool ClanWarPlayer::hasMovementIntent() const {
  // `nx` and `ny` are the cell to move to.
  return state().nx != static_cast<std::int32_t>(state().x) ||
         state().ny != static_cast<std::int32_t>(state().y);
}
void ClanWarPlayer::addBuffIntent(std::int32_t weapons) { timeline_[state_index_].buff += weapons; }
void ClanWarPlayer::addDebuffIntent(std::int32_t spells) { timeline_[state_index_].debuff += spells; }

static void check(bool isValid, const std::string& fault) {
  if (!isValid) throw std::runtime_error("clan war, " + fault);
}

// Throws if the state's cell is outside of the largest possible map, since calculations rely on valid cells.
static const ClanWarPlayerState& checked(const ClanWarPlayerState& state, const std::string& place) {
  constexpr std::uint32_t size = core::CellWord::MAX_SIZE;
  check(state.x < size && state.y < size, place + ": no cell of the map");
  return state;
}

// The record is a list of values in the order of `stateFields`.
static ClanWarPlayerState readPastState(const Record& values) {
  check(values.is_array() && values.size() >= std::size(stateFields), "history: a state is too short");
  ClanWarPlayerState state;
  for (std::size_t i = 0; i < std::size(stateFields); ++i) {
    // `member` is a pointer such as &ClanWarPlayerState::hp, in a variant because the types differ.
    const auto readInto = [&](auto member) { core::read(values[i], "history", state.*member); };
    std::visit(readInto, stateFields[i].member);
  }
  return checked(state, "history");
}

// Returns a list of states for each player. The text contains a list of players' states for each turn.
static std::vector<std::vector<ClanWarPlayerState>> readHistory(const std::string& text,
                                                                std::size_t players) {
  std::vector<std::vector<ClanWarPlayerState>> histories(players);
  for (const std::string& turn : runtime::split(text, ";")) {
    const Record states = runtime::parse(turn);
    check(states.is_array() && states.size() == players, "history: not one state for each player");
    for (std::size_t i = 0; i < players; ++i) histories[i].push_back(readPastState(states[i]));
  }
  return histories;
}

static ClanWarResults readResults(const Record& results) {
  const Record& damage = member(results, "team_damage");
  check(damage.is_array() && damage.size() == 2, "results: no damage for both teams");
  return {.winner = runtime::toUnsigned(member(results, "winner")),
          .turns = runtime::toUnsigned(member(results, "turns")),
          .team_damage = {runtime::toNumber(damage[0]), runtime::toNumber(damage[1])},
          .alive_players = runtime::share(member(results, "alive_players"))};
}

ClanWar::ClanWar(const Record& raw) {
  const Record& snapshot = member(raw, "snapshot");
  check(member(raw, "id").is_string(), "id: missing");
  check(snapshot.is_object(), "snapshot: missing");
  id = runtime::toText(member(raw, "id"));
  core::readFields<ClanWarRecord>(*this, snapshot, warFields);

  const Record& results = member(snapshot, "results");
  if (!results.is_null()) final_results = readResults(runtime::parse(runtime::toText(results)));

  if (const Record* infos = core::find(snapshot, "players_info")) readPlayers(snapshot, *infos);

  const Record& map = member(snapshot, "map_file");
  if (!map.is_null()) map_raw = runtime::share(core::DecompressJSON(runtime::toText(map)));
}

void ClanWar::readPlayers(const Record& snapshot, const Record& infos) {
  const Record& states = member(snapshot, "players_state");
  const std::size_t count = std::size_t{team_size} * 2;
  check(infos.is_array() && infos.size() == count, "players_info: not one for each player");
  check(states.is_array() && states.size() == count, "players_state: not one for each player");

  std::vector<std::vector<ClanWarPlayerState>> histories(count);
  const std::string history = runtime::toText(member(snapshot, "history"));
  if (!history.empty()) {
    histories = readHistory(history, count);
    turns_data_available = count ? static_cast<std::uint32_t>(histories[0].size()) : 0;
  }

  for (std::size_t i = 0; i < count; ++i) {
    // Both records contain fields of the player.
    ClanWarPlayerRecord player;
    core::readFields<ClanWarPlayerRecord>(player, infos[i], playerFields);
    core::readFields<ClanWarPlayerRecord>(player, states[i], playerFields);
    check(player.team < 2, "players_info: no such team");

    ClanWarPlayerState latest;
    core::readFields<ClanWarPlayerState>(latest, states[i], stateFields);
    players.emplace_back(static_cast<std::uint32_t>(i), std::move(player), std::move(histories[i]),
                         checked(latest, "players_state"));
  }
}

ClanWarPlayer* ClanWar::findPlayer(std::string_view qvuid) {
  const auto player = std::ranges::find(players, qvuid, &ClanWarPlayer::qvuid);
  return player == players.end() ? nullptr : &*player;
}

ClanWarPlayer* ClanWar::findPlayerAt(std::int32_t x, std::int32_t y) {
  const auto player = std::ranges::find_if(players, [=](const ClanWarPlayer& player) {
    return !player.dead() && static_cast<std::int32_t>(player.state().x) == x &&
           static_cast<std::int32_t>(player.state().y) == y;
  });
  return player == players.end() ? nullptr : &*player;
}

std::optional<double> ClanWar::nextTurnIsMs(double now_ms) const {
  const double elapsed_ms = now_ms - reg_date;  // since the start of the war
  if (elapsed_ms < 0 || turn_duration_ms == 0) return {};
  const double past_turns = std::floor(elapsed_ms / turn_duration_ms);
  if (past_turns >= total_turns) return {};
  const double ms_since_turn_began = elapsed_ms - past_turns * turn_duration_ms;
  return turn_duration_ms - ms_since_turn_began;
}

std::optional<ClanWarId> ClanWarId::parse(std::string_view id) {
  const std::vector<std::string> fields = runtime::split(id, "@");
  if (fields.size() < 8) return {};
  const auto number = [&](std::size_t i) {
    return static_cast<std::uint32_t>(runtime::toInteger(std::string_view(fields[i])));
  };
  const auto sideFrom = [&](std::size_t first) {
    return Side{.tag = fields[first], .power = number(first + 1), .insignia = number(first + 2)};
  };
  return ClanWarId{.sides = {sideFrom(0), sideFrom(3)}, .setting = fields[6], .map_size = number(7)};
}

}  // namespace lobby
