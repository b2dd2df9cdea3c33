// A practice battle with a few cards made for these tests, on the smallest board.
#pragma once

#include "battle/board/input.h"
#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_spell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/hud/gui.h"
#include "battle/hud/window_turn_selection.h"
#include "battle/modes/mode_base.h"
#include "frame/battle_fixture.h"

namespace battle {

struct BoardTest : BattleTest {
  BoardTest() {
    session.gameMode = "practice";
    session.map_filename = "mode_practice";
    auto cards = std::make_shared<bridge::CardDatabase>();
    cards->units = {unit("c_red_imp", {4, 3, 5, 2}), unit("c_blue_imp", {1, 2, 3, 4})};
    cards->spells = {support("d_blue_rain", 2), support("d_green_moss", 1)};
    cards->weapons = {support("w_red_axe", 2)};
    session.cardDatabase = cards;
  }

  void SetUp() override {
    start();
    game->cards.FillCardsList(*session.cardDatabase, game->language);
    game->mode->isPlayerTurn = true;
    game->gui.CloseWindow<WindowTurnSelection>();  // closing the coin toss starts the battle
  }

  static bridge::UnitEntry unit(const char* id, bridge::Corners corners) {
    bridge::UnitEntry entry;
    entry.id = id;
    entry.corners = corners;
    return entry;
  }
  static bridge::SupportEntry support(const char* id, int power) {
    bridge::SupportEntry entry;
    entry.id = id;
    entry.power = power;
    return entry;
  }

  template <class Card>
  Card* place(const char* id, CardCell* cell, int team = 0) {
    auto* card = game->make<Card>(*game->cards.find(id), cell->x, cell->y, team);
    card->TakeCell(*cell);
    game->scene.Add(card, game->scene.unitsContainer);
    return card;
  }
  CardCell* unitCell(int id) const { return game->scene.unitCells.at(id); }  // numbered row by row, 3 in each
  CardCell* supportCell(int id) const { return game->scene.supportCells.at(id); }

  void pass(double seconds) {
    for (double passed = 0; passed < seconds * 1000; passed += 20) turn();
  }
};

}  // namespace battle
