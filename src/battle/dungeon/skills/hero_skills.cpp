#include "battle/dungeon/skills/hero_skills.h"

namespace battle {

using Unit = CardObjectUnitDungeon;

const std::array<std::array<HeroSkill, 4>, 4> heroSkills{{
    // Knight
    {{{.name = "KnightBlock", .figure = &Unit::block, .value = 75, .highlightsBorder = true},
      {.name = "KnightCleave"},
      {.name = "KnightSurvival",
       .arm = [](Unit& hero) { hero.regen = 0.25, hero.regenCap = 1; },
       .disarm = [](Unit& hero) { hero.regen = hero.regenCap = 0; }},
      {.name = "KnightCharge"}}},
    // Mage
    {{{.name = "MageFrostRain"},
      {.name = "MageHypothermia"},
      {.name = "MageTeleportation"},
      {.name = "MageIceBlast"}}},
    // Ranger
    {{{.name = "RangerRicochet"},
      {.name = "RangerStealth"},
      {.name = "RangerStunShot"},
      {.name = "RangerPierce"}}},
    // Assassin
    {{{.name = "AssasinFocus", .figure = &Unit::crit, .value = 100, .highlightsBorder = true},
      {.name = "AssasinEvasion", .figure = &Unit::evasion, .value = 50},
      {.name = "AssasinVampiric"},
      {.name = "AssasinAnnihilation"}}},
}};

}  // namespace battle
