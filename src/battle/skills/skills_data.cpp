// The skills of all cards: the rule of each, and the rule's parameters.
#include "battle/cards/card_object_unit.h"
#include "battle/skills/rules.h"
#include "battle/skills/skill_titan.h"

namespace battle {

namespace {

using enum Skill::Condition;

SkillPtr TitanOfTheTrial(CardObjectUnit& owner, const SkillRow& row) {
  return create<Skill_Titan>(owner, row);
}

// clang-format off
constexpr SkillRow rows[] = {
    // card, rule, when it acts, element, amount, ignored units
    // Basic cards, tiers 1 to 5. In tier 1, the amount is the index of the strongest corner.
    {"c_red_musketer",     TurnCorner,      U_SETUP,       "",        3, NOBODY},
    {"c_blue_sprite",      TurnCorner,      U_SETUP,       "",        1, NOBODY},
    {"c_green_driad",      TurnCorner,      U_SETUP,       "",        0, NOBODY},
    {"c_yellow_imp",       TurnCorner,      U_SETUP,       "",        2, NOBODY},
    {"c_red_duelist",      GrowAmongFoes,   U_SETUP,       "",       +3, IMMUNE | FROZEN | GHOST},
    {"c_blue_archer",      GrowAmongFoes,   U_SETUP,       "",       +3, IMMUNE | FROZEN | GHOST},
    {"c_green_woodelf",    GrowAmongFoes,   U_SETUP,       "",       +3, IMMUNE | FROZEN | GHOST},
    {"c_yellow_assassin",  GrowAmongFoes,   U_SETUP,       "",       +3, IMMUNE | FROZEN | GHOST},
    {"c_red_monk",         TradeWithVictor, U_TAKE_DAMAGE, "",        0, BEATEN | LEAVING},
    {"c_blue_valkyrie",    TradeWithVictor, U_TAKE_DAMAGE, "",        0, BEATEN | LEAVING},
    {"c_green_harpy",      TradeWithVictor, U_TAKE_DAMAGE, "",        0, BEATEN | LEAVING},
    {"c_yellow_banshee",   TradeWithVictor, U_TAKE_DAMAGE, "",        0, BEATEN | LEAVING},
    {"c_red_alchemist",    TakeOverFoe,     U_SETUP,       "water",   0, IMMUNE | FROZEN | GHOST | HYPNOTIST},
    {"c_blue_wizard",      TakeOverFoe,     U_SETUP,       "fire",    0, IMMUNE | FROZEN | GHOST | HYPNOTIST},
    {"c_green_druid",      TakeOverFoe,     U_SETUP,       "air",     0, IMMUNE | FROZEN | GHOST | HYPNOTIST},
    {"c_yellow_lich",      TakeOverFoe,     U_SETUP,       "earth",   0, IMMUNE | FROZEN | GHOST | HYPNOTIST},
    {"c_red_knight",       GuardCorner,     U_SETUP,       "water",  99, IMMUNE | FROZEN | GHOST | RIVAL},
    {"c_blue_archont",     GuardCorner,     U_SETUP,       "fire",   99, IMMUNE | FROZEN | GHOST | RIVAL},
    {"c_green_golem",      GuardCorner,     U_SETUP,       "air",    99, IMMUNE | FROZEN | GHOST | RIVAL},
    {"c_yellow_revenant",  GuardCorner,     U_SETUP,       "earth",  99, IMMUNE | FROZEN | GHOST | RIVAL},
    // Cards made by the first fusion, tiers 1 to 5
    {"c_red_exorcist",     DoubleCorners,   U_SETUP,       "water",   0, NOBODY},
    {"c_blue_fairy",       DoubleCorners,   U_SETUP,       "fire",    0, NOBODY},
    {"c_green_lizard",     DoubleCorners,   U_SETUP,       "air",     0, NOBODY},
    {"c_yellow_nomad",     DoubleCorners,   U_SETUP,       "earth",   0, NOBODY},
    {"c_red_pirate",       ReturnWithFoe,   U_SETUP,       "",        0, NOBODY},
    {"c_blue_jeenie",      ReturnFromFoe,   U_SETUP,       "",        0, IMMUNE | FROZEN | HARMLESS},
    {"c_green_kentaur",    ReturnByBeating, U_HIT,         "",        0, NOBODY},
    {"c_yellow_posessed",  ReturnWithSpell, U_SETUP,       "",        0, NOBODY},
    {"c_red_goblin",       ShiftElement,    U_SETUP,       "fire",   +1, IMMUNE | FROZEN | GHOST | ANTIMAGIC},
    {"c_blue_oracle",      ShiftElement,    U_SETUP,       "water",  +1, IMMUNE | FROZEN | GHOST | ANTIMAGIC},
    {"c_green_fawn",       ShiftElement,    U_SETUP,       "earth",  +1, IMMUNE | FROZEN | GHOST | ANTIMAGIC},
    {"c_yellow_mummy",     ShiftElement,    U_SETUP,       "air",    +1, IMMUNE | FROZEN | GHOST | ANTIMAGIC},
    {"c_red_dwarf",        CopyNextToSpell, U_SETUP,       "fire",    0, NOBODY},
    {"c_blue_naga",        CopyNextToUnit,  U_SETUP,       "water",   0, NOBODY},
    {"c_green_spriggan",   SplitInTwo,      U_TAKE_DAMAGE, "earth",   2, NOBODY},
    {"c_yellow_vampire",   CopyOntoBeaten,  U_HIT,         "air",     0, MEKKA},
    {"c_red_mekka",        ShootAsWreck,    U_TAKE_DAMAGE, "",        0, IMMUNE | FROZEN | GHOST | BEATEN | LEAVING},
    {"c_blue_titan",       ShootWhenAlone,  U_SETUP,       "",        0, IMMUNE | FROZEN | GHOST | LEAVING},
    {"c_green_minotaur",   StrikeBack,      U_TAKE_DAMAGE, "",        0, IMMUNE | BEATEN | LEAVING | MINOTAUR},
    {"c_yellow_ogre",      RageAtFoe,       U_SETUP,       "",       99, IMMUNE | FROZEN | GHOST | RAGING},
    // Cards made by the second fusion, tiers 1 to 5
    {"c_red_cerberus",     HealByBeating,   U_HIT,         "water",  +1, NOBODY},
    {"c_blue_unicorn",     HealByBeating,   U_HIT,         "fire",   +1, NOBODY},
    {"c_green_cobra",      HealByBeating,   U_HIT,         "air",    +1, NOBODY},
    {"c_yellow_skeleton",  HealByBeating,   U_HIT,         "earth",  +1, NOBODY},
    {"c_red_pyroman",      CastFlames,      U_SETUP,       "",        5, NOBODY},
    {"c_blue_captain",     CastFreeze,      U_SETUP,       "",        0, IMMUNE | FROZEN | GHOST | BEATEN | LEAVING | HARMLESS},
    {"c_green_fetish",     CastDrain,       U_SETUP,       "",        0, IMMUNE | GHOST | BEATEN},
    {"c_yellow_faceless",  CastLikeness,    U_DEBUFF,      "",        0, NOBODY},
    {"c_red_ifrit",        ShiftElement,    U_SETUP,       "water",  -3, IMMUNE | FROZEN | GHOST | ANTIMAGIC},
    {"c_blue_spymaster",   ShiftElement,    U_SETUP,       "fire",   -3, IMMUNE | FROZEN | GHOST | ANTIMAGIC},
    {"c_green_berserk",    ShiftElement,    U_SETUP,       "air",    -3, IMMUNE | FROZEN | GHOST | ANTIMAGIC},
    {"c_yellow_succubus",  ShiftElement,    U_SETUP,       "earth",  -3, IMMUNE | FROZEN | GHOST | ANTIMAGIC},
    {"c_red_blacksmith",   GrowByWeapon,    U_SETUP,       "",       +5, NOBODY},
    {"c_blue_poseidon",    GrowBySpell,     U_SETUP,       "",       +5, NOBODY},
    {"c_green_sentinel",   GrowByLoss,      U_SETUP,       "",       +5, NOBODY},
    {"c_yellow_viking",    GrowByKill,      U_SETUP,       "",       +5, NOBODY},
    {"c_red_phoenix",      Reborn,          U_TAKE_DAMAGE, "fire",    0, NOBODY},
    {"c_blue_angel",       Reborn,          U_TAKE_DAMAGE, "water",   0, NOBODY},
    {"c_green_kong",       Reborn,          U_TAKE_DAMAGE, "earth",   0, NOBODY},
    {"c_yellow_queen",     Reborn,          U_TAKE_DAMAGE, "air",     0, NOBODY},
    // Cards made by the third fusion, tiers 1 to 5. Their skills do nothing.
    {"c_red_elemental",    create<Skill>,   U_SETUP,       "",        0, NOBODY},
    {"c_blue_elemental",   create<Skill>,   U_SETUP,       "",        0, NOBODY},
    {"c_green_elemental",  create<Skill>,   U_SETUP,       "",        0, NOBODY},
    {"c_yellow_elemental", create<Skill>,   U_SETUP,       "",        0, NOBODY},
    {"c_red_hellboar",     create<Skill>,   U_SETUP,       "",        0, NOBODY},
    {"c_blue_kingtoad",    create<Skill>,   U_SETUP,       "",        0, NOBODY},
    {"c_green_centipede",  create<Skill>,   U_SETUP,       "",        0, NOBODY},
    {"c_yellow_darkhorse", create<Skill>,   U_SETUP,       "",        0, NOBODY},
    {"c_red_spymaster",    create<Skill>,   U_SETUP,       "",        0, NOBODY},
    {"c_blue_chinadragon", create<Skill>,   U_SETUP,       "",        0, NOBODY},
    {"c_green_dino",       create<Skill>,   U_SETUP,       "",        0, NOBODY},
    {"c_yellow_stryga",    create<Skill>,   U_SETUP,       "",        0, NOBODY},
    {"c_red_construct",    create<Skill>,   U_SETUP,       "",        0, NOBODY},
    {"c_blue_yeti",        create<Skill>,   U_SETUP,       "",        0, NOBODY},
    {"c_green_sniper",     create<Skill>,   U_SETUP,       "",        0, NOBODY},
    {"c_yellow_giant",     create<Skill>,   U_SETUP,       "",        0, NOBODY},
    {"c_red_dragon",       create<Skill>,   U_SETUP,       "",        0, NOBODY},
    {"c_blue_kraken",      create<Skill>,   U_SETUP,       "",        0, NOBODY},
    {"c_green_hydra",      create<Skill>,   U_SETUP,       "",        0, NOBODY},
    {"c_yellow_beholder",  create<Skill>,   U_SETUP,       "",        0, NOBODY},
    // Boss cards
    {"c_red_scorpio",      ShiftOthers,     U_SETUP,       "fire",   -5, IMMUNE | FROZEN | GHOST | ANTIMAGIC},
    {"c_blue_gryphon",     ShiftOthers,     U_SETUP,       "water",  -5, IMMUNE | FROZEN | GHOST | ANTIMAGIC},
    {"c_green_medusa",     ShiftOthers,     U_SETUP,       "earth",  -5, IMMUNE | FROZEN | GHOST | ANTIMAGIC},
    {"c_yellow_wyvern",    ShiftOthers,     U_SETUP,       "air",    -5, IMMUNE | FROZEN | GHOST | ANTIMAGIC},
    // Portal cards
    {"c_red_spidy",        ShieldFriends,   U_TAKE_DAMAGE, "",        0, GHOST},
    {"c_blue_mermaid",     FreezeFoes,      U_TAKE_DAMAGE, "",        0, NOBODY},
    {"c_green_troll",      LeaveStench,     U_TAKE_DAMAGE, "",        6, NOBODY},
    {"c_yellow_shadow",    HauntCell,       U_TAKE_DAMAGE, "",        0, NOBODY},
    // Event cards
    {"c_red_commi",        Idle,            U_DEBUFF,      "",        0, NOBODY},
    {"c_blue_snowman",     Idle,            U_DEBUFF,      "",        0, NOBODY},
    {"c_green_lepricon",   Idle,            U_DEBUFF,      "",        0, NOBODY},
    {"c_yellow_scarecrow", Idle,            U_DEBUFF,      "",        0, NOBODY},
    {"c_red_hammerite",    IgnoreSpells,    U_DEBUFF,      "",        0, NOBODY},
    {"c_blue_construct",   DispelSpells,    U_DEBUFF,      "",        0, NOBODY},
    {"c_green_chupa",      DevourSpells,    U_DEBUFF,      "",        0, NOBODY},
    {"c_yellow_cowgirl",   RecastSpells,    U_DEBUFF,      "",        0, NOBODY},
    {"c_red_general",      GrowByUnits,     U_DEBUFF,      "",       +3, NOBODY},
    {"c_blue_frost",       GrowByRoom,      U_DEBUFF,      "",       +2, NOBODY},
    {"c_green_nymph",      GrowBySpells,    U_DEBUFF,      "",       +4, NOBODY},
    {"c_yellow_warlock",   GrowBySpellRoom, U_DEBUFF,      "",       +2, NOBODY},
    // Loyalty cards
    {"c_red_robo",         EarnCoins,       U_SETUP,       "",        0, NOBODY},
    {"c_blue_miner",       EarnCatalyst,    U_SETUP,       "",        0, NOBODY},
    {"c_green_hulk",       EarnDiamond,     U_SETUP,       "",        0, NOBODY},
    {"c_yellow_historian", EarnScroll,      U_SETUP,       "",        0, NOBODY},
    // Clan cards
    {"c_red_executor",     MoveOntoBeaten,  U_HIT,         "fire",    0, NOBODY},
    {"c_blue_octopus",     MoveAway,        U_SETUP,       "water",   0, NOBODY},
    {"c_green_crock",      PushFoe,         U_SETUP,       "earth",   0, IMMUNE | FROZEN | GHOST | BEATEN | LEAVING},
    {"c_yellow_mercenary", SwapWithFoe,     U_SETUP,       "",        0, IMMUNE | FROZEN | GHOST | BEATEN | LEAVING},
    // The trial of the titan
    {"c_blue_titan_moded", TitanOfTheTrial, U_SETUP,       "",        0, NOBODY},
};
// clang-format on

}  // namespace

void SkillsData::Get(CardObjectUnit& owner) {
  for (const SkillRow& row : rows) {
    const bool isForOwner = row.card == owner.name;
    if (!isForOwner) continue;

    if (owner.skill) owner.skill->Clear();  // an old skill
    owner.skill = row.rule(owner, row);
    owner.skill->Activate();
  }
}

}  // namespace battle
