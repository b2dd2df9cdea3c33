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
    int cell, range, speed;
    double health, harm;  // `harm`: the average damage of one hit
    bool shoots;
    int disabled;  // number of turns in which the enemy can't act
  };
  struct Fight {
    int hero;
    std::size_t next;
    std::vector<Enemy> enemies;
    const Enemy* at(int cell) const;
  };
  Fight look() const;
  // Returns how good the outlook of a fight is for the hero, measured in points of his health.
  double value(const Fight& fight, int turns) const;
  double strike(Fight& fight, std::size_t target) const;
  double answer(Fight& fight) const;
  std::vector<int> cellsFrom(const Fight& fight) const;

  bool pays(int skill, const Fight& fight) const;
  Offer fight(const std::vector<Offer>& offers, const Fight& fight) const;
  Offer explore(const std::vector<Offer>& offers) const;

  void survey();  // computes the distances in a new room
  int steps(int from, int to) const { return steps_[from][to]; }
  bool isTrapped(int cell) const;
  bool reaches(int range, int from, int to) const;

  const Player& player_;
  std::mt19937_64& random_;
  int room_ = -1, turns_ = 0;            // the current room, and the number of turns spent in it
  std::vector<std::vector<int>> steps_;  // number of steps from each cell to each other, around walls
  double eagerness_ = 1;                 // how much a hit is worth for each point of its damage
};

}  // namespace crawl
