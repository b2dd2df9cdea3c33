/*
 * Keeps two growing lists of picture names, one for units and weapons and one for the rest, and
 * turns each into a texture atlas at the end. The constructor fills them with fixed names, then
 * each `add` puts in a card's own picture and those that come with it. `PackAtlases` reads the
 * finished lists, so a card added after it is not in the atlases until it runs again. An atlas
 * from an earlier battle is kept if it has every name in its list.
 */
#include "battle/cards/card_pictures.h"

#include "battle/card_info.h"
#include "battle/game.h"
#include "battle/mode_traits.h"
#include "bridge/card_atlas_builder.h"
#include "runtime/lists.h"

namespace battle {

namespace {

using Names = std::vector<std::string>;

// Digits and signs, for the values of all cards
constexpr const char* digits[] = {"params_0", "params_1", "params_2",     "params_3",
                                  "params_4", "params_5", "params_6",     "params_7",
                                  "params_8", "params_9", "params_minus", "params_plus"};
// These names go into both lists, so each of the two atlases holds its own copy.
constexpr const char* bothAtlases[] = {
    "card_symbol_R", "corner_cover_default", "field_spell", "element_air", "element_earth",
    "element_fire",  "element_water",        "curse_glow",  "card_shadow", "glow_effect"};
// clang-format off
constexpr const char* unitsAndWeapons[] = {
    "card_armed", "card_chain", "card_corner", "card_corner_broken", "card_corner_powerdown",
    "card_corner_powerup", "card_marker_antimagic", "card_marker_berserk", "card_marker_cloack",
    "card_marker_horizon", "card_marker_mirror", "card_marker_suicide", "card_marker_toxin",
    "card_marker_voodoo", "card_marker_banish", "card_marker_frozen", "corner_best_glow", "corner_fighter",
    "corner_weapon", "enemy_glow_border", "weapon_glow", "weapon_parameter_field",
    "corner_compare_marker_0", "corner_compare_marker_1", "card_skill_spikes", "magic_invul", "pglow",
    "card_marker_glow"};
// clang-format on
constexpr const char* unitBars[] = {"hpbar",          "hpbar_container", "class_0_border",
                                    "class_1_border", "class_2_border",  "class_3_border"};
constexpr const char* spellsAndSpecials[] = {"log_pass_icon", "log_skip_icon",      "card_spells_cell_glass",
                                             "corner_debuff", "corner_special",     "corner_special_black",
                                             "element_curse", "special_gold_effect"};

// A picture that a battle needs in addition if it contains this card, or if this is the boss of its dungeon.
struct Companion {
  const char* card;
  const char* boss;
  const char* picture;
  // Chooses the atlas for `picture`, whatever kind of card has asked for it.
  bool isUnit;
};
// clang-format off
constexpr Companion companions[] = {
    // card              boss              picture             unit
    {"c_red_mekka",      "",               "c_red_mekka_hulk", true},
    {"c_green_troll",    "",               "d_green_stench",   false},
    {"c_yellow_cowgirl", "",               "d_yellow_tornado", false},
    {"",                 "c_yellow_queen", "c_yellow_vampire", true},
    {"",                 "c_red_ifrit",    "d_red_fireball",   false}};
// clang-format on

template <std::size_t count>
void append(Names& names, const char* const (&added)[count]) {
  // Doesn't look for duplicates, unlike `addPicture`, so fixed lists that go into the same atlas
  // must not share a name.
  names.insert(names.end(), std::begin(added), std::end(added));
}

bool containsAll(const runtime::TextureAtlas& atlas, const std::vector<std::string>& pictureNames) {
  for (const std::string& name : pictureNames) {
    const bool isContained = atlas.get(name) != nullptr;
    if (!isContained) return false;
  }
  return true;
}

}  // namespace

CardPictures::CardPictures(Game& game) : game_(game) {
  for (Names* atlas : {&ATLAS_CLASSES_CARDS_UW, &ATLAS_CLASSES_CARDS_DC}) {
    append(*atlas, digits);
    append(*atlas, bothAtlases);
  }
  append(ATLAS_CLASSES_CARDS_UW, unitsAndWeapons);
  // The traits are read only here, so they must be settled before this object is created.
  if (game.traits().has(UNIT_BARS)) append(ATLAS_CLASSES_CARDS_UW, unitBars);
  append(ATLAS_CLASSES_CARDS_DC, spellsAndSpecials);
}

void CardPictures::add(const CardInfo& card) {
  const bool isUnitOrWeapon = card.isUnit() || card.kind == CardInfo::ID_WEAPON;
  addPicture(card.name, isUnitOrWeapon);
  if (!isUnitOrWeapon) return;  // all other cards need only one picture

  // Some units need a second picture, and some bosses that of another card.
  const bool isInDungeon = game_.dungeonConfig != nullptr;
  // Stays empty outside dungeons, and the check in the loop then keeps rows from matching by boss.
  std::string boss;
  if (isInDungeon) boss = runtime::toText(runtime::member(*game_.dungeonConfig, "boss"));  // a card's id
  // Goes through all rows, as a card can match one by its name and another by the boss. With the
  // boss "c_red_ifrit", a "c_green_troll" brings both "d_green_stench" and "d_red_fireball". The
  // boss's row matches again for each further unit or weapon, which `addOnce` makes harmless.
  for (const Companion& companion : companions) {
    const bool belongsToCard = companion.card == card.name;
    const bool belongsToBoss = !boss.empty() && companion.boss == boss;
    if (belongsToCard || belongsToBoss) addPicture(companion.picture, companion.isUnit);
  }

  // Its skill creates flames, but not in dungeons, where units have other skills.
  const bool createsFlames = card.name == "c_red_pyroman" && !isInDungeon;
  if (createsFlames) addPicture("d_red_flame", /*isUnitOrWeapon=*/false);
}

void CardPictures::addPicture(const std::string& name, bool isUnitOrWeapon) {
  Names& atlas = isUnitOrWeapon ? ATLAS_CLASSES_CARDS_UW : ATLAS_CLASSES_CARDS_DC;
  runtime::addOnce(atlas, name);
}

void CardPictures::PackAtlases(bridge::BattleAssets& cache) const {
  // The old atlas is passed by reference and replaced only after the call has returned, so it
  // still exists while its names are compared.
  cache.unitAtlas = ReuseOrPackAtlas(ATLAS_CLASSES_CARDS_UW, cache.unitAtlas);
  cache.spellAtlas = ReuseOrPackAtlas(ATLAS_CLASSES_CARDS_DC, cache.spellAtlas);
  game_.CACHE.unitAtlas = cache.unitAtlas;
  game_.CACHE.spellAtlas = cache.spellAtlas;
}

CardPictures::Atlas CardPictures::ReuseOrPackAtlas(const Names& names, const Atlas& earlierAtlas) const {
  // Pictures beyond those needed don't prevent reuse: an atlas with A, B and C serves a battle
  // that needs A and B. If A and D are needed, a new one is packed with just these two, and C is
  // dropped.
  if (earlierAtlas && containsAll(*earlierAtlas, names)) return earlierAtlas;

  std::vector<bridge::AtlasPicture> pictures;
  for (const std::string& name : names) pictures.push_back({name, game_.GetAssetClass(name)});
  return bridge::CardAtlasBuilder::fromPictureEntries(pictures, game_.session.useMipmapping);
}

}  // namespace battle
