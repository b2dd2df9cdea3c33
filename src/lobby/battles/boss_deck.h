// The deck of a boss: the strongest cards that the boss may have, and some golden cards.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

#include "lobby/rules/deck_preset.h"
#include "runtime/prng.h"

namespace lobby {

struct BossDeck {
  DeckPreset cards;
  DeckPreset::Cards levels;  // by card id, without cards of level 0
};

// What a boss may have
struct BossDeckLimits {
  struct LevelRange {
    std::int32_t min, max;
  };
  std::uint32_t league;  // the same cards as players of this league
  LevelRange levels;     // each card's level is drawn from this range
  bool fused_units = false;
  std::size_t num_golden_cards = 0;            // drawn from these:
  std::vector<std::string> golden_cards = {};  // at least as many ids
};

// `level_chance` draws the levels of the cards, and `chance` the golden ones.
BossDeck bossDeck(const AllItemsDatabase& items, const BossDeckLimits& limits, runtime::PRNG& level_chance,
                  runtime::PRNG& chance);

}  // namespace lobby
