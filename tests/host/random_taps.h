// Random taps of a player who doesn't know the rules.
#pragma once

#include <cstddef>

#include "runtime/geometry.h"
#include "runtime/random.h"

namespace host {

template <std::size_t size>
runtime::Point anyOf(const runtime::Point (&places)[size], runtime::Random& random) {
  const auto index = static_cast<std::size_t>(random.next() * static_cast<double>(size));
  return places[index];
}

// Returns a random position for a tap, mostly on the player's cards or the board. Unless `onlyCards` is set,
// it is sometimes on the tool bar or an open dialog.
inline runtime::Point randomTap(runtime::Random& random, bool onlyCards) {
  constexpr runtime::Point cardsInHand[] = {{217, 150}, {122, 245}, {217, 340},
                                            {122, 435}, {217, 530}, {122, 625}};
  constexpr runtime::Point buttons[] = {{690, 670}, {790, 670}, {890, 670}, {590, 670},
                                        {510, 550}, {640, 550}, {640, 580}, {420, 285}};
  // Of all taps, 40% are on the hand, 40% on the board, and 20% on buttons. With `onlyCards`, the hand and
  // the board get half of them each.
  const double kind = random.next() * (onlyCards ? 0.8 : 1);
  if (kind < 0.4) return anyOf(cardsInHand, random);
  if (kind >= 0.8) return anyOf(buttons, random);
  const double x = 350 + 600 * random.next();
  const double y = 80 + 540 * random.next();
  return {x, y};
}

}  // namespace host
