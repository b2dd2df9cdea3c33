// The cards that have a tier, 1 to 5.
#pragma once

#include <array>

namespace bridge {

// The last words of card ids, by tier, such as "imp" in "c_yellow_imp"
using TierWords = std::array<const char*, 5>;

struct TieredCards {
  const char* colour;  // the second word of the ids, which stands for the element
  // `units` are available to every player; the others are made by one or two fusions.
  TierWords units, fusedOnce, fusedTwice;
  TierWords spells, weapons;
};

// Reproducible random draws depend on this order.
inline constexpr TieredCards tieredCards[] = {
    {"red",
     {"musketer", "duelist", "monk", "alchemist", "knight"},
     {"exorcist", "pirate", "goblin", "dwarf", "mekka"},
     {"cerberus", "pyroman", "ifrit", "blacksmith", "phoenix"},
     {"arrow", "fireball", "flame", "volcano", "orbital"},
     {"hatchet", "cleaver", "poleaxe", "splitter", "crusher"}},
    {"green",
     {"driad", "woodelf", "harpy", "druid", "golem"},
     {"lizard", "kentaur", "fawn", "spriggan", "minotaur"},
     {"cobra", "fetish", "berserk", "sentinel", "kong"},
     {"vines", "boulder", "spikes", "earthquake", "implosion"},
     {"needler", "arbalest", "crossbow", "ballista", "manticore"}},
    {"yellow",
     {"imp", "assassin", "banshee", "lich", "revenant"},
     {"nomad", "posessed", "mummy", "vampire", "ogre"},
     {"skeleton", "faceless", "succubus", "viking", "queen"},
     {"spark", "bolt", "lightning", "storm", "tornado"},
     {"catpaw", "claws", "stiletto", "katars", "runefangs"}},
    {"blue",
     {"sprite", "archer", "valkyrie", "wizard", "archont"},
     {"fairy", "jeenie", "oracle", "naga", "titan"},
     {"unicorn", "captain", "spymaster", "poseidon", "angel"},
     {"cascade", "snowblast", "icespear", "vortex", "comet"},
     {"wand", "staff", "unicorn", "sceptre", "dragon"}},
};

}  // namespace bridge
