// A dungeon with one small room, drawn as text.
#pragma once

#include <map>
#include <nlohmann/json.hpp>

#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/dungeon/mode_dungeon.h"
#include "frame/battle_fixture.h"

namespace battle {

struct DungeonTest : BattleTest {
  pugi::xml_document room;
  // The result of every random draw, from 0 to 1. If it isn't set, draws are random. With 0.99, nothing that
  // depends on chance happens, and the last entry of a list is drawn.
  std::optional<double> chance = 0.99;
  runtime::Record configuration = {{"heroes", {"fire"}}, {"hp", 100}};

  // Creates the room from text. Each character is a cell: "@" is the hero's, "0" to "3" contain an enemy of
  // this class, and "." is empty.
  void draw(const std::vector<std::string>& rows) {
    room.append_child("map").append_child("cells");
    for (int row = 0; row < int(rows.size()); ++row) {
      for (int column = 0; column < int(rows[row].size()); ++column) {
        const char sign = rows[row][column];
        if (sign == ' ') continue;
        std::string encounters = "0000";
        if (sign >= '0' && sign <= '3') encounters[sign - '0'] = '1';
        add(column, row, {{"type", "0"}, {"encounters", encounters}});
        if (sign == '@') add(column, row, {{"type", "99"}, {"startpoint", "left"}});
      }
    }
  }
  void add(int column, int row, const std::map<std::string, std::string>& attributes) {
    auto cell = room.child("map").child("cells").append_child("cell");
    cell.append_attribute("x") = column * 360;
    cell.append_attribute("y") = row * 360;
    for (const auto& [name, value] : attributes) cell.append_attribute(name.c_str()) = value.c_str();
  }

  // Delays are in turns; `path` lists the ids of cells.
  void addTrap(const char* name, int column, int row, int delayOpened, int delayClosed,
               const std::string& path = "") {
    const std::string delays = std::to_string(delayOpened) + ";" + std::to_string(delayClosed);
    add(column, row,
        {{"dungeon", "true"},
         {"name", name},
         {"properties", "trap;;" + delays + ";1;1;1;0;" + path + std::string(17, ';')}});
  }

  void enter(const char* map = "dung_0") {
    open(map);
    mode().ChooseHero(mode().dungeon.classesAvailable[0]);
    wait();
  }
  // Starts the dungeon, and stops where the player chooses a hero.
  void open(const char* map = "dung_0") {
    session.gameMode = "dungeon";
    session.dungeonConfig = runtime::share(configuration);
    session.cardDatabase = bridge::loadCardDatabase(application.file("assets/data/cards.json"));
    game = std::make_shared<Game>(application, lobby, session);
    game->random.always = chance;
    game->cards.FillCardsList(*session.cardDatabase, 0);
    const auto assets = std::make_shared<runtime::Assets>(application);
    auto document = std::make_shared<pugi::xml_document>();
    document->reset(room);
    assets->addXml(map, document);
    application.stage.addChild(*game);
    game->Start(assets);
    turn();
  }

  ModeDungeon& mode() const { return dynamic_cast<ModeDungeon&>(*game->mode); }
  CardObjectUnitDungeon& hero() const { return *mode().room->playerUnit; }
  CardObjectUnitDungeon& enemy(int index = 0) const { return *mode().room->enemyUnitsList.at(index); }
  CardCell& cell(int column, int row) const { return *mode().room->cellAt({column * 360.0, row * 360.0}); }
  std::vector<std::pair<int, int>> litCells() const {
    std::vector<std::pair<int, int>> lit;
    for (const CardCell* cell : game->scene.unitCells) {
      if (cell->isGlowed()) lit.emplace_back(int(cell->x) / 360, int(cell->y) / 360);
    }
    return lit;
  }
  std::pair<int, int> placeOf(const CardObjectUnitDungeon& unit) const {
    return {int(unit.parentCell->x) / 360, int(unit.parentCell->y) / 360};
  }

  // Runs until the player may act again.
  void wait() {
    for (int frames = 0; frames == 0 || !mode().isAtRest(); ++frames) {
      ASSERT_LT(frames, 3000) << "the player doesn't get the turn";
      turn();
    }
  }
  void tap(Entity& entity) {
    mode().UseCard(&entity);
    wait();
  }
  void walk(int column, int row) { tap(cell(column, row)); }
  void strike(int index = 0) { tap(enemy(index)); }
};

}  // namespace battle
