// Random taps of a player who doesn't know the rules.
#pragma once

#include <cstddef>
#include <iterator>

#include "runtime/geometry.h"
#include "runtime/random.h"

namespace host {

// Returns a random position for a tap, mostly on the player's cards or the board. Unless `onlyCards` is set,
// it is sometimes on the tool bar or an open dialog.
inline runtime::Point randomTap(runtime::Random& random, bool onlyCards) {
  const auto pick = [&](const auto& places) {
    return places[static_cast<std::size_t>(random.next() * static_cast<double>(std::size(places)))];
  };
  constexpr runtime::Point hand[] = {{217, 150}, {122, 245}, {217, 340}, {122, 435}, {217, 530}, {122, 625}};
  constexpr runtime::Point others[] = {{690, 670}, {790, 670}, {890, 670}, {590, 670},
                                       {510, 550}, {640, 550}, {640, 580}, {420, 285}};
  const double kind = random.next() * (onlyCards ? 0.8 : 1);
  if (kind < 0.4) return pick(hand);
  return kind < 0.8 ? runtime::Point{350 + 600 * random.next(), 80 + 540 * random.next()} : pick(others);
}

}  // namespace host
