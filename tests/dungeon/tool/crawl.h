// Plays the dungeon without a window.
#pragma once

#include "battle/dungeon/mode_dungeon.h"
#include "scenario.h"

namespace crawl {

using duel::Failure;
using duel::Record;

// Returns the battle that a scenario describes.
bridge::Session crawlSessionOf(const Record& scenario, const duel::Library& library);

// A move that the player may make now, named as in the output and in scenarios
struct Offer {
  enum Kind { cell, enemy, skill, exit } kind;
  int number;  // the id of a cell, or the index of an enemy, a skill or an exit
};

class Player {
 public:
  explicit Player(duel::Arena& arena) : arena_(arena) {}

  void begin(int heroClass);  // enters the first room, and runs until the player may act
  void settle();              // runs until the player may act again or the run has ended
  void finish();              // runs until the battle is closed
  bool hasEnded() const;

  std::vector<Offer> offers() const;
  // Makes a move of a scenario. Returns why it was rejected, or an empty string.
  std::string act(const Record& move);
  void take(const Offer& offer);  // makes a move that is offered

  // The tool's output
  Record line();          // the state of the room
  Record result() const;  // how the run has ended

  battle::ModeDungeon& mode() const;
  battle::Room& room() const { return *mode().room(); }
  battle::DungeonHero& hero() const { return *room().playerUnit(); }
  double waited = 0;  // seconds that the latest turn took

 private:
  void run(const std::function<bool()>& until);  // throws Failure if that takes too long
  void waitFor(double seconds);
  void check() const;
  void checkPlaceOf(const battle::CardObjectUnitDungeon& unit) const;
  void tap(battle::Entity& entity);

  Record heroRecord() const;
  Record enemiesRecord() const;
  Record trapsRecord() const;
  Record itemsRecord() const;
  Record offersRecord() const;

  duel::Arena& arena_;
  Record report_;  // the arguments with which the battle module has reported the run's end to the lobby
};

// Plays a scenario, and writes each step as a line of JSON. Draws it into the folder `film` unless that is
// empty.
void playRoom(const duel::Library& library, const Record& scenario, std::ostream& out,
              const std::filesystem::path& film = {});

}  // namespace crawl
