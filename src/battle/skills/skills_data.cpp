#include <array>
#include <memory>
#include <string>

#include "battle/cards/card_object_unit.h"
#include "battle/skills/skill.h"
#include "battle/skills/skill_titan.h"

namespace battle {

namespace {

using Maker = std::unique_ptr<Skill> (*)(CardObjectUnit& owner);

template <class T>
std::unique_ptr<Skill> makeSkill(CardObjectUnit& owner) {
  return std::make_unique<T>(owner);
}

struct Family {
  Maker make;  // none: the cards of this family act as plain cards
  std::array<const char*, 4> cards;
};

// clang-format off
constexpr Family families[] = {
    // base, tiers 1 to 5
    {nullptr, {"c_red_musketer", "c_blue_sprite", "c_green_driad", "c_yellow_imp"}},
    {nullptr, {"c_red_duelist", "c_blue_archer", "c_green_woodelf", "c_yellow_assassin"}},
    {nullptr, {"c_red_monk", "c_blue_valkyrie", "c_green_harpy", "c_yellow_banshee"}},
    {nullptr, {"c_red_alchemist", "c_blue_wizard", "c_green_druid", "c_yellow_lich"}},
    {nullptr, {"c_red_knight", "c_blue_archont", "c_green_golem", "c_yellow_revenant"}},
    // first fusion, tiers 1 to 5
    {nullptr, {"c_red_exorcist", "c_blue_fairy", "c_green_lizard", "c_yellow_nomad"}},
    {nullptr, {"c_red_pirate", "c_blue_jeenie", "c_green_kentaur", "c_yellow_posessed"}},
    {nullptr, {"c_red_goblin", "c_blue_oracle", "c_green_fawn", "c_yellow_mummy"}},
    {nullptr, {"c_red_dwarf", "c_blue_naga", "c_green_spriggan", "c_yellow_vampire"}},
    {nullptr, {"c_red_mekka", "c_blue_titan", "c_green_minotaur", "c_yellow_ogre"}},
    // second fusion, tiers 1 to 5
    {nullptr, {"c_red_cerberus", "c_blue_unicorn", "c_green_cobra", "c_yellow_skeleton"}},
    {nullptr, {"c_red_pyroman", "c_blue_captain", "c_green_fetish", "c_yellow_faceless"}},
    {nullptr, {"c_red_ifrit", "c_blue_spymaster", "c_green_berserk", "c_yellow_succubus"}},
    {nullptr, {"c_red_blacksmith", "c_blue_poseidon", "c_green_sentinel", "c_yellow_viking"}},
    {nullptr, {"c_red_phoenix", "c_blue_angel", "c_green_kong", "c_yellow_queen"}},
    // third fusion, tiers 1 to 5
    {nullptr, {"c_red_elemental", "c_green_elemental", "c_yellow_elemental", "c_blue_elemental"}},
    {nullptr, {"c_red_hellboar", "c_blue_kingtoad", "c_green_centipede", "c_yellow_darkhorse"}},
    {nullptr, {"c_red_spymaster", "c_blue_chinadragon", "c_green_dino", "c_yellow_stryga"}},
    {nullptr, {"c_red_construct", "c_green_sniper", "c_yellow_giant", "c_blue_yeti"}},
    {nullptr, {"c_red_dragon", "c_green_hydra", "c_yellow_beholder", "c_blue_kraken"}},
    // bosses, portals, events, loyalty, clan, trial of the titan
    {nullptr, {"c_green_medusa", "c_red_scorpio", "c_blue_gryphon", "c_yellow_wyvern"}},
    {nullptr, {"c_red_spidy", "c_blue_mermaid", "c_green_troll", "c_yellow_shadow"}},
    {nullptr, {"c_red_commi", "c_green_lepricon", "c_yellow_scarecrow", "c_blue_snowman"}},
    {nullptr, {"c_red_hammerite", "c_blue_construct", "c_green_chupa", "c_yellow_cowgirl"}},
    {nullptr, {"c_red_general", "c_blue_frost", "c_green_nymph", "c_yellow_warlock"}},
    {nullptr, {"c_red_robo", "c_blue_miner", "c_green_hulk", "c_yellow_historian"}},
    {nullptr, {"c_red_executor", "c_blue_octopus", "c_green_crock", "c_yellow_mercenary"}},
    {makeSkill<Skill_Titan>, {"c_blue_titan_moded", "", "", ""}},
};
// clang-format on

}  // namespace

void SkillsData::Get(CardObjectUnit& owner) {
  for (const Family& family : families) {
    for (const char* card : family.cards) {
      if (!family.make || owner.name != card) continue;
      if (owner.skill) owner.skill->Clear();
      owner.skill = family.make(owner);
      owner.skill->Activate();
    }
  }
}

}  // namespace battle
