#pragma once

#include <map>
#include <nlohmann/json.hpp>

#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/dungeon/mode_dungeon.h"
#include "frame/battle_fixture.h"

namespace battle {

// Delays are in turns: spikes stay out for one turn more than `delayOpened`, then in for one more than
// `delayClosed`.
struct TrapSettings {
  int delayOpened = 0, delayClosed = 0;
  std::string path = "";  // ids of the cells that a saw moves to or an arrow flies to
};

// A run through a dungeon in which every room is the one that the test has drawn as text. The hero is a
// knight unless the test calls `playAs`. Time only passes while the test waits: `tap`, `walkTo` and
// `attackEnemy` wait until the enemies have acted and the player may act again.
struct DungeonTest : BattleTest {
  pugi::xml_document map;
  // The result of every random draw, from 0 to 1. If it isn't set, draws are random. With 0.99, nothing that
  // depends on chance happens, and the last entry of a list is drawn.
  std::optional<double> everyRandomDraw = 0.99;
  // The lobby's parameters of the run
  runtime::Record configuration = {{"heroes", {"fire"}}, {"hp", 100}};

  // The damage of an ordinary hit
  static constexpr int heroKnightPower = 15, enemyKnightPower = 5, enemyMagePower = 15, enemyRangerPower = 7;
  static constexpr int heroKnightHealth = 2 * 100;  // knights have twice the configured health
  // The health of the boss cerberus in the first room is 51.65% of his basic health, which is 100.
  static constexpr int cerberusHealth = 51;

  // The skills of each class, by their slot in the bar
  enum KnightSkill { block, cleave, survival, charge };
  enum MageSkill { frostRain, hypothermia, teleport, iceBlast };
  enum RangerSkill { ricochet, silentStep, stunShot, pierce };
  enum AssassinSkill { focus, ultimateEvasion, vampirism, annihilation };

  static const char* elementOf(DungeonClass heroClass) {
    constexpr const char* elements[] = {"fire", "water", "earth", "air"};
    return elements[heroClass];
  }
  void playAs(DungeonClass heroClass) { configuration["heroes"] = {elementOf(heroClass)}; }

  // Creates the room from text, in place of a former one. Each character is a cell: "@" is the hero's, "k",
  // "m", "r" and "a" contain an enemy (a knight, mage, ranger or assassin), and "." is empty.
  void drawRoom(const std::vector<std::string>& rows) {
    map.reset();
    map.append_child("map").append_child("cells");
    for (int row = 0; row < int(rows.size()); ++row) {
      for (int column = 0; column < int(rows[row].size()); ++column) {
        const char sign = rows[row][column];
        if (sign == ' ') continue;
        std::string encounters = "0000";
        const std::size_t enemyClass = std::string_view("kmra").find(sign);
        if (enemyClass != std::string_view::npos) encounters[enemyClass] = '1';
        add(column, row, {{"type", "0"}, {"encounters", encounters}});
        if (sign == '@') add(column, row, {{"type", "99"}, {"startpoint", "left"}});
      }
    }
  }
  void add(int column, int row, const std::map<std::string, std::string>& attributes) {
    auto cell = map.child("map").child("cells").append_child("cell");
    cell.append_attribute("x") = column * 360;
    cell.append_attribute("y") = row * 360;
    for (const auto& [name, value] : attributes) cell.append_attribute(name.c_str()) = value.c_str();
  }

  void addTrap(const char* name, int column, int row, const TrapSettings& trap = {}) {
    const std::string delays = std::to_string(trap.delayOpened) + ";" + std::to_string(trap.delayClosed);
    add(column, row,
        {{"dungeon", "true"},
         {"name", name},
         {"properties", "trap;;" + delays + ";1;1;1;0;" + trap.path + std::string(17, ';')}});
  }

  // Starts the dungeon with the first hero that the player may choose.
  void enterDungeon(const char* mapName = "dung_0") {
    openDungeon(mapName);
    mode().ChooseHero(mode().dungeon.classesAvailable[0]);
    waitForPlayersTurn();
  }
  // Starts the dungeon, and stops where the player chooses a hero.
  void openDungeon(const char* mapName = "dung_0") {
    session.gameMode = "dungeon";
    session.dungeonConfig = runtime::share(configuration);
    session.cardDatabase = bridge::loadCardDatabase(application.file("assets/data/cards.json"));
    game = std::make_shared<Game>(application, lobby, session);
    game->random.always = everyRandomDraw;
    game->cards.FillCardsList(*session.cardDatabase, 0);
    const auto assets = std::make_shared<runtime::Assets>(application);
    auto document = std::make_shared<pugi::xml_document>();
    document->reset(map);
    assets->addXml(mapName, document);
    application.stage.addChild(*game);
    game->Start(assets);
    runFrame();
  }

  ModeDungeon& mode() const { return dynamic_cast<ModeDungeon&>(*game->mode); }
  Room& room() const { return *mode().room; }
  CardObjectUnitDungeon& hero() const { return *room().playerUnit; }
  // Enemies are numbered in the order in which they act: row by row.
  CardObjectUnitDungeon& enemy(int index = 0) const { return *room().enemyUnitsList.at(index); }
  CardCell& cell(int column, int row) const { return *room().cellAt({column * 360.0, row * 360.0}); }
  // The columns and rows of cells that the player may tap now
  std::vector<std::pair<int, int>> litCells() const {
    std::vector<std::pair<int, int>> lit;
    for (const CardCell* cell : game->scene.unitCells) {
      if (cell->isGlowed()) lit.emplace_back(int(cell->x) / 360, int(cell->y) / 360);
    }
    return lit;
  }
  // The unit's column and row
  std::pair<int, int> placeOf(const CardObjectUnitDungeon& unit) const {
    return {int(unit.parentCell->x) / 360, int(unit.parentCell->y) / 360};
  }

  // Waits until the player may act again, or the run has ended.
  void waitForPlayersTurn() {
    for (int frames = 0; frames == 0 || !mode().isAtRest(); ++frames) {
      ASSERT_LT(frames, 3000) << "the player doesn't get the turn";
      runFrame();
    }
  }
  void tap(Entity& entity) {
    mode().UseCard(&entity);
    waitForPlayersTurn();
  }
  void walkTo(int column, int row) { tap(cell(column, row)); }
  void attackEnemy(int index = 0) { tap(enemy(index)); }

  // Status effects, such as poison, act once in each phase of the hero. This lets them act at once.
  void advanceStatusEffects(int phases = 1) {
    for (int phase = 0; phase < phases; ++phase) room().statuses.Step();
  }

  // Repeats an action, and returns how much health the unit loses each time.
  template <class Action>
  static std::vector<int> healthLostEachTime(const CardObjectUnitDungeon& unit, int times, Action action) {
    std::vector<int> lost;
    for (int i = 0; i < times; ++i) {
      const int health = unit.health;
      action();
      lost.push_back(health - unit.health);
    }
    return lost;
  }
};

}  // namespace battle
