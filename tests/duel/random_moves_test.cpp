// Plays random cards on legal cells for both sides. Whenever the board is at rest, it must be consistent.
#include <gmock/gmock.h>

#include <algorithm>
#include <array>
#include <map>

#include "battle/board/scene.h"
#include "battle/cards/action.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_spell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/modes/mode_base.h"
#include "battle/user.h"
#include "runtime/lists.h"
#include "shared_library.h"

namespace {

using namespace battle;
using duel::Record;
using Cards = std::vector<std::string>;

// Cards that don't change corners permanently. `steadySkilled` contains units with a skill, `steadyOthers`
// units without one and golden cards.
const Cards steadySkilled = {
    "c_red_mekka",    "c_blue_titan",     "c_green_minotaur", "c_yellow_ogre",      "c_red_monk",
    "c_blue_jeenie",  "c_red_pirate",     "c_green_kentaur",  "c_yellow_posessed",  "c_blue_captain",
    "c_red_spidy",    "c_blue_mermaid",   "c_green_troll",    "c_yellow_shadow",    "c_red_phoenix",
    "c_red_executor", "c_blue_octopus",   "c_green_crock",    "c_yellow_mercenary", "c_red_knight",
    "c_red_duelist",  "c_green_spriggan", "c_red_dwarf",      "c_blue_naga",        "c_yellow_vampire"};
const Cards steadyOthers = {"c_yellow_imp",  "c_green_druid",     "c_blue_sprite",    "c_red_musketer",
                            "sp_red_smash",  "sp_blue_antimagic", "sp_blue_frozen",   "sp_red_suicide",
                            "sp_red_banish", "sp_green_voodoo",   "sp_yellow_cloack", "sp_yellow_evaporate"};

// Units whose skill raises their corners only during the comparison. When the board is at rest, they may be
// beside a foe that looks stronger.
const Cards raisedInAFight = {"c_red_duelist",  "c_blue_archer",  "c_green_woodelf", "c_yellow_assassin",
                              "c_red_knight",   "c_blue_archont", "c_green_golem",   "c_yellow_revenant",
                              "c_red_exorcist", "c_blue_fairy",   "c_green_lizard",  "c_yellow_nomad",
                              "c_yellow_ogre"};

// The cards that are played. With `plain` and `steady`, corners can be predicted. With `plain`, units leave
// the board only when they are beaten.
enum Deck { plain, steady, all };
constexpr const char* names[] = {"plain", "steady", "all"};

class RandomMoves : public testing::TestWithParam<Deck> {
 protected:
  // Makes 30 moves, and fails with a description of the first inconsistency after a move.
  void playRandomMoves(std::uint64_t seed) {
    std::mt19937_64 random(seed);
    const auto pick = [&](const auto& list) -> const auto& { return list[random() % list.size()]; };
    const Record scenario = runtime::parse(
        R"({"session": {"map": "l1_morv_5x5", "my_cards": {}, "enemy_cards": {}, "my_hp": 99, "enemy_hp": 99,
                        "my_hand": ["c_yellow_imp"], "enemy_hand": ["c_yellow_imp"]}})");
    bridge::Session session = duel::sessionOf(scenario, duel::library());
    Cards cards = steadyOthers;
    if (GetParam() == plain) {
      std::erase_if(cards, [](const std::string& card) { return card.starts_with("sp_"); });
    } else {
      cards.insert(cards.end(), steadySkilled.begin(), steadySkilled.end());
      session.my_skilled_units = steadySkilled;
    }
    for (const auto& card : session.cardDatabase->spells) cards.push_back(card.id);
    for (const auto& card : session.cardDatabase->weapons) cards.push_back(card.id);
    if (GetParam() == all) {
      session.my_skilled_units.clear();
      for (const auto& card : session.cardDatabase->units) {
        if (card.skillName[0].empty()) continue;
        session.my_skilled_units.push_back(card.id);
        cards.insert(cards.end(), 2, card.id);
      }
      for (const auto& card : session.cardDatabase->specials) cards.push_back(card.id);
    }
    session.enemy_skilled_units = session.my_skilled_units;

    duel::Arena arena(duel::library(), session, {.random = seed});
    duel::Player player(arena, scenario);
    player.begin();
    player.settle();
    std::string story;
    lives_.clear();
    placed_ = {};
    for (int left = 30; left > 0 && !arena.isOver() && !arena.game().mode->isEnded;) {
      const int cells = static_cast<int>(arena.game().scene.cells.size());
      const Record move{{"side", int(random() % 2)}, {"card", pick(cards)}, {"cell", int(random() % cells)}};
      // Rejected moves are recorded, too, because they have given the turn to their side.
      story += move.dump() + "\n";
      if (!player.act(move).empty()) continue;
      played_ = move["card"];
      if (played_.starts_with("c_")) ++placed_[duel::sideOf(move)];
      player.settle();
      --left;
      if (arena.isOver()) return;
      const std::string fault = faultOf(arena.game());
      lives_.clear();
      for (const CardObjectUnit* unit : arena.game().scene.units) lives_[unit] = unit->hitPoints;
      ASSERT_EQ(fault, "") << "seed " << seed << "\n" << story;
    }
  }

 private:
  static constexpr int startHealth = 99;
  std::map<const CardObjectUnit*, int> lives_;  // each unit's lives when the board was last at rest
  std::string played_;                          // the card that has been played since then
  std::array<int, 2> placed_{};                 // number of units that each side has placed

  static bool fights(const CardObjectUnit& unit) {
    return !unit.isImmune && unit.hitPoints > 0 && !unit.HasAction(Action::FROZEN);
  }

  std::string faultOf(Game& game) const {
    // When a spidy falls, its friends get a shield. One of them may have survived a hit because of that.
    const bool shielded = played_ == "c_red_spidy" || std::ranges::any_of(lives_, [&](const auto& unit) {
                            return unit.first->name == "c_red_spidy" && !unit.first->parentCell;
                          });
    for (const CardObjectUnit* unit : game.scene.units) {
      const std::string name = unit->cardInfo->name + " on cell " + std::to_string(unit->parentCellID());
      if (!unit->parentCell || unit->parentCell->childCard != unit) return name + " has lost its cell";
      const bool isWhole = unit->alpha == 1 || unit->HasAction(Action::GHOST);
      if (unit->isShaking || !unit->visible || !isWhole || unit->scaleX != 1 || unit->isMoving())
        return name + " isn't at rest";
      if (unit->position() != unit->parentCell->position()) return name + " stands beside its cell";

      int weakened = 0;
      for (const CardObjectSpell* spell : game.scene.spells) {
        if (runtime::holds(spell->debuffedUnits, unit)) weakened += spell->params[0];
      }
      if (unit->debuffValues().value_or(Corners{}) != Corners{weakened, weakened, weakened, weakened})
        return name + " isn't weakened by the power of its spells";
      Corners corners = unit->cardInfo->params;
      for (int i = 0; i < 4; ++i) corners[i] += unit->grinds[i];
      corners = unit->cachedParams().value_or(corners);
      for (int& corner : corners) corner += int(unit->assisted.size()) + unit->weaponPower - weakened;
      if (GetParam() != all && corners != unit->params)
        return name + " has the corners " + testing::PrintToString(unit->params) + " instead of " +
               testing::PrintToString(corners);

      for (int direction = 0; direction < 4; ++direction) {
        const CardObjectUnit* other = unitOn(unit->parentCell->connections[direction]);
        if (runtime::holds(unit->assisted, other) && !runtime::holds(other->assisted, unit))
          return name + " is linked to a unit that isn't linked to it";
        const bool isSaved =
            shielded || (other && (runtime::holds(raisedInAFight, other->cardInfo->name) ||
                                   (lives_.contains(other) && lives_.at(other) > other->hitPoints)));
        if (other && other->team != unit->team && fights(*unit) && fights(*other) && unit->damage > 0 &&
            !isSaved && unit->params[direction] > other->params[(direction + 2) % 4]) {
          return name + " stands beside " + other->cardInfo->name + ", which it should have beaten";
        }
      }
    }
    for (const int side : {0, 1}) {
      const auto& standing = side == 0 ? game.scene.myUnits : game.scene.enemyUnits;
      const int fallen = placed_[side] - int(standing.size());
      if (GetParam() == plain && game.side(side).health != startHealth - fallen)
        return "side " + std::to_string(side) + " hasn't lost 1 health for each fallen unit";
    }
    return "";
  }
};

// After each move, all units must be at rest on their cells, and none may be left beside a foe that it should
// have beaten. With the decks "plain" and "steady", the units' corners must also fit their cards, links,
// weapons and spells.
TEST_P(RandomMoves, randomMovesLeaveAConsistentBoard) {
  for (int seed = 1; seed <= 100 && !HasFatalFailure(); ++seed) playRandomMoves(seed);
}

INSTANTIATE_TEST_SUITE_P(Duels, RandomMoves, testing::Values(plain, steady, all),
                         [](const auto& info) { return std::string(names[info.param]); });

}  // namespace
