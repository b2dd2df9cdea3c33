// A war of two clans: two teams on a field, their plans for the current turn, and the results. It needs
// neither a clock nor the records of clans and players.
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
  enum Action : std::uint32_t { MOVE, WEAKEN, STRENGTHEN };
  struct Fighter {
    std::string id, name;  // of the player
    std::uint32_t team = 0, army = 0, weakeningPower = 0, strengtheningPower = 0;

    // Sent to clients
    std::uint32_t hp = 0;                   // 0: dead
    std::uint32_t x = 0, y = 0;             // the cell: column, row
    std::uint32_t nx = 0, ny = 0;           // the cell to move to at the end of the turn
    std::uint32_t healing = 0, injury = 0;  // health that others will add and take at the end of the turn
    std::uint32_t dmg = 0;                  // damage done
    std::uint32_t planned = 0;              // a bit for each action of this turn
    std::uint32_t lastActed = 0;            // the turn of the last action, counted from 0
    // Not sent to clients
    std::uint32_t victim = 0;   // index of the enemy to weaken in this turn
    std::uint32_t actions = 0;  // how many actions the player has taken in this war

    bool lives() const { return hp > 0; }
    bool hasPlanned(Action action) const { return (planned & (1u << action)) != 0; }
    WarField::Cell cell() const { return {static_cast<int>(x), static_cast<int>(y)}; }
    WarField::Cell goal() const { return {static_cast<int>(nx), static_cast<int>(ny)}; }
    void planToStay() {
      nx = x;
      ny = y;
    }
  };

  // The record's "id" and "snapshot" have the format of clients.
  ClanWar(const Rules& rules, runtime::Record record);
  runtime::Record record() const;  // to be saved in the database
  // The war as a team may see it: the enemy's plans are only shown in the history, after the turn. If
  // `viewingTeam` isn't set, the record is for spectators.
  runtime::Record describe(std::optional<std::uint32_t> viewingTeam) const;

  std::string id() const;
  std::string tag(std::uint32_t team) const;
  const runtime::Record& snapshot() const;
  std::uint32_t turn() const;         // counts from 1
  double turnBegan() const;           // Unix time in milliseconds
  void restartTurn(double unixMs);    // lets the current turn begin at this time
  double beganBeforeRestart() const;  // the turn's start before the last `restartTurn`; 0 if there was none
  const std::vector<Fighter>& fighters() const { return fighters_; }  // the blue team first
  std::optional<std::size_t> find(const std::string& player) const;   // the index of the player's fighter

  // Plan an action for this turn, which `endTurn` carries out. They throw a CodedRefusal, with an error code
  // for clients, if it isn't possible.
  void move(std::size_t actor, WarField::Cell to);
  void weaken(std::size_t actor, std::size_t target);      // takes health from an enemy
  void strengthen(std::size_t actor, std::size_t target);  // gives health to an ally
  // Plans the turn of a bot or an absent player: strengthens the weakest ally, weakens the nearest enemy and
  // moves towards it. These don't count as the player's own actions.
  void playFor(std::size_t actor);

  // Ending a turn. Each step, such as weakening or moving, is computed for all fighters at once, so that
  // their order gives no advantage.
  struct Fall {
    std::size_t victim;
    std::optional<std::size_t> killer;  // not set if weakening killed the fighter
  };
  std::vector<Fall> endTurn();  // returns who died

  bool over() const;
  runtime::Record results() const;  // "winner", "turns" and more, once the war is over

 private:
  struct Blow {
    std::size_t attacker, victim;
    std::uint32_t strength;
  };
  enum class Target { enemy, ally };
  Fighter& requireAble(std::size_t actor, Action action);
  Fighter& requireTarget(std::size_t actor, std::size_t target, Target expectedKind);
  void recordAction(Fighter& fighter, Action action);
  void planTurn(std::size_t actor);
  std::optional<std::size_t> findWeakestAllyOf(std::size_t actor) const;
  std::optional<std::size_t> findNearestEnemyOf(std::size_t actor) const;
  void approach(std::size_t actor, const Fighter& enemy);
  bool isTakenByTeam(std::uint32_t team, WarField::Cell cell) const;
  std::optional<std::size_t> findLivingAt(WarField::Cell cell) const;
  void addToHistory();
  std::vector<Blow> weakenings() const;
  std::vector<Blow> strikes() const;
  std::vector<Fall> dealDamage(const std::vector<Blow>& blows);
  void moveFighters();
  bool hasSurvivors(std::uint32_t team) const;
  void saveResults();

  const Rules& rules_;
  runtime::Record record_;
  std::vector<Fighter> fighters_;
  const WarField field_;
};

}  // namespace server
