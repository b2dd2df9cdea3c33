#include "battle/hud/debug_procs.h"

namespace battle {

DebugProcs::DebugProcs(Game& game) : UIComponent(game) {}
void DebugProcs::Switch(int) {}

}  // namespace battle
