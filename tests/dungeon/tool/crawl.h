// Plays the dungeon without a window.
#pragma once

#include "battle/dungeon/mode_dungeon.h"
#include "scenario.h"

namespace crawl {

using duel::Failure;
using duel::Record;

bridge::Session crawlSessionOf(const Record& scenario, const duel::Library& library);

// A move that the player may make now, named as in the output and in scenarios
struct Offer {
  enum Kind { cell, enemy, skill, exit } kind;
  int number;  // the id of a cell, or the index of an enemy, a skill or an exit
};

class Player {
 public:
  explicit Player(duel::Arena& arena) : arena_(arena) {}

  void begin(int heroClass);  // runs until the player may act in the first room
  void settle();              // runs until the player may act again or the run has ended
  void finish();              // runs until the battle is closed
  bool hasEnded() const;

  std::vector<Offer> offers() const;
  std::string act(const Record& move);  // returns why a move was rejected, or an empty string
  void take(const Offer& offer);

  Record line();
  Record result() const;

  battle::ModeDungeon& mode() const;
  battle::Room& room() const { return *mode().room; }
  battle::CardObjectUnitDungeon& hero() const { return *room().playerUnit; }
  double waited = 0;  // seconds that the latest turn took

 private:
  void run(const std::function<bool()>& until);
  void check() const;
  void tap(battle::Entity& entity);

  duel::Arena& arena_;
  Record report_;
};

void playRoom(const duel::Library& library, const Record& scenario, std::ostream& out,
              const std::filesystem::path& film = {});

}  // namespace crawl
