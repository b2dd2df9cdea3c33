// A simulated player who uses the game server's own operations, with a simulated clock
#pragma once

#include <map>
#include <nlohmann/json.hpp>
#include <random>
#include <string>
#include <vector>

#include "lobby/worldmap/world_map.h"
#include "server/game.h"

// How somebody plays
struct Habits {
  struct Visit {
    double hour, minutes;
  };
  struct Purchase {
    int day;
    const char* product;
  };
  const char* name;
  std::vector<Visit> visits;  // each day
  double skill = 0;           // added to the chance of each victory
  std::vector<Purchase> purchases = {};
};

class Life {
 public:
  Life(const server::Rules& rules, Habits habits, unsigned seed);

  const server::Rules& rules;
  const Habits habits;
  void passDay();  // simulates all visits of a day; the first day begins with the registration
  int days() const { return days_; }

  // Sends a request, and adds its gains and costs to the sums for that purpose. Returns null if the server
  // rejects it.
  runtime::Record ask(const char* operation, const runtime::Record& data, const std::string& purpose);
  void change(const std::string& purpose, const std::function<void(server::Player& player)>& change);
  template <class Look>
  auto look(Look&& look) {
    std::invoke_result_t<Look, server::Player&> seen{};
    game.change([&] { seen = look(game.player(id)); });
    return seen;
  }
  std::uint32_t total(const char* resource);
  std::uint32_t level(const std::string& item);  // from 1; 0 if the player doesn't own it
  bool isBusy(const std::string& building);      // being upgraded

  // Time and luck
  void pass(double minutes);
  double minutesLeft() const { return minutesLeft_; }  // of this visit
  bool succeeds(double chance);

  // The best units for a deck that the player owns and the league allows, compared at one of these levels
  enum class UnitLevel { current, highest };
  std::vector<std::string> bestUnits(UnitLevel comparedAt);
  double strength();  // 0 to 1

  using Ledger = std::map<std::string, std::map<std::string, double>>;  // amounts by resource and purpose
  Ledger income, expenses;
  std::map<std::string, int> counts;  // numbers of battles by their result, such as "duels won"

  const std::string id = "se@somebody";
  core::GameClock gameClock;
  lobby::WorldMap::ExtraChances extraChances{};  // of encounters on the world map
  std::mt19937 random;

 private:
  void visit(double minutes);
  void logIn();
  void takeLessons();
  void collect();
  void buy(const Habits::Purchase& purchase);

  runtime::ManualClock clock_;
  runtime::Log log_;
  runtime::Errors errors_{log_};
  runtime::Timers timers_{clock_, errors_};
  server::Database database_{":memory:"};

 public:
  server::Game game;

 private:
  int days_ = 0;
  std::size_t bought_ = 0, miners_ = 0;
  double minutesLeft_ = 0;
};

// Activities, as long as there is time. They return false if they aren't possible now.
void duel(Life& life);
bool raid(Life& life);
void explore(Life& life, double minutes);
void takeTrials(Life& life);
void joinEvent(Life& life);
bool enterDungeon(Life& life);

void spend(Life& life);
