// The deck of a boss: the strongest cards that the boss may have, and some golden cards.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

#include "lobby/rules/deck_preset.h"
#include "runtime/prng.h"

namespace lobby {

class BossDeck {
 public:
  struct LevelRange {
    std::int32_t min, max;
  };
  struct Limits {
    std::uint32_t league;  // the boss may have the same cards as players of this league
    LevelRange levels;
    bool fused_units = false;
    int num_specials = 0;               // number of golden cards, chosen from these:
    const char* special_variants = "";  // such as "red_smash green_toxin"
  };

  // `level_chance` determines the levels of the cards, and `chance` the golden ones.
  BossDeck(const AllItemsDatabase& items, const Limits& limits, runtime::PRNG& level_chance,
           runtime::PRNG& chance);

  const DeckPreset& deck() const { return deck_; }
  const DeckPreset::Cards& levels() const { return levels_; }  // of the cards whose level is above 0

 private:
  struct Candidate {
    const std::string* id;
    std::uint32_t level;
    double strength;
  };
  template <class LeveledCard, class CardKind>
  void takeBest(std::uint32_t category, std::size_t amount);
  template <class LeveledCard, class CardKind>
  std::vector<Candidate> candidatesOf(std::uint32_t category);
  void takeSpecials(runtime::PRNG& chance);

  const AllItemsDatabase& items_;
  const Limits limits_;
  runtime::PRNG& level_chance_;
  DeckPreset deck_;
  DeckPreset::Cards levels_;
};

}  // namespace lobby
