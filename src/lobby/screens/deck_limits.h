// The numbers of cards in the player's deck, at the top of the deck editor, such as "18/20". If the player
// tries to exceed a limit, its number flashes red.
#pragma once

#include "core/frame_loop.h"
#include "lobby/dialogs/view.h"

namespace lobby {

class DeckPreset;
struct InventoryCardSKU;

class DeckLimits {
 public:
  explicit DeckLimits(const Symbol& wg_title);
  void updateDeckInfo(const DeckPreset& deck);
  void updateFlashes();  // once a frame

  struct Limit {
    TextField& label;
    runtime::Rgb color = 0xFFFFFF;
    double flash = 0;  // how strongly it flashes red: 1 at first, then less and less
  };
  // Returns the limit that prevents adding another copy of the card to the deck, or null if there is none.
  Limit* reachedLimit(const DeckPreset& deck, const InventoryCardSKU& card);

 private:
  static void showCount(Limit& limit, std::uint32_t count, std::uint32_t highest);

  const core::FrameLoop& loop_;
  Limit total_, units_, specials_;
};

}  // namespace lobby
