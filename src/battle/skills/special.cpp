#include "battle/skills/special.h"

#include "battle/cards/action.h"

namespace battle {

ISpecial* specialOf(const std::string& word) {
  constexpr struct {
    const char* word;
    ISpecial* rule;
  } rules[] = {{"smash", Special_smash},
               {"evaporate", Special_evaporate},
               {"deathcall", Special_deathcall},
               {"sacrifice", Special_sacrifice},
               {"clone", Special_clone},
               {"offering", Special_offering},
               {Action::BERSERK, Special_berserk},
               {Action::TOXIN, Special_toxin},
               {Action::MIRROR, Special_mirror},
               {Action::HORIZON, Special_horizon},
               {Action::VOODOO, Special_voodoo},
               {Action::BANISH, Special_banish},
               {Action::CLOACK, Special_cloack},
               {Action::FROZEN, Special_frozen},
               {Action::ANTIMAGIC, Special_antimagic},
               {Action::SUICIDE, Special_suicide}};
  for (const auto& entry : rules) {
    if (word == entry.word) return entry.rule;
  }
  return nullptr;
}

}  // namespace battle
