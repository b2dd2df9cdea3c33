#pragma once

#include "battle/board/player_input.h"
#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_spell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/hud/gui.h"
#include "battle/hud/window_turn_selection.h"
#include "battle/modes/mode_base.h"
#include "frame/battle_fixture.h"

namespace battle {

// A practice battle in which the player has the first turn. The board has 3 x 3 cells for units and is empty.
// There are only the cards made here. Time only passes in `runFrame` and `wait`.
struct BoardTest : BattleTest {
  static constexpr int player = 0, enemy = 1;  // teams
  static constexpr bridge::Corners redImpCorners{4, 3, 5, 2}, blueImpCorners{1, 2, 3, 4};
  static constexpr int up = 0, right = 1, down = 2, left = 3;  // the order of corners and neighbours
  // The cells for units, in the order of their ids
  enum UnitPlace {
    topLeft,
    topMiddle,
    topRight,
    middleLeft,
    middle,
    middleRight,
    bottomLeft,
    bottomMiddle,
    bottomRight
  };
  // The cells for spells, each where four of the unit cells meet
  enum SupportPlace { upperLeft, upperRight, lowerLeft, lowerRight };
  static constexpr int blueRainPower = 2, greenMossPower = 1, redAxePower = 2;

  BoardTest() {
    session.gameMode = "practice";
    session.map_filename = "mode_practice";
    auto cards = std::make_shared<bridge::CardDatabase>();
    cards->units = {unitCard("c_red_imp", redImpCorners), unitCard("c_blue_imp", blueImpCorners)};
    cards->spells = {supportCard("d_blue_rain", blueRainPower), supportCard("d_green_moss", greenMossPower)};
    cards->weapons = {supportCard("w_red_axe", redAxePower)};
    session.cardDatabase = cards;
  }

  void SetUp() override {
    openBattle();
    game->cards.FillCardsList(*session.cardDatabase, game->language);
    game->mode->isPlayerTurn = true;
    game->gui.CloseWindow<WindowTurnSelection>();  // closing the coin toss starts the battle
  }

  static bridge::UnitEntry unitCard(const char* id, bridge::Corners corners) {
    bridge::UnitEntry entry;
    entry.id = id;
    entry.corners = corners;
    return entry;
  }
  static bridge::SupportEntry supportCard(const char* id, int power) {
    bridge::SupportEntry entry;
    entry.id = id;
    entry.power = power;
    return entry;
  }

  // Puts a card onto the board at once. It has no effect on its neighbours yet.
  template <class Card>
  Card* place(const char* id, CardCell* cell, int team = player) {
    auto* card = game->make<Card>(*game->cards.find(id), cell->x, cell->y, team);
    card->TakeCell(*cell);
    game->scene.Add(card, game->scene.unitsContainer);
    return card;
  }
  CardCell* unitCell(UnitPlace place) const { return game->scene.unitCells.at(place); }
  CardCell* supportCell(SupportPlace place) const { return game->scene.supportCells.at(place); }
  // Lets each cell find its neighbours and the spells that reach it.
  void updateCells() {
    for (CardCell* cell : game->scene.unitCells) cell->UpdateState();
  }
};

}  // namespace battle
