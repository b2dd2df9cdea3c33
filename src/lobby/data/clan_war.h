// A war between two clans, fought in turns on a map of its own. Each fetch creates a new object.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/hex.h"
#include "runtime/record.h"

namespace lobby {

// A player's state at the end of a turn
struct ClanWarPlayerState {
  std::uint32_t hp = 0;               // 0: dead
  std::uint32_t x = 0, y = 0;         // the player's cell: column, row
  std::int32_t nx = 0, ny = 0;        // the cell to move to; the same cell if the player stays
  std::int32_t buff = 0, debuff = 0;  // strength added and removed in that turn
  std::int32_t dmg = 0;               // damage done so far
};

// The fields that are read from the server's records
struct ClanWarPlayerRecord {
  std::uint32_t team = 0;  // 0 blue, 1 red
  std::string qvuid, name, avatar;
  std::int32_t army = 0, spells = 0,
               weapons = 0;  // the player's powers: `spells` weaken an enemy, `weapons` strengthen a friend
  std::uint32_t act = 0;     // the actions that the player has taken in this turn, one bit for each
  std::int32_t dmg = 0;
  std::uint32_t history_turn_mark = 0;  // the turn from which the war is played back for this player
};

class ClanWarPlayer : public ClanWarPlayerRecord {
 public:
  ClanWarPlayer(std::uint32_t index, ClanWarPlayerRecord record, std::vector<ClanWarPlayerState> history,
                const ClanWarPlayerState& latest);

  std::uint32_t index;  // index in the war's list of players; actions identify their target by it

  // Selects the state to show, by its position in the history: 2.25 is a quarter of the way from the third
  // state to the fourth. The history's length or more selects the present, which is also the initial state.
  void setTime(double history_position);
  std::uint32_t hp() const;
  std::uint32_t buff() const;
  std::uint32_t debuff() const;
  std::uint32_t damage_done() const;
  bool dead() const { return hp() == 0; }
  // The last state at or before the selected time, not interpolated
  const ClanWarPlayerState& state() const { return timeline_[state_index_]; }
  core::FractionalHex position() const;

  // These are called when the server has accepted an action. They change the selected state, so that the map
  // shows the action before the turn ends. Players only act while the present state is selected.
  void setMovementIntent(std::int32_t x, std::int32_t y);
  bool hasMovementIntent() const;  // whether the player will leave the cell when the turn ends
  void addBuffIntent(std::int32_t weapons);
  void addDebuffIntent(std::int32_t spells);

 private:
  const ClanWarPlayerState& nextState() const {
    return timeline_[std::min(state_index_ + 1, timeline_.size() - 1)];
  }
  template <class Number>
  std::uint32_t interpolated(Number ClanWarPlayerState::*member) const;

  std::vector<ClanWarPlayerState> timeline_;  // the present is the last element
  std::size_t state_index_;
  double progress_to_next_ = 0;  // towards the next state, 0 to 1
};

struct ClanWarResults {
  std::uint32_t winner = 0;  // the winning team, 0 or 1
  std::uint32_t turns = 0;
  std::array<double, 2> team_damage{};
  runtime::RecordPtr alive_players;  // a list, as sent by the server
};

// The fields that are read from the server's records
struct ClanWarRecord {
  enum Flag : std::uint32_t { FLAG_DEVELOPER = 1 };

  std::string id;  // see ClanWarId
  std::uint32_t team_size = 0;
  double reg_date = 0;  // its start, Unix time in milliseconds
  std::string clan1_tag, clan2_tag;
  std::uint32_t clan1_insignia = 0, clan2_insignia = 0;
  std::uint32_t clan1_score = 0, clan2_score = 0;
  std::uint32_t turn = 0, total_turns = 0;
  std::uint32_t turn_duration_ms = 0;
  std::string setting;  // "sand", "grass", "lava", "mire", "snow" or "wasteland"
  std::uint32_t flags = 0;
};

class ClanWar : public ClanWarRecord {
 public:
  // The modes of the war's screen. The mode for an action is the action's number plus 2.
  enum State : std::uint32_t {
    CLANWAR_STATE_NONE,
    CLANWAR_STATE_HISTORY,
    CLANWAR_STATE_MOVE,
    CLANWAR_STATE_DEBUFF,
    CLANWAR_STATE_BUFF
  };
  enum Action : std::uint32_t { CLANWAR_ACTION_MOVE, CLANWAR_ACTION_DEBUFF, CLANWAR_ACTION_BUFF };

  explicit ClanWar(const runtime::Record& raw);  // {"id", "snapshot"}; throws if the record is broken

  runtime::RecordPtr map_raw;              // for WorldMap::fillupUsingMapFile; null if the record has no map
  std::uint32_t turns_data_available = 0;  // number of states in the history
  std::vector<ClanWarPlayer> players;  // both teams, the first one first; empty if the record has no players
  std::optional<ClanWarResults> final_results;  // not set while the war lasts

  ClanWarPlayer* findPlayer(std::string_view qvuid);            // null if the player doesn't take part
  ClanWarPlayer* findPlayerAt(std::int32_t x, std::int32_t y);  // the living player in this cell, or null
  // Returns the milliseconds until the current turn ends; not set before the war or after its last turn.
  // `now_ms` is the server's Unix time.
  std::optional<double> nextTurnIsMs(double now_ms) const;

 private:
  void readPlayers(const runtime::Record& snapshot, const runtime::Record& infos);
};

// A war's id contains everything that a list of wars shows:
// "clan1@power1@insignia1@clan2@power2@insignia2@setting@map size@start in Unix seconds".
struct ClanWarId {
  struct Side {
    std::string tag;
    std::uint32_t power = 0, insignia = 0;
  };
  static std::optional<ClanWarId> parse(std::string_view id);  // not set if the id is malformed

  std::array<Side, 2> sides;
  std::string setting;
  std::uint32_t map_size = 0;  // width and height in cells
};

}  // namespace lobby
