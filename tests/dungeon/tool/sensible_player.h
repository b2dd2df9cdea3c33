// Plays as somebody does who knows his hero. He looks a few turns ahead: where can he strike without being
// struck? He keeps the rare skills for a boss and for need, heals in time and leaves nothing lying about.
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
  // What he expects of a fight. Cells are named by their ids, places among the enemies by their turn order.
  struct Enemy {
    int cell, range, speed;
    double health, harm;  // of a blow
    bool shoots;
    int disabled;  // turns
  };
  struct Fight {
    int hero;
    std::size_t next;
    std::vector<Enemy> enemies;
    const Enemy* at(int cell) const;
  };
  Fight look() const;
  double value(const Fight& fight, int turns) const;  // in the hero's health
  double strike(Fight& fight, std::size_t target) const;
  double answer(Fight& fight) const;
  std::vector<int> cellsFrom(const Fight& fight) const;

  bool pays(int skill, const Fight& fight) const;
  Offer fight(const std::vector<Offer>& offers, const Fight& fight) const;
  Offer explore(const std::vector<Offer>& offers) const;

  void survey();  // the room he has come to
  int steps(int from, int to) const { return steps_[from][to]; }
  bool isTrapped(int cell) const;
  bool reaches(int range, int from, int to) const;

  const Player& player_;
  std::mt19937_64& random_;
  int room_ = -1, turns_ = 0;            // spent in it
  std::vector<std::vector<int>> steps_;  // from cell to cell, around walls
  double eagerness_ = 1;                 // what a blow is worth, for each point of its damage
};

}  // namespace crawl
