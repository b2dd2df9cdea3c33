#include "battle/dungeon/dungeon_phase.h"

#include "battle/dungeon/mode_dungeon.h"
#include "battle/dungeon/rooms/dungeon_trap.h"

namespace battle {

void DungeonPhase::Begin() {
  isActive_ = true;
  RunTrapsFrom(/*index=*/0);
}

// Lets one trap act. When it has finished, this function is called for the next one.
void DungeonPhase::RunTrapsFrom(std::size_t index) {
  if (room_.mode.isEnded) return;  // for example, because a trap has killed the hero
  const bool haveAllActed = index >= room_.traps().size();
  if (haveAllActed) {
    isActive_ = false;
    return room_.enemyPhase.Begin();
  }

  DungeonTrap& trap = *room_.traps()[index];
  const auto runNextTrap = [this, index] { RunTrapsFrom(index + 1); };
  trap.UpdateState(room_.callback(runNextTrap));
}

}  // namespace battle
