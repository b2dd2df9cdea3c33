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
constexpr const char* deckNames[] = {"plain", "steady", "all"};

Cards unitsWithSkill() {
  Cards units;
  for (const bridge::UnitEntry& card : duel::library().cards->units) {
    const bool hasSkill = !card.skillName[0].empty();
    if (hasSkill) units.push_back(card.id);
  }
  return units;
}

// Returns the cards of which each move plays a random one.
Cards cardsOf(Deck deck) {
  const bridge::CardDatabase& database = *duel::library().cards;
  Cards cards = steadyOthers;
  if (deck == plain) {
    const auto isGolden = [](const std::string& card) { return card.starts_with("sp_"); };
    std::erase_if(cards, isGolden);
  } else {
    cards.insert(cards.end(), steadySkilled.begin(), steadySkilled.end());
  }
  for (const auto& card : database.spells) cards.push_back(card.id);
  for (const auto& card : database.weapons) cards.push_back(card.id);
  if (deck != all) return cards;

  for (const std::string& unit : unitsWithSkill()) {
    cards.push_back(unit);
    cards.push_back(unit);  // listed twice, so that it is played more often
  }
  for (const auto& card : database.specials) cards.push_back(card.id);
  return cards;
}

class RandomMoves : public testing::TestWithParam<Deck> {
 protected:
  // Makes 30 random moves with the deck that is the test's parameter. Fails with a description of the first
  // inconsistency after a move.
  void playRandomMovesAndCheckBoard(std::uint64_t seed) {
    const Record scenario = runtime::parse(
        R"({"session": {"map": "l1_morv_5x5", "my_cards": {}, "enemy_cards": {}, "my_hp": 99, "enemy_hp": 99,
                        "my_hand": ["c_yellow_imp"], "enemy_hand": ["c_yellow_imp"]}})");
    bridge::Session session = duel::sessionOf(scenario, duel::library());
    if (GetParam() == steady) session.my_skilled_units = steadySkilled;
    if (GetParam() == all) session.my_skilled_units = unitsWithSkill();
    session.enemy_skilled_units = session.my_skilled_units;
    duel::Arena arena(duel::library(), session, {.random = seed});
    duel::Player player(arena, scenario);
    player.begin();
    player.settle();
    livesBefore_.clear();
    numPlaced_ = {};

    const Cards cards = cardsOf(GetParam());
    std::mt19937_64 random(seed);
    std::string story;  // all moves, for the message
    int movesLeft = 30;
    while (movesLeft > 0 && !arena.isOver() && !arena.game().mode->isEnded) {
      const int side = static_cast<int>(random() % 2);
      const std::string& card = cards[random() % cards.size()];
      const int cell = static_cast<int>(random() % arena.game().scene.cells.size());
      const Record move{{"side", side}, {"card", card}, {"cell", cell}};
      // Rejected moves are recorded, too, because they have given the turn to their side.
      story += move.dump() + "\n";
      const std::string refusal = player.act(move);
      if (!refusal.empty()) continue;

      --movesLeft;
      playedCard_ = card;
      const bool isUnit = card.starts_with("c_");
      if (isUnit) ++numPlaced_[side];
      player.settle();
      if (arena.isOver()) return;
      const std::string fault = faultOf(arena.game());
      ASSERT_EQ(fault, "") << "seed " << seed << "\n" << story;

      livesBefore_.clear();
      for (const CardObjectUnit* unit : arena.game().scene.units) livesBefore_[unit] = unit->hitPoints;
    }
  }

 private:
  std::map<const CardObjectUnit*, int> livesBefore_;  // each unit's lives when the board was last at rest
  std::string playedCard_;                            // since then
  std::array<int, 2> numPlaced_{};                    // number of units that each side has placed

  // Returns the first inconsistency of a board that is at rest, or "".
  std::string faultOf(Game& game) const {
    for (const CardObjectUnit* unit : game.scene.units) {
      std::string fault = restFaultOf(*unit);
      if (fault.empty()) fault = duel::displayFaultOf(*unit);
      if (fault.empty()) fault = cornersFaultOf(*unit, game.scene.spells);
      if (fault.empty()) fault = linksFaultOf(*unit);
      if (fault.empty()) fault = neighboursFaultOf(*unit);
      if (fault.empty()) continue;
      return unit->cardInfo->name + " on cell " + std::to_string(unit->parentCellID()) + " " + fault;
    }
    return GetParam() == plain ? healthFaultOf(game) : "";
  }

  static std::string restFaultOf(const CardObjectUnit& unit) {
    const CardCell* cell = unit.parentCell;
    if (!cell || cell->childCard != &unit) return "has lost its cell";
    const bool isTransparent = unit.alpha != 1 && !unit.HasAction(Action::GHOST);  // ghosts may be
    const bool isTurning = unit.scaleX != 1;
    if (unit.isShaking || unit.isMoving() || isTurning || isTransparent || !unit.visible) {
      return "isn't at rest";
    }
    return unit.position() == cell->position() ? "" : "stands beside its cell";
  }

  // Each spell in reach lowers all corners by its power. A weapon raises them by its power, and each link to
  // a neighbour by 1.
  std::string cornersFaultOf(const CardObjectUnit& unit, const std::vector<CardObjectSpell*>& spells) const {
    int powerOfSpells = 0;
    for (const CardObjectSpell* spell : spells) {
      if (runtime::holds(spell->debuffedUnits, &unit)) powerOfSpells += spell->params[0];
    }
    const Corners lossBySpells = unit.debuffs.debuffValues().value_or(Corners{});
    if (lossBySpells != Corners{powerOfSpells, powerOfSpells, powerOfSpells, powerOfSpells}) {
      return "isn't weakened by the power of its spells";
    }
    if (GetParam() == all) return "";  // skills and golden cards may have changed the corners

    Corners expected = unit.cardInfo->params;
    for (int corner = 0; corner < 4; ++corner) expected[corner] += unit.grinds[corner];  // the upgrades
    if (unit.cachedParams()) expected = *unit.cachedParams();  // the unit was added with other corners
    const int numLinks = static_cast<int>(unit.links.assisted().size());
    for (int& corner : expected) corner += numLinks + unit.equipment.weaponPower() - powerOfSpells;
    if (unit.params == expected) return "";
    return "has the corners " + testing::PrintToString(unit.params) + " instead of " +
           testing::PrintToString(expected);
  }

  // A link to a unit that has left its cell would strengthen this one for the rest of the battle.
  static std::string linksFaultOf(const CardObjectUnit& unit) {
    for (const CardObjectUnit* linked : unit.links.assisted()) {
      const CardCell* cell = linked->parentCell;  // null if the unit has left the board
      const bool isNeighbour = cell && runtime::holds(unit.parentCell->connections, cell);
      if (!isNeighbour) return "is linked to a unit that isn't beside it";
      if (linked->HasAction(Action::FROZEN)) return "is linked to a frozen unit";
    }
    return "";
  }

  std::string neighboursFaultOf(const CardObjectUnit& unit) const {
    for (int direction = 0; direction < 4; ++direction) {
      const CardObjectUnit* neighbour = unitOn(unit.parentCell->connections[direction]);
      if (!neighbour) continue;
      const bool isLinked = runtime::holds(unit.links.assisted(), neighbour);
      const bool isLinkedBack = runtime::holds(neighbour->links.assisted(), &unit);
      if (isLinked && !isLinkedBack) return "is linked to a unit that isn't linked to it";
      if (shouldHaveBeaten(unit, *neighbour, direction)) {
        return "stands beside " + neighbour->cardInfo->name + ", which it should have beaten";
      }
    }
    return "";
  }

  // Whether the unit has the higher corner in a fight with this neighbour, and nothing has saved the
  // neighbour.
  bool shouldHaveBeaten(const CardObjectUnit& unit, const CardObjectUnit& neighbour, int direction) const {
    const bool areFoes = neighbour.team != unit.team;
    const bool isFight = areFoes && canFight(unit) && canFight(neighbour) && unit.damage > 0;
    const int facingCorner = (direction + 2) % 4;  // corners are in the order up, right, down, left
    const bool isStronger = unit.params[direction] > neighbour.params[facingCorner];
    if (!isFight || !isStronger) return false;

    const bool wasStrongerInFight = runtime::holds(raisedInAFight, neighbour.cardInfo->name);
    const auto lives = livesBefore_.find(&neighbour);
    const bool hasSurvivedHit = lives != livesBefore_.end() && lives->second > neighbour.hitPoints;
    return !wasStrongerInFight && !hasSurvivedHit && !mayHaveShields();
  }

  static bool canFight(const CardObjectUnit& unit) {
    return !unit.isImmune && unit.hitPoints > 0 && !unit.HasAction(Action::FROZEN);
  }

  // When a spidy falls, its friends get a shield. One of them may have survived a hit because of that.
  bool mayHaveShields() const {
    if (playedCard_ == "c_red_spidy") return true;  // it may have fallen at once
    for (const auto& [unit, lives] : livesBefore_) {
      const bool hasLeftBoard = !unit->parentCell;
      if (unit->name == "c_red_spidy" && hasLeftBoard) return true;
    }
    return false;
  }

  // Each fallen unit costs its side 1 of its 99 health.
  std::string healthFaultOf(Game& game) const {
    for (const int side : {0, 1}) {
      const auto& unitsOnBoard = side == 0 ? game.scene.myUnits : game.scene.enemyUnits;
      const int numFallen = numPlaced_[side] - static_cast<int>(unitsOnBoard.size());
      if (game.side(side).health() != 99 - numFallen) {
        return "side " + std::to_string(side) + " hasn't lost 1 health for each fallen unit";
      }
    }
    return "";
  }
};

// Runs once with each `Deck`. After each move, all units must be at rest on their cells and only linked to
// neighbours, and none may be left beside a foe that it should have beaten. Unless the deck contains all
// cards, the units' corners must also fit their cards, links, weapons and spells.
TEST_P(RandomMoves, randomMovesLeaveAConsistentBoard) {
  for (int seed = 1; seed <= 100; ++seed) {
    playRandomMovesAndCheckBoard(seed);
    if (HasFatalFailure()) return;  // one message is enough
  }
}

INSTANTIATE_TEST_SUITE_P(Duels, RandomMoves, testing::Values(plain, steady, all),
                         [](const auto& info) { return std::string(deckNames[info.param]); });

}  // namespace
