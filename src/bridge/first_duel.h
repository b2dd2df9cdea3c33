// The steps of a new player's first duel, in their order. The lobby shows the tip of each and names it to the
// battle, which opens the board for what the tip asks and reports when it has happened.
#pragma once

namespace bridge {

enum class FirstDuelStep {
  over,  // the last tip has been read, and the battle ends
  sides,
  turns,
  readCard,  // by holding it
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
