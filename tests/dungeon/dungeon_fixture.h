#pragma once

#include <map>
#include <nlohmann/json.hpp>
#include <numeric>

#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/dungeon/mode_dungeon.h"
#include "frame/battle_fixture.h"
#include "runtime/text.h"

namespace battle {

// The properties of a trap, chest, note or trigger, which maps contain as text.
struct ObjectProperties {
  std::string group = "";                // the name by which notes and triggers refer to the object
  int delayOpened = 0, delayClosed = 0;  // spikes stay out, and then in, for one turn more than this
  bool isActive = true, isOut = true;    // at first
  std::string path = "";                 // ids of the cells that a saw moves to or an arrow flies to
  std::string actsOn = "";               // groups of the objects that a note or a trigger acts on
  bool togglesActivity = false;          // a trigger activates these objects, or deactivates them if active

  // The 26 fields as they are in maps, separated by semicolons. Those that no test needs stay empty.
  std::string asText() const {
    std::vector<std::string> fields(26);
    fields[0] = group;
    fields[2] = std::to_string(delayOpened);
    fields[3] = std::to_string(delayClosed);
    fields[4] = isActive ? "1" : "0";
    fields[5] = isOut ? "1" : "0";
    fields[6] = "1";  // visible
    fields[8] = path;
    fields[15] = actsOn;
    fields[20] = togglesActivity ? "1" : "0";
    return runtime::join(fields, ";");
  }
};

// A run through a dungeon in which every room is the one that the test has drawn as text. The hero is a
// knight unless the test calls `playAs`. Time only passes while the test waits: when the hero walks or
// attacks, the test waits until the enemies have acted and the player may act again.
struct DungeonTest : BattleTest {
  using Unit = CardObjectUnitDungeon;

  std::vector<std::string> drawing;  // the room as the test has drawn it
  pugi::xml_document map;            // the same room in the game's format
  // The result of every random draw, from 0 to 1. If it isn't set, draws are random. With 0.99, nothing that
  // depends on chance happens, and the last entry of a list is drawn.
  std::optional<double> everyRandomDraw = 0.99;
  // The lobby's parameters of the run
  runtime::Record configuration = {{"heroes", {"fire"}}, {"hp", 100}};

  // The damage of an ordinary hit
  static constexpr int heroKnightPower = 15;
  static constexpr int enemyKnightPower = 5, enemyMagePower = 15;
  static constexpr int enemyRangerPower = 7, enemyAssassinPower = 10;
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

  // Creates the room from text, in place of a former one. Each character is a cell:
  //   @           the hero's first cell, where he enters from the left
  //   k, m, r, a  an enemy: a knight, mage, ranger or assassin
  //   b           the boss, if the configuration puts one into this room
  //   .           an empty cell
  //   A to Z      an empty cell for which the test needs a name: `cell('A')` returns it
  // "<" and ">" are exits, which are no cells, and blanks are gaps.
  void drawRoom(const std::vector<std::string>& rows) {
    drawing = rows;
    map.reset();
    map.append_child("map").append_child("cells");
    for (int row = 0; row < int(rows.size()); ++row) {
      for (int column = 0; column < int(rows[row].size()); ++column) {
        addDrawnCell(rows[row][column], {1.0 * column * cellSize, 1.0 * row * cellSize});
      }
    }
  }
  void addDrawnCell(char sign, runtime::Point place) {
    if (sign == ' ') return;
    if (isExit(sign)) {
      add(place, {{"dungeon", "true"}, {"name", "tile_exit"}, {"type", "97"}, {"chest", "0"}});
      return;
    }
    std::string encounters = "0000";  // a digit for each class of enemies: 1 if one is on this cell
    const std::size_t enemyClass = enemySigns.find(sign);
    if (enemyClass != std::string_view::npos) encounters[enemyClass] = '1';
    add(place, {{"type", "0"}, {"encounters", encounters}});
    if (sign == '@') addEntry('@', "left");
    if (sign == 'b') add(place, {{"dungeon", "true"}, {"name", "boss"}});
  }
  // Lets heroes who come from this side enter on this cell.
  void addEntry(char sign, const char* side) { add(placeOf(sign), {{"type", "99"}, {"startpoint", side}}); }
  // The id that the cell has in the game, as text. Cells are numbered row by row, from 0.
  std::string idOf(char sign) const {
    int id = 0;
    for (const std::string& row : drawing) {
      for (const char other : row) {
        if (other == sign) return std::to_string(id);
        if (isCell(other)) ++id;
      }
    }
    throw std::runtime_error(std::string("no cell is drawn as ") + sign);
  }
  // Adds a trap, chest, note or trigger to the cell that is drawn as `sign`.
  void addObject(const char* name, char sign, const ObjectProperties& properties,
                 std::map<std::string, std::string> attributes = {}) {
    attributes.insert(
        {{"dungeon", "true"}, {"name", name}, {"properties", properties.asText()}, {"type", "5"}});
    add(placeOf(sign), attributes);
  }
  void add(runtime::Point place, const std::map<std::string, std::string>& attributes) {
    auto cell = map.child("map").child("cells").append_child("cell");
    cell.append_attribute("x") = int(place.x);
    cell.append_attribute("y") = int(place.y);
    for (const auto& [name, value] : attributes) cell.append_attribute(name.c_str()) = value.c_str();
  }

  // Starts the dungeon with the first hero that the player may choose.
  void enterDungeon() {
    openDungeon();
    mode().ChooseHero(mode().dungeon.classesAvailable[0]);
    waitForPlayersTurn();
  }
  // Starts the dungeon, and stops where the player chooses a hero.
  void openDungeon() {
    session.gameMode = "dungeon";
    session.dungeonConfig = runtime::share(configuration);
    session.cardDatabase = bridge::loadCardDatabase(application.files.path("assets/data/cards.json"));
    game = std::make_shared<Game>(application, lobby, session);
    game->random.always = everyRandomDraw;
    game->cards.FillCardsList(*session.cardDatabase, 0);
    const auto assets = std::make_shared<runtime::Assets>(application);
    auto document = std::make_shared<pugi::xml_document>();
    document->reset(map);
    for (const char* mapName : {"dung_0", "dung_boss_fire"}) assets->addXml(mapName, document);
    application.stage.addChild(*game);
    game->Start(assets);
    runFrame();
  }

  ModeDungeon& mode() const { return dynamic_cast<ModeDungeon&>(*game->mode); }
  Room& room() const { return *mode().room(); }
  DungeonHero& hero() const { return *room().playerUnit(); }
  // Enemies are numbered in the order in which they act: row by row, from 0.
  DungeonEnemy& enemy(int index = 0) const { return *room().enemyUnitsList().at(index); }
  // The cell that is drawn as this character
  CardCell& cell(char sign) const { return *room().cells.at(placeOf(sign)); }

  // The room with its units as they are now, in the characters of `drawRoom`
  std::vector<std::string> roomNow() const {
    std::vector<std::string> rows = drawing;
    for (std::string& row : rows) {
      for (char& sign : row) {
        if (isCell(sign)) sign = '.';
      }
    }
    for (const Unit* unit : room().enemyUnitsList())
      signOf(*unit->parentCell, rows) = enemySigns[unit->typeID];
    signOf(*hero().parentCell, rows) = '@';
    return rows;
  }
  // The same with a "+" on each cell that is lit, because the hero can walk there
  std::vector<std::string> roomWithLitCells() const {
    std::vector<std::string> rows = roomNow();
    for (const CardCell* cell : game->scene.unitCells) {
      if (cell->isGlowed()) signOf(*cell, rows) = '+';
    }
    return rows;
  }

  // Waits until the player may act again, or the run has ended.
  void waitForPlayersTurn() {
    for (int frames = 0; frames == 0 || !mode().isAtRest(); ++frames) {
      ASSERT_LT(frames, 3000) << "the player doesn't get the turn";
      runFrame();
    }
  }
  void tap(Entity& entity) {
    mode().UseCard(entity);
    waitForPlayersTurn();
  }
  void attack(Unit& target) { tap(target); }
  void walkTo(CardCell& goal) { tap(goal); }
  void walkTo(char sign) { walkTo(cell(sign)); }
  // One cell in this direction
  void walkLeft() { walkTo(*hero().parentCell->connections[CardCell::left]); }
  void walkRight() { walkTo(*hero().parentCell->connections[CardCell::right]); }
  void walkUp() { walkTo(*hero().parentCell->connections[CardCell::up]); }
  void walkDown() { walkTo(*hero().parentCell->connections[CardCell::down]); }

  // Skills
  const std::array<int, 4>& skillCharges() const { return mode().skills.skillsCharges(); }
  int chargesOfAllSkills() const { return std::accumulate(skillCharges().begin(), skillCharges().end(), 0); }
  void setCharges(int skill, int charges) {
    std::array<int, 4> allCharges = skillCharges();
    allCharges[skill] = charges;
    mode().skills.SetCharges(allCharges);
  }
  // Gives a skill charges, and selects it for the hero's next action.
  void arm(int skill, int charges = 1) {
    setCharges(skill, charges);
    mode().skills.PlayerActivateSkill(skill);
  }
  void disarmSkill() { mode().skills.PlayerDisarmSkill(); }

  // Status effects
  bool isPoisoned(const Unit& unit) const { return room().statuses.find(Status::poisoning, unit); }
  bool isBleeding(const Unit& unit) const { return room().statuses.find(Status::bleeding, unit); }
  void poison(Unit& unit, double damage) { room().statuses.Harm(Status::poisoning, unit, damage); }
  // Status effects, such as poison, act once in each phase of the hero. This lets them act at once.
  void advanceStatusEffects(int phases = 1) {
    for (int phase = 0; phase < phases; ++phase) room().statuses.Step();
  }
  // Lets them act, and returns how much health the hero loses in each of these phases.
  std::vector<int> healthLostInPhases(int phases) {
    return healthLostEachTime(hero(), phases, [&] { advanceStatusEffects(); });
  }

  // Repeats an action, and returns how much health the unit loses each time.
  template <class Action>
  static std::vector<int> healthLostEachTime(const Unit& unit, int times, Action action) {
    std::vector<int> lost;
    for (int i = 0; i < times; ++i) {
      const int health = unit.health;
      action();
      lost.push_back(health - unit.health);
    }
    return lost;
  }

 private:
  static constexpr int cellSize = 360;                    // pixels
  static constexpr std::string_view enemySigns = "kmra";  // by class
  static bool isExit(char sign) { return sign == '<' || sign == '>'; }
  static bool isCell(char sign) { return sign != ' ' && !isExit(sign); }

  runtime::Point placeOf(char sign) const {
    for (int row = 0; row < int(drawing.size()); ++row) {
      const std::size_t column = drawing[row].find(sign);
      if (column != std::string::npos) return {1.0 * column * cellSize, 1.0 * row * cellSize};
    }
    throw std::runtime_error(std::string("no cell is drawn as ") + sign);
  }
  static char& signOf(const CardCell& cell, std::vector<std::string>& rows) {
    return rows[int(cell.y) / cellSize][int(cell.x) / cellSize];
  }
};

}  // namespace battle
