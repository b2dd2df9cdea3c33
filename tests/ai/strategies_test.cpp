// What each strategy plays in positions that show its rule.

#include <gmock/gmock.h>

#include "battle/game.h"
#include "table.h"

namespace ai {
namespace {

struct Position {
  const char* shows;
  std::vector<Piece> board;
  std::vector<std::string> hand;  // the computer's cards; strategies consider the last one first
  Strategy strategy;
  std::set<std::string> moves;  // all moves that the strategy may choose; empty if it should find none
  int phase = 1;
  Record session = Record::object();
};

const Record cross = {{"map", "l1_one_three_one"}};  // cell 0 is above the row of 1 to 3, cell 4 below it

const Position positions[] = {
    // Attack
    {"a weak corner is beaten, from the highest cell that allows it",
     {{6, player, "c_red_musketer"}},
     {"c_blue_sprite", "c_yellow_imp", "c_green_driad"},
     TryToAttack,
     {"c_green_driad 10"}},
    {"two units beaten at once are better than one",
     {{6, player, "c_red_musketer"}, {8, player, "c_blue_sprite"}},
     {"c_red_goblin", "c_green_driad"},
     TryToAttack,
     {"c_red_goblin 7"}},
    {"a frozen unit isn't worth an attack",
     {{6, player, "c_red_musketer", {}, "frozen"}},
     {"c_green_driad"},
     TryToAttack,
     {}},
    {"a unit with a bomb isn't worth an attack",
     {{6, player, "c_red_musketer", {}, "suicide"}},
     {"c_green_driad"},
     TryToAttack,
     {}},
    {"a spell breaks a tie if it doesn't weaken the attacker",
     {{6, player, "c_red_scorpio"}},
     {"d_red_flame", "d_blue_icespear", "c_green_driad"},
     TryToAttack,
     {"d_blue_icespear 16", "d_blue_icespear 17"}},
    {"a spell breaks a tie only in the first phase",
     {{6, player, "c_red_scorpio"}},
     {"d_blue_icespear", "c_green_driad"},
     TryToAttack,
     {},
     2},
    {"spells in reach weaken the attacker, unless they are of its element",
     {{6, player, "c_red_scorpio", Corners{3, 3, 3, 3}},
      {24, player, "d_red_flame"},
      {22, player, "d_red_flame"}},
     {"c_red_musketer", "c_green_driad"},
     TryToAttack,
     {"c_red_musketer 7"}},

    // Exchange
    {"a unit is beaten even if another one will strike back",
     {{6, player, "c_red_musketer"}, {8, player, "c_blue_sprite", Corners{9, 9, 9, 9}}},
     {"c_red_musketer"},
     TryToExchange,
     {"c_red_musketer 7"}},
    {"a frozen unit counts as beaten",
     {{6, player, "c_red_musketer", Corners{9, 9, 9, 9}, "frozen"}},
     {"c_green_driad", "c_blue_sprite"},
     TryToExchange,
     {"c_blue_sprite 10"}},

    // Defend
    {"a strong corner covers a cell with one neighbour",
     {},
     {"c_green_driad", "c_blue_sprite"},
     TryToDefend,
     {"c_green_driad 12"}},
    {"an ally makes a weak corner hold",
     {{10, own, "c_red_knight"}},
     {"c_yellow_imp"},
     TryToDefend,
     {"c_yellow_imp 12"}},
    {"where every cell is in danger, the corner must hold against the opponent",
     {{2, player, "c_red_scorpio", Corners{3, 3, 3, 3}}},
     {"c_green_driad", "c_yellow_imp", "c_red_musketer"},
     TryToDefend,
     {"c_green_driad 4"},
     1,
     cross},

    // Assist
    {"a threatened unit gets the strongest neighbour that holds there",
     {{6, own, "c_red_knight"},
      {2, player, "c_red_musketer"},
      {1, player, "c_red_scorpio", Corners{0, 0, 7, 0}}},
     {"c_yellow_viking", "c_red_scorpio", "c_green_driad"},
     TryToAssist,
     {"c_yellow_viking 5"}},
    {"no unit is assisted without a threat",
     {{6, own, "c_red_knight"}},
     {"c_yellow_viking"},
     TryToAssist,
     {}},

    // Weapons
    {"a weapon goes to the unit that faces the most opponents",
     {{6, own, "c_red_knight"},
      {5, player, "c_red_musketer"},
      {7, player, "c_red_musketer"},
      {12, own, "c_blue_titan"}},
     {"w_red_cleaver", "w_blue_staff"},
     TryToUseWeapon,
     {"w_red_cleaver 6"}},
    {"without opponents nearby, a weapon goes to an open unit with weak corners",
     {{12, own, "c_blue_titan"}, {6, own, "c_red_musketer", Corners{0, 0, 0, 1}}},
     {"w_red_hatchet", "w_red_cleaver", "w_blue_staff"},
     TryToUseWeapon,
     {"w_red_cleaver 6"}},
    {"a weapon never goes to a unit of another element",
     {{6, own, "c_red_knight"}},
     {"w_blue_staff"},
     TryToUseWeapon,
     {}},

    // Spells
    {"a spell weakens as many opponents as it can, and no own unit",
     {{6, own, "c_red_knight"},
      {7, player, "c_green_golem"},
      {8, player, "c_green_golem"},
      {11, player, "c_green_golem"}},
     {"d_blue_icespear"},
     TryToUseDebuff,
     {"d_blue_icespear 22"}},

    // Last resort
    {"the weakest unit is given up where it fits",
     {{0, own, "c_red_knight"},
      {1, player, "c_red_knight"},
      {2, own, "c_red_knight"},
      {3, player, "c_red_knight"}},
     {"c_red_knight", "c_red_musketer", "c_yellow_viking"},
     DiscardWeakest,
     {"c_red_musketer 4"},
     1,
     cross},
};

TEST(Strategies, eachStrategyChoosesTheExpectedMoves) {
  for (const Position& position : positions) {
    SCOPED_TRACE(position.shows);
    const Table table(position.board, position.hand, position.session);
    table.game().mode->phase = position.phase;
    std::set<std::string> moves;
    for (int i = 0; i < 30; ++i) {
      const Placement move = position.strategy(table.look());
      if (move.enemyCard) moves.insert(move.enemyCard->name + " " + std::to_string(move.targetCell->id));
    }
    EXPECT_EQ(moves, position.moves);
  }
}

TEST(Strategies, weakestUnitThatFitsACellIsSacrificed) {
  const Table table({}, {"c_red_knight", "c_blue_sprite"});
  for (CardCell* cell : table.game().scene.unitCells) cell->element = "fire";
  EXPECT_EQ(DiscardWeakest(table.look()).enemyCard->name, "c_red_knight");
}

// Golden cards

struct Target {
  const char* card;
  std::vector<Piece> board;
  std::vector<int> cells;  // a cell listed twice is twice as likely
  Record session = Record::object();
};

const std::vector<Piece> swaps = {{6, own, "c_red_knight", Corners{5, 2, 5, 2}},
                                  {7, player, "c_red_knight", Corners{9, 1, 9, 5}},
                                  {2, player, "c_red_knight", Corners{1, 9, 9, 9}}};
const std::vector<Piece> twoOwn = {{12, own, "c_red_scorpio"}, {6, own, "c_red_knight"}};
const std::vector<Piece> ownPair = {{6, own, "c_red_knight", Corners{1, 1, 1, 1}}, {7, own, "c_red_scorpio"}};

const Target targets[] = {
    {"sp_red_smash",
     {{2, player, "c_red_knight", Corners{9, 9, 1, 1}}, {12, player, "c_red_scorpio"}},
     {2, 2}},
    {"sp_green_toxin",
     {{2, player, "c_red_knight", Corners{9, 9, 1, 1}, "immune"}, {12, player, "c_red_scorpio"}},
     {}},
    // A copy of the stronger unit would be beaten, so the weaker one is copied.
    {"sp_blue_clone",
     {{12, own, "c_red_scorpio"},
      {4, own, "c_red_musketer"},
      {6, player, "c_red_knight", Corners{0, 0, 9, 0}}},
     {4}},
    {"sp_yellow_evaporate",
     {{12, own, "c_blue_titan"},
      {23, player, "d_red_flame"},
      {24, player, "d_red_arrow"},
      {22, player, "d_red_flame"}},
     {23}},
    {"sp_red_berserk",
     {{12, own, "c_red_scorpio"},
      {6, own, "c_red_knight", Corners{1, 3, 5, 1}},
      {7, player, "c_red_knight", Corners{3, 3, 3, 3}}},
     {6}},
    {"sp_blue_mirror", swaps, {7}},
    {"sp_blue_horizon", swaps, {2}},
    {"sp_green_voodoo", {{6, player, "c_red_scorpio"}, {7, player, "c_blue_sprite"}}, {6}},
    {"sp_green_voodoo", {{6, player, "c_red_scorpio"}, {12, player, "c_red_musketer"}}, {6}},
    {"sp_green_voodoo", {{6, player, "c_red_scorpio", {}, "voodoo"}}, {}},
    {"sp_red_banish", ownPair, {6}},
    {"sp_yellow_cloack", twoOwn, {6}},
    {"sp_blue_antimagic",
     {{6, own, "c_red_knight", Corners{2, 2, 2, 2}},
      {7, player, "c_red_knight", Corners{4, 4, 4, 4}},
      {16, player, "d_blue_icespear"}},
     {6}},
    {"sp_blue_antimagic", {{6, own, "c_red_knight"}, {16, player, "d_red_flame"}}, {}},
    {"sp_green_offering", twoOwn, {12}, {{"my_hp", 2u}}},
    {"sp_green_offering", twoOwn, {}, {{"my_hp", 3u}}},
    {"sp_green_offering", twoOwn, {}, {{"my_hp", 2u}, {"enemy_hp", 1u}}},
    {"sp_red_suicide", twoOwn, {6}},
    {"sp_yellow_sacrifice",
     {{12, own, "c_red_musketer"}, {10, own, "c_red_scorpio"}},
     {12},
     {{"enemy_hp", 2u}}},
    {"sp_yellow_sacrifice", twoOwn, {6}, {{"enemy_hp", 2u}}},
    {"sp_yellow_sacrifice", twoOwn, {}},
};

TEST(Strategies, goldenCardsGetTheBestTargets) {
  for (const Target& target : targets) {
    SCOPED_TRACE(target.card);
    const Table table(target.board, {}, target.session);
    std::vector<int> cells;
    for (const CardCell* cell : targetsForGold(table.look(), target.card)) cells.push_back(cell->id);
    EXPECT_THAT(cells, testing::UnorderedElementsAreArray(target.cells));
  }
}

}  // namespace
}  // namespace ai
