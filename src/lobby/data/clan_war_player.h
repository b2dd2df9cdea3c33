// A player in a clan war. The war can be played back, so each player has a timeline: the states at the end of
// all past turns, and the present one. The map shows any moment of it, even between two states.
#pragma once

#include <algorithm>
#include <cstdint>
#include <string>
#include <vector>

#include "core/hex.h"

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
  bool livesAt(std::int32_t x, std::int32_t y) const;  // whether the player is alive and in this cell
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

}  // namespace lobby
