// What each strategy plays in positions that show its rule.

#include <gmock/gmock.h>

#include "battle/ai/mind.h"
#include "battle/game.h"
#include "table.h"

namespace ai {
namespace {

// One row of `positions`. `movesFoundIn` sets up the board, hand, session and phase, asks the
// strategy repeatedly, and the test compares the moves found with `moves`. The rows name their
// fields, which C++ only accepts in the order of declaration, so moving a field here breaks the
// table.
struct Position {
  // The rule in words. It is printed when the row fails and is the only thing that identifies the
  // row then, so it should be unique.
  const char* shows;
  // Corners are given as up, right, down, left. A marker comes after them, so rows that only need
  // a marker write `usualCorners` first. Spells lie between unit cells and reach those around
  // them: 21 touches 6, 7, 10 and 11, while 22 touches 7, 8 and 11. That is why the ice spear is
  // expected in 22 when the computer's own knight stands in 6.
  std::vector<Piece> board;       // cell, side and card, if necessary with other corners and a marker
  // The order matters for what a row proves. With the goblin and the driad in hand, the driad is
  // considered first and could beat the musketer from cell 10, 5 against 0. The goblin in cell 7
  // is expected nevertheless, because its left and right corners of 5 beat two units at once.
  std::vector<std::string> hand;  // the computer's cards; strategies consider the last one first
  // Either a single strategy or `allStrategies`, which has the same signature and so lets a row
  // check which strategy gets its way when the whole mind decides.
  Strategy strategy;
  // Written as `movesFoundIn` builds them: the card's name, a space and the cell's id. The sets
  // must be equal, so a row fails both if a move is missing and if there is one too many. Where a
  // strategy picks between equal moves at random, list them all.
  std::set<std::string> moves;  // all moves that the strategy may choose; empty if it should find none
  // Matters where a strategy behaves differently later on. The driad in cell 10 only ties with the
  // scorpio in 6, 5 against 5. In phase 1 a spell may break the tie, but in phase 2 the same
  // attack must yield no move.
  int phase = 1;
  // Rows without a session use the 5x5 map drawn above `positions`. Those with `cross` may only
  // name cells 0 to 4, and need corners that suit that map: an ogre in cell 2 with 5 downwards
  // ties with the driad's 5 in cell 4 and wins, so the imp is expected in cell 0, where its 5
  // meets a 3.
  Record session = Record::object();
};

// Tries all strategies, as the computer does in a battle.
Placement allStrategies(const Situation& situation) { return Mind(situation.game).Solve(); }

// Has only five unit cells, so four units on the board leave a single place for the next one. Must
// be defined before `positions`, whose rows copy it: objects in one source file are initialized in
// the order of their definitions.
const Record cross = {{"map", "l1_one_three_one"}};  // cell 0 is above the row of 1 to 3, cell 4 below it

// Cells of the 5x5 map: units are played in 0 to 12, spells in 13 to 24.
//
//                0
//             13    14
//          1     2     3
//       15    16    17    18
//    4     5     6     7     8
//       19    20    21    22
//          9    10    11
//             23    24
//               12
//
// Units fight with the corners that face each other. These are the usual ones, as up, right, down, left:
//   c_red_musketer 0 0 0 5    c_red_goblin 0 5 0 5    c_green_golem   5 5 5 1
//   c_blue_sprite  0 5 0 0    c_red_knight 1 5 5 5    c_yellow_viking 7 2 7 2
//   c_green_driad  5 0 0 0    c_blue_titan 3 4 7 4    c_red_scorpio   5 5 5 5
//   c_yellow_imp   0 0 5 0
const Position positions[] = {
    // Attack
    {.shows = "a weak corner is beaten, from the highest cell that allows it",
     .board = {{6, player, "c_red_musketer"}},
     .hand = {"c_blue_sprite", "c_yellow_imp", "c_green_driad"},
     .strategy = TryToAttack,
     .moves = {"c_green_driad 10"}},
    {.shows = "two units beaten at once are better than one",
     .board = {{6, player, "c_red_musketer"}, {8, player, "c_blue_sprite"}},
     .hand = {"c_red_goblin", "c_green_driad"},
     .strategy = TryToAttack,
     .moves = {"c_red_goblin 7"}},
    {.shows = "a frozen unit isn't worth an attack",
     .board = {{6, player, "c_red_musketer", usualCorners, "frozen"}},
     .hand = {"c_green_driad"},
     .strategy = TryToAttack,
     .moves = {}},
    {.shows = "a unit with a bomb isn't worth an attack",
     .board = {{6, player, "c_red_musketer", usualCorners, "suicide"}},
     .hand = {"c_green_driad"},
     .strategy = TryToAttack,
     .moves = {}},
    {.shows = "a spell breaks a tie if it weakens neither the attacker nor a friend",
     .board = {{6, player, "c_red_scorpio"}, {1, computer, "c_red_knight"}},
     .hand = {"d_red_flame", "d_blue_icespear", "c_green_driad"},
     .strategy = TryToAttack,
     .moves = {"d_blue_icespear 17"}},
    {.shows = "a spell breaks a tie only in the first phase",
     .board = {{6, player, "c_red_scorpio"}},
     .hand = {"d_blue_icespear", "c_green_driad"},
     .strategy = TryToAttack,
     .moves = {},
     .phase = 2},
    {.shows = "spells in reach weaken the attacker, unless they are of its element",
     .board = {{6, player, "c_red_scorpio", Corners{3, 3, 3, 3}},
               {24, player, "d_red_flame"},
               {22, player, "d_red_flame"}},
     .hand = {"c_red_musketer", "c_green_driad"},
     .strategy = TryToAttack,
     .moves = {"c_red_musketer 7"}},

    // Exchange
    {.shows = "a unit is beaten even if another one will strike back",
     .board = {{6, player, "c_red_musketer"}, {8, player, "c_blue_sprite", Corners{9, 9, 9, 9}}},
     .hand = {"c_red_musketer"},
     .strategy = TryToExchange,
     .moves = {"c_red_musketer 7"}},
    {.shows = "a frozen unit counts as beaten",
     .board = {{6, player, "c_red_musketer", Corners{9, 9, 9, 9}, "frozen"}},
     .hand = {"c_green_driad", "c_blue_sprite"},
     .strategy = TryToExchange,
     .moves = {"c_blue_sprite 10"}},

    // Defend
    {.shows = "a strong corner covers a cell with one neighbour",
     .board = {},
     .hand = {"c_green_driad", "c_blue_sprite"},
     .strategy = TryToDefend,
     .moves = {"c_green_driad 12"}},
    {.shows = "an ally makes a weak corner hold",
     .board = {{10, computer, "c_red_knight"}},
     .hand = {"c_yellow_imp"},
     .strategy = TryToDefend,
     .moves = {"c_yellow_imp 12"}},
    {.shows = "where every cell is in danger, the corner must hold against the opponent",
     .board = {{2, player, "c_red_scorpio", Corners{3, 3, 3, 3}}},
     .hand = {"c_green_driad", "c_yellow_imp", "c_red_musketer"},
     .strategy = TryToDefend,
     .moves = {"c_green_driad 4"},
     .session = cross},
    {.shows = "an ogre wins ties, so the corner must be higher than the ogre's",
     .board = {{2, player, "c_yellow_ogre", Corners{3, 3, 5, 3}}},
     .hand = {"c_green_driad", "c_yellow_imp"},
     .strategy = TryToDefend,
     .moves = {"c_yellow_imp 0"},
     .session = cross},

    // Assist
    {.shows = "a threatened unit gets the strongest neighbour that holds there",
     .board = {{6, computer, "c_red_knight"},
               {2, player, "c_red_musketer"},
               {1, player, "c_red_scorpio", Corners{0, 0, 7, 0}}},
     .hand = {"c_yellow_viking", "c_red_scorpio", "c_green_driad"},
     .strategy = TryToAssist,
     .moves = {"c_yellow_viking 5"}},
    {.shows = "no unit is assisted without a threat",
     .board = {{6, computer, "c_red_knight"}},
     .hand = {"c_yellow_viking"},
     .strategy = TryToAssist,
     .moves = {}},

    // Weapons
    {.shows = "a weapon goes to the unit that faces the most opponents",
     .board = {{6, computer, "c_red_knight"},
               {5, player, "c_red_musketer"},
               {7, player, "c_red_musketer"},
               {12, computer, "c_blue_titan"}},
     .hand = {"w_red_cleaver", "w_blue_staff"},
     .strategy = TryToUseWeapon,
     .moves = {"w_red_cleaver 6"}},
    {.shows = "without opponents nearby, a weapon goes to an open unit with weak corners",
     .board = {{12, computer, "c_blue_titan"}, {6, computer, "c_red_musketer", Corners{0, 0, 0, 1}}},
     .hand = {"w_red_hatchet", "w_red_cleaver", "w_blue_staff"},
     .strategy = TryToUseWeapon,
     .moves = {"w_red_cleaver 6"}},
    {.shows = "a weapon never goes to a unit that is of another element, frozen or under antimagic",
     .board = {{6, computer, "c_red_knight"},
               {0, computer, "c_blue_titan", usualCorners, "frozen"},
               {12, computer, "c_blue_titan", usualCorners, "antimagic"}},
     .hand = {"w_blue_staff"},
     .strategy = TryToUseWeapon,
     .moves = {}},
    {.shows = "a weapon never returns a stolen unit to the player",
     .board = {{0, computer, "c_blue_titan", usualCorners, "voodoo"},
               {12, computer, "c_blue_titan", usualCorners, "banish"}},
     .hand = {"w_blue_staff"},
     .strategy = TryToUseWeapon,
     .moves = {}},
    {.shows = "without opponents nearby, a unit gets no second weapon",
     .board = {{6, computer, "c_red_knight", usualCorners, "armed"}},
     .hand = {"w_red_cleaver"},
     .strategy = TryToUseWeapon,
     .moves = {}},

    // Golden cards
    {.shows = "only smash is played on a unit under antimagic",
     .board = {{6, player, "c_red_knight", usualCorners, "antimagic"}},
     .hand = {"sp_green_toxin", "sp_red_smash"},
     .strategy = TryToUseGold,
     .moves = {"sp_red_smash 6"}},

    // Spells
    {.shows = "a spell weakens as many opponents as it can, and no own unit",
     .board = {{6, computer, "c_red_knight"},
               {7, player, "c_green_golem"},
               {8, player, "c_green_golem"},
               {10, player, "c_green_golem"},
               {11, player, "c_green_golem"}},
     .hand = {"d_blue_icespear"},
     .strategy = TryToUseDebuff,
     .moves = {"d_blue_icespear 22"}},
    {.shows = "no spell is wasted on units that it can't weaken",
     .board = {{6, computer, "c_red_knight"},
               {5, player, "c_green_golem", usualCorners, "antimagic"},
               {7, player, "c_green_golem", usualCorners, "immune"}},
     .hand = {"d_red_flame"},
     .strategy = TryToUseDebuff,
     .moves = {}},

    // Last resort
    {.shows = "the weakest unit is given up where it fits",
     .board = {{0, computer, "c_red_knight"},
               {1, player, "c_red_knight"},
               {2, computer, "c_red_knight"},
               {3, player, "c_red_knight"}},
     .hand = {"c_red_knight", "c_red_musketer", "c_yellow_viking"},
     .strategy = DiscardWeakest,
     .moves = {"c_red_musketer 4"},
     .session = cross},

    // Later phases
    {.shows = "only units are played after the first phase",
     .board = {{0, computer, "c_blue_titan"},
               {1, computer, "c_blue_titan"},
               {2, player, "c_green_golem"},
               {3, computer, "c_blue_titan"}},
     .hand = {"sp_red_smash", "w_blue_staff", "d_blue_icespear", "c_green_driad"},
     .strategy = allStrategies,
     .moves = {"c_green_driad 4"},
     .phase = 2,
     .session = cross},
};

// Returns the moves that the strategy finds, as card and cell, such as "c_green_driad 10".
std::set<std::string> movesFoundIn(const Position& position) {
  // A new table for each position keeps the rows independent of each other. The attempts below
  // share it, so they rely on strategies only proposing a move and leaving the board as it is.
  const Table table(position.board, position.hand, position.session);
  // Must come before the first attempt, since strategies may depend on the phase. The table is
  // const, but the game that it gives access to can still be changed.
  table.game().mode->phase = position.phase;
  // A set, because the same move usually turns up in many attempts and should count once.
  std::set<std::string> moves;
  // Enough to make a missed move very unlikely: if two moves are equally likely, the chance that
  // one of them never turns up in 30 attempts is 2 / 2^30, about 1 in 500 million. A row with many
  // equal moves would need more attempts.
  const int attempts = 30;  // because strategies choose between equal moves at random
  for (int i = 0; i < attempts; ++i) {
    const Placement move = position.strategy(table.situation());
    // Without a card, the strategy has found no move. `targetCell` is therefore only read after
    // the card has been checked.
    const CardObject* card = move.enemyCard;  // the computer is the player's enemy
    if (card) moves.insert(card->name + " " + std::to_string(move.targetCell->id));
  }
  // Stays empty if no attempt has found a move, which is what rows with empty `moves` expect.
  return moves;
}

// Uses EXPECT rather than ASSERT, so a row that fails doesn't keep the later ones from being
// checked.
TEST(Strategies, eachStrategyChoosesTheExpectedMoves) {
  for (const Position& position : positions) {
    EXPECT_EQ(movesFoundIn(position), position.moves) << position.shows;
  }
}

// The knight belongs to the element of the cells. Each strategy would prefer another unit if it were allowed.
TEST(Strategies, onlyUnitsThatFitTheirCellAreChosen) {
  // The driad is last in the hand, so it is considered first, and from cell 6 its upper corner of
  // 5 would beat the musketer's lower corner of 0. This makes it a tempting choice for an attack
  // if the elements were ignored. The knight can attack as well: from cell 0, its lower corner of
  // 5 meets a 0.
  const Table table({{2, player, "c_red_musketer"}, {3, computer, "c_red_knight"}},
                    {"c_yellow_viking", "c_red_knight", "c_green_driad"});
  // Changes every cell for units, so that no cell is left where the viking or the driad would fit.
  // Has to happen before the strategies are asked.
  for (CardCell* cell : table.game().scene.unitCells) cell->element = "fire";

  // These are strategies that can place a unit. Those for weapons, golden cards and spells are
  // left out, since the hand only has units. The names identify a strategy in the messages, where
  // a function pointer would be of no help.
  const std::pair<const char*, Strategy> strategies[] = {{"attack", TryToAttack},
                                                         {"exchange", TryToExchange},
                                                         {"defend", TryToDefend},
                                                         {"assist", TryToAssist},
                                                         {"discard", DiscardWeakest}};
  for (const auto& [name, strategy] : strategies) {
    // One attempt is enough here, unlike in `movesFoundIn`: a random choice between cells doesn't
    // matter, because only the card is compared.
    const Placement computersMove = strategy(table.situation());
    const CardObject* unit = computersMove.enemyCard;  // the computer is the player's enemy
    // ASSERT, because the next line dereferences the unit. It also ends the test, so the remaining
    // strategies aren't tried after a failure.
    ASSERT_TRUE(unit) << name;
    EXPECT_EQ(unit->name, "c_red_knight") << name;
  }
}

// Golden cards

struct Target {
  // The id that `targetsForGold` gets. The rows of `targets` list their values without field
  // names, so the order of the fields here is the order in the table, and a new field belongs at
  // the end, with a default.
  const char* card;
  // Completes the failure message "... should target ...", so it has to be worded as an object,
  // also where no target is expected.
  const char* best;  // which target is expected
  // In `opponentsToSwap`, each of the two cards can only help against one opponent. The one in
  // cell 7 shows its left corner of 5 to the knight's 2; swapping left and right turns it into 1,
  // which loses. The one in cell 2 shows its lower corner of 9 to the knight's 5; swapping up and
  // down turns it into 1. The other swap would only exchange a 9 for a 9.
  std::vector<Piece> board;
  // For smash, the knight in cell 2 has a 9 towards the empty cell 0 and another towards the empty
  // cell 3, so 2 is listed twice. The scorpio in 12 only has a 5 to offer.
  std::vector<int> cells;  // a cell listed twice is twice as likely
  // Sets the health where a card depends on it: `my_hp` is the player's, `enemy_hp` the
  // computer's. The offering is expected with 2 points left to the player but not with 3, and not
  // if the computer has just 1 itself.
  Record session = Record::object();
};

// The knight in the middle has opponents on its right and above it.
const std::vector<Piece> opponentsToSwap = {{6, computer, "c_red_knight", Corners{5, 2, 5, 2}},
                                            {7, player, "c_red_knight", Corners{9, 1, 9, 5}},
                                            {2, player, "c_red_knight", Corners{1, 9, 9, 9}}};
// The scorpio is in the lowest cell, the knight in the middle.
const std::vector<Piece> twoApart = {{12, computer, "c_red_scorpio"}, {6, computer, "c_red_knight"}};

// The cells and usual corners are explained above `positions`. The middle of the board is cell 6.
const Target targets[] = {
    {"sp_red_smash",
     "the opponent with the highest corners towards empty cells, once for each of them",
     {{2, player, "c_red_knight", Corners{9, 9, 1, 1}}, {12, player, "c_red_scorpio"}},
     {2, 2}},
    {"sp_green_toxin",
     "none if the opponent with the highest corner is immune",
     {{2, player, "c_red_knight", Corners{9, 9, 1, 1}, "immune"}, {12, player, "c_red_scorpio"}},
     {}},
    {"sp_blue_clone",
     "the weaker unit, because a copy of the stronger one would be beaten",
     {{12, computer, "c_red_scorpio"},
      {4, computer, "c_red_musketer"},
      {6, player, "c_red_knight", Corners{0, 0, 9, 0}}},
     {4}},
    {"sp_yellow_evaporate",
     "the strongest spell that weakens a unit of the computer",
     {{12, computer, "c_blue_titan"},
      {23, player, "d_red_flame"},
      {24, player, "d_red_arrow"},
      {22, player, "d_red_flame"}},
     {23}},
    {"sp_red_berserk",
     "a unit that wins a tie when all its corners rise to the highest one",
     {{12, computer, "c_red_scorpio"},
      {6, computer, "c_red_knight", Corners{1, 3, 5, 1}},
      {7, player, "c_red_knight", Corners{3, 3, 3, 3}}},
     {6}},
    {"sp_red_berserk",
     "the first unit if no other one would win a tie",
     {{12, computer, "c_red_scorpio"},
      {6, computer, "c_red_knight", Corners{1, 3, 5, 1}},
      {7, player, "c_red_knight", Corners{9, 9, 9, 9}}},
     {12}},
    {"sp_blue_mirror",
     "an opponent that can be beaten when its left and right corners are swapped",
     opponentsToSwap,
     {7}},
    {"sp_blue_horizon",
     "an opponent that can be beaten when its upper and lower corners are swapped",
     opponentsToSwap,
     {2}},
    {"sp_green_voodoo",
     "an opponent that its former friends can't beat when it has changed sides",
     {{6, player, "c_red_scorpio"}, {7, player, "c_blue_sprite"}},
     {6}},
    {"sp_green_voodoo",
     "the strongest opponent if none has friends beside it",
     {{6, player, "c_red_scorpio"}, {12, player, "c_red_musketer"}},
     {6}},
    {"sp_green_voodoo",
     "no opponent that is a ghost, frozen or under voodoo already",
     {{0, player, "c_red_scorpio", usualCorners, "ghost"},
      {6, player, "c_red_scorpio", usualCorners, "voodoo"},
      {12, player, "c_red_scorpio", usualCorners, "frozen"}},
     {}},
    {"sp_red_banish",
     "a unit that its former friends can beat when it has changed sides",
     {{6, computer, "c_red_knight", Corners{1, 1, 1, 1}}, {7, computer, "c_red_scorpio"}},
     {6}},
    {"sp_yellow_cloack", "the unit that can be attacked from the most sides", twoApart, {6}},
    {"sp_yellow_cloack",
     "a unit beside an opponent, who can attack it, rather than a stronger one beside a friend",
     {{2, computer, "c_red_knight"},
      {1, player, "c_red_knight"},
      {10, computer, "c_red_scorpio", Corners{9, 9, 9, 9}},
      {12, computer, "c_red_knight"}},
     {2}},
    {"sp_blue_antimagic",
     "a unit that beats its opponent when spells no longer weaken it",
     {{6, computer, "c_red_knight", Corners{2, 2, 2, 2}},
      {7, player, "c_red_knight", Corners{4, 4, 4, 4}},
      {16, player, "d_blue_icespear"}},
     {6}},
    {"sp_blue_antimagic",
     "none if the only spell has the element of the unit, which it doesn't weaken",
     {{6, computer, "c_red_knight"}, {16, player, "d_red_flame"}},
     {}},
    {"sp_green_offering", "any unit if the player is near defeat", twoApart, {12}, {{"my_hp", 2u}}},
    {"sp_green_offering", "none if the player has more health", twoApart, {}, {{"my_hp", 3u}}},
    {"sp_green_offering",
     "none if it would cost the computer's last point of health",
     twoApart,
     {},
     {{"my_hp", 2u}, {"enemy_hp", 1u}}},
    {"sp_red_suicide", "the unit that can be attacked from the most sides", twoApart, {6}},
    {"sp_red_suicide",
     "none that is stolen, because another marker would return it to the player",
     {{6, computer, "c_red_knight", usualCorners, "voodoo"},
      {12, computer, "c_red_scorpio", usualCorners, "banish"}},
     {}},
    {"sp_green_toxin",
     "also a unit that the player has stolen, because the marker returns it",
     {{12, player, "c_red_scorpio", usualCorners, "voodoo"}},
     {12}},
    {"sp_yellow_sacrifice",
     "a unit enclosed by friends that are at least as strong",
     {{12, computer, "c_red_musketer"}, {10, computer, "c_red_scorpio"}},
     {12},
     {{"enemy_hp", 2u}}},
    {"sp_yellow_sacrifice",
     "the unit with the most weak corners if none is enclosed",
     twoApart,
     {6},
     {{"enemy_hp", 2u}}},
    {"sp_yellow_sacrifice", "none if the computer has 3 points of health", twoApart, {}},
};

// Returns the ids of the cells where playing the golden card is worthwhile.
std::vector<int> cellsFoundFor(const Target& target) {
  // The hand can stay empty, because the card is passed by its id below and needn't be held by the
  // computer.
  const Table table(target.board, /*hand=*/{}, target.session);
  std::vector<int> cells;
  // A single call suffices, since it returns the whole list of targets instead of one random
  // choice. Repeated cells are kept, because they express how likely a target is. Ids are
  // collected rather than pointers, as the table is gone when the function returns.
  for (const CardCell* cell : targetsForGold(table.situation(), target.card)) cells.push_back(cell->id);
  return cells;
}

// Each case has a golden card, the expected target in words, a board, and the cells of such targets there.
TEST(Strategies, goldenCardsGetTheBestTargets) {
  // The boards decide between a tempting target and the right one. For berserk, the knight in 6
  // ties with its neighbour, 3 against 3, and wins once its corners rise to 5. If the neighbour
  // has 9, that no longer helps, and the first unit, in 12, is expected. For clone, the only cell
  // beside the scorpio in 12 is 10, where a copy would face a 9 with its 5, so the musketer is
  // expected.
  for (const Target& target : targets) {
    // Ignores the order but counts repetitions: {2, 2} matches neither a single 2 nor three of
    // them. An empty list only matches if no target was found.
    EXPECT_THAT(cellsFoundFor(target), testing::UnorderedElementsAreArray(target.cells))
        << target.card << " should target " << target.best;
  }
}

}  // namespace
}  // namespace ai
