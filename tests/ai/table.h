// A battle for tests, with a given board and given cards in the computer's hand.
#pragma once

#include "battle/ai/strategies.h"
#include "battle/board/scene.h"
#include "battle/cards/card_object_spell.h"
#include "battle/skills/special.h"
#include "scenario.h"
#include "shared_library.h"

namespace ai {

using namespace battle;
using duel::library, duel::Record;

constexpr int player = 0, computer = 1;         // sides
constexpr std::optional<Corners> usualCorners;  // those of the card
struct Piece {
  int cell;
  int side;
  const char* card;
  std::optional<Corners> corners = usualCorners;
  std::string mark = {};  // "immune", "armed", or a marker such as "voodoo"
};
const std::vector<Piece> emptyBoard;

// A battle on the 5x5 map. The middle row consists of the unit cells 4 to 8, the middle column of 0, 2, 6, 10
// and 12.
class Table {
 public:
  Table(const std::vector<Piece>& board, const std::vector<std::string>& hand,
        const Record& session = Record::object())
      : scenario_(describe(board, hand, session)),
        arena_(library(), duel::sessionOf(scenario_, library())),
        player_(arena_, scenario_) {
    player_.begin();
    for (const Piece& piece : board) {
      if (piece.mark.empty()) continue;
      auto* unit = unitOn(game().scene.cells[piece.cell]);
      if (piece.mark == "immune") {
        unit->isImmune = true;
      } else if (piece.mark == "armed") {
        unit->equipment.PretendToBeArmed();
      } else {
        unit->SetAction(piece.mark);
      }
    }
  }

  Game& game() const { return arena_.game(); }
  // What the strategies consider
  Situation situation() const {
    game().mode->UpdateCells();
    return {game(), /*startHealth=*/3};
  }

  void placePlayersUnit(const std::string& card, int cell) { player_.place(player, card, cell); }

  // The battle starts when one of these functions is called.
  void waitForPlayersTurn() { player_.settle(); }  // or for the end of the battle
  template <class Condition>
  double waitUntil(Condition condition) {  // returns how many seconds that took
    const double begin = arena_.seconds();
    while (!condition() && arena_.seconds() < begin + 60) arena_.turn();
    if (!condition()) throw duel::Failure("the battle doesn't get there");
    return arena_.seconds() - begin;
  }

 private:
  static Record describe(const std::vector<Piece>& board, const std::vector<std::string>& hand,
                         const Record& session) {
    Record scenario{{"session",
                     {{"game_mode", "practice"},
                      {"map", "l1_morv_5x5"},
                      {"my_hp", 3u},
                      {"enemy_hp", 3u},
                      {"my_grinds", Record::object()},
                      {"enemy_hand", hand}}},
                    {"board", Record::array()}};
    scenario["session"].update(session);
    for (const Piece& piece : board) {
      Record card{{"cell", piece.cell}, {"side", piece.side}, {"card", piece.card}};
      if (piece.corners) card["corners"] = *piece.corners;
      scenario["board"].push_back(card);
    }
    return scenario;
  }

  const Record scenario_;
  duel::Arena arena_;
  duel::Player player_;
};

}  // namespace ai
