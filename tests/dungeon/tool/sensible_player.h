// Plays like an experienced player: looks a few turns ahead for cells from which the hero can hit without
// being hit, keeps rare skills for bosses and emergencies, heals in time and picks up all items.
#pragma once

#include <random>
#include <vector>

#include "crawl.h"

namespace crawl {

class SensiblePlayer {
 public:
  SensiblePlayer(const Player& player, std::mt19937_64& random) : player_(player), random_(random) {}

  Offer choose(const std::vector<Offer>& offers);

 private:
  // The state of a fight, from which the next turns are predicted. Cells are named by id, and enemies by
  // their place in the turn order.
  struct Enemy {
    int cell, range, speed;  // range and speed in cells
    double health;
    double damage;  // the average damage of one hit
    bool isShooter;
    int disabledTurns;  // number of turns in which the enemy can't act
  };
  struct Fight {
    int heroCell;
    std::size_t nextEnemy;  // acts next; if it is past the end, the first enemy acts next
    std::vector<Enemy> enemies;

    bool hasEnemyOn(int cell) const;
  };
  Fight currentFight() const;
  Enemy stateOf(const battle::DungeonEnemy& enemy) const;

  // Predictions. Gains and losses are measured in points of the hero's health.
  double outlook(const Fight& fight, int turns) const;  // how good the next turns will be for the hero
  double outlookAfterMove(Fight& fight, double gain, int turns) const;
  double hit(Fight& fight, std::size_t target) const;  // lets the hero hit, and returns how much he gains
  double hitBestTarget(Fight& fight) const;  // the same with the best enemy in reach; 0 if there is none
  double letEnemyAct(Fight& fight) const;    // returns the damage to the hero
  int cellNearerToHero(const Fight& fight, int cell) const;
  std::vector<int> cellsToWalkTo(const Fight& fight) const;  // including the hero's own cell
  bool canHeroHit(const Fight& fight, const Enemy& enemy) const;

  // Skills
  struct Situation;
  Situation situationOf(const Fight& fight, int skill) const;
  bool isWorthItsCharge(int skill, const Fight& fight) const;
  const Offer* skillToArm(const std::vector<Offer>& offers, const Fight& fight) const;  // null: none

  // Moves
  Offer chooseInFight(const std::vector<Offer>& offers, const Fight& fight) const;
  double valueOfCell(int cell) const;  // of its items, less the damage of a trap there
  Offer explore(const std::vector<Offer>& offers) const;
  std::vector<const battle::CardCell*> cellsWithGoals() const;
  std::vector<const battle::CardCell*> cellsBesideExits() const;
  std::vector<int> costsOfWaysTo(const std::vector<const battle::CardCell*>& goals) const;
  int costOfStepOnto(int cell) const;

  // The room
  void measureNewRoom();
  void measureStepsFrom(const battle::CardCell& start);
  int steps(int from, int to) const { return steps_[from][to]; }
  bool hasTrapOn(int cell) const;
  bool isWithinRange(int range, int from, int to) const;  // in a straight line, across walls

  const Player& player_;
  std::mt19937_64& random_;
  int room_ = -1, turns_ = 0;            // the current room, and the number of turns spent in it
  std::vector<std::vector<int>> steps_;  // number of steps from each cell to each other, around walls
  double valueOfDamage_ = 1;             // how much a hit is worth for each point of its damage
};

}  // namespace crawl
