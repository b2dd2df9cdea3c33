// One war of two clans: two teams on a field, what they plan until the turn ends, and what came of it. It
// knows no time, and nothing of clans and players but their names.
#pragma once

#include <cstdint>
#include <nlohmann/json.hpp>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "runtime/record.h"
#include "server/war_field.h"

namespace server {

class Rules;

class ClanWar {
 public:
  struct Fighter {
    std::string id, name;  // a player's
    std::uint32_t team = 0, army = 0, spells = 0, weapons = 0;

    // By the names that clients use
    std::uint32_t hp = 0;                // 0: dead
    std::uint32_t x = 0, y = 0;          // his cell: column, row
    std::uint32_t nx = 0, ny = 0;        // the one that he plans to go to
    std::uint32_t buff = 0, debuff = 0;  // what others plan for him
    std::uint32_t dmg = 0;               // that he has done
    std::uint32_t act = 0;               // a bit for each action of this turn
    std::uint32_t mrk = 0;               // the turn of his last action, from 0
    // Clients don't hear these.
    std::uint32_t victim = 0;   // whom he weakens in this turn
    std::uint32_t actions = 0;  // in all turns

    bool lives() const { return hp > 0; }
    WarField::Cell cell() const { return {static_cast<int>(x), static_cast<int>(y)}; }
    WarField::Cell goal() const { return {static_cast<int>(nx), static_cast<int>(ny)}; }
  };
  enum Action : std::uint32_t { MOVE, WEAKEN, STRENGTHEN };

  // "id" and "snapshot" are as clients read them.
  ClanWar(const Rules& rules, runtime::Record record);
  runtime::Record record() const;
  // As fighters of that team may see it: what the enemy plans only history tells. None: somebody who watches
  runtime::Record describe(std::optional<std::uint32_t> team) const;

  std::string id() const;
  std::string tag(std::uint32_t team) const;
  const runtime::Record& snapshot() const;
  std::uint32_t turn() const;  // counts from 1
  double turnBegan() const;    // in Unix time
  void restartTurn(double unixTime);
  double beganBeforeRestart() const;                                  // before that; 0: it never was
  const std::vector<Fighter>& fighters() const { return fighters_; }  // the blue team first
  std::optional<std::size_t> find(const std::string& player) const;

  // Plans for this turn. What can't be done is refused, in words that clients know.
  void move(std::size_t who, WarField::Cell to);
  void weaken(std::size_t who, std::size_t whom);
  void strengthen(std::size_t who, std::size_t whom);
  // For who doesn't: plainly, towards the nearest enemy, and at him. It isn't counted as his own doing.
  void playFor(std::size_t who);

  // Each step is reckoned for all at once, so that nobody gains by his place in the list.
  struct Fall {
    std::size_t who;
    std::optional<std::size_t> by;  // none: weakened to death
  };
  std::vector<Fall> endTurn();  // tells who died

  bool over() const;
  runtime::Record results() const;  // once it is over: "winner", "turns" ...

 private:
  struct Blow {
    std::size_t by, at;
    std::uint32_t strength;
  };
  Fighter& requireAble(std::size_t who, Action action);
  Fighter& target(std::size_t who, std::size_t whom, bool enemy);
  void note(Fighter& fighter, Action action);
  void plan(std::size_t who);
  void approach(std::size_t who, const Fighter& enemy);
  std::optional<std::size_t> livingAt(WarField::Cell cell) const;
  std::vector<Blow> weakenings() const;
  std::vector<Blow> strikes() const;
  std::vector<Fall> deal(const std::vector<Blow>& blows);
  void advance();
  void finish();

  const Rules& rules_;
  runtime::Record record_;
  std::vector<Fighter> fighters_;
  const WarField field_;
};

}  // namespace server
