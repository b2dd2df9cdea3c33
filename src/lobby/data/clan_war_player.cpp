#include "lobby/data/clan_war_player.h"

#include <cmath>

#include "core/easing.h"

namespace lobby {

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
  double position = 0;  // also for NaN
  if (history_position > 0) position = std::min(history_position, present);

  state_index_ = static_cast<std::size_t>(position);  // rounds down
  progress_to_next_ = position - std::floor(position);
}

// Returns a value of the player at the selected time, which may be between two states. `value` is a member of
// the states, such as &ClanWarPlayerState::hp.
template <class Number>
std::uint32_t ClanWarPlayer::interpolated(Number ClanWarPlayerState::*value) const {
  const double start = state().*value;
  const double end = nextState().*value;
  const double current = start + (end - start) * progress_to_next_;
  return static_cast<std::uint32_t>(std::max(0., std::floor(current)));
}

std::uint32_t ClanWarPlayer::hp() const { return interpolated(&ClanWarPlayerState::hp); }
std::uint32_t ClanWarPlayer::buff() const { return interpolated(&ClanWarPlayerState::buff); }
std::uint32_t ClanWarPlayer::debuff() const { return interpolated(&ClanWarPlayerState::debuff); }
std::uint32_t ClanWarPlayer::damage_done() const { return interpolated(&ClanWarPlayerState::dmg); }

bool ClanWarPlayer::livesAt(std::int32_t x, std::int32_t y) const {
  const auto own_x = static_cast<std::int32_t>(state().x);
  const auto own_y = static_cast<std::int32_t>(state().y);
  const bool is_there = own_x == x && own_y == y;
  return is_there && !dead();
}

// Returns the player's cell in cube coordinates, in which positions between cells can be calculated.
static core::FractionalHex hexOf(const ClanWarPlayerState& state) {
  const core::OffsetCoord cell{.col = static_cast<int>(state.x), .row = static_cast<int>(state.y)};
  const core::Hex hex = core::qoffsetToCube(core::OffsetCoord::ODD, cell);
  return {.q = double(hex.q), .r = double(hex.r), .s = double(hex.s)};
}

core::FractionalHex ClanWarPlayer::position() const {
  const core::FractionalHex start = hexOf(state());
  const core::FractionalHex end = hexOf(nextState());
  const double progress = core::easing::circ_inout(progress_to_next_);  // starts and ends slowly
  return core::hexLerp(start, end, progress);
}

void ClanWarPlayer::setMovementIntent(std::int32_t x, std::int32_t y) {
  ClanWarPlayerState& state = timeline_[state_index_];
  state.nx = x;  // the cell to move to
  state.ny = y;
}

bool ClanWarPlayer::hasMovementIntent() const {
  const auto x = static_cast<std::int32_t>(state().x);
  const auto y = static_cast<std::int32_t>(state().y);
  const bool stays = state().nx == x && state().ny == y;  // `nx` and `ny` are the cell to move to
  return !stays;
}

void ClanWarPlayer::addBuffIntent(std::int32_t weapons) { timeline_[state_index_].buff += weapons; }
void ClanWarPlayer::addDebuffIntent(std::int32_t spells) { timeline_[state_index_].debuff += spells; }

}  // namespace lobby
