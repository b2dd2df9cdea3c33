// The steps of a new player's first duel, in their order. The lobby shows a tip for each step and sends the
// step to the battle. The battle then allows the moves that the tip asks for, and reports when the player has
// made them.
#pragma once

namespace bridge {

enum class FirstDuelStep {
  over,  // the player has read the last tip, and the battle ends
  sides,
  turns,
  readCard,  // the player keeps a card pressed to read its description
  corners,
  placeImp,
  pirateComes,
  spells,
  castSpark,
  pirateFalls,
  placeSecondImp,
  duelistComes,
  armImp,
  deathcall,
  victory
};

}  // namespace bridge
