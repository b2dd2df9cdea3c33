// A bot that plays with the game server's own operations and a simulated clock
#pragma once

#include <algorithm>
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

class Bot {
 public:
  Bot(const server::Rules& rules, Habits habits, unsigned seed);

  const server::Rules& rules;
  const Habits habits;
  void passDay();  // simulates all visits of a day; the first day begins with the registration
  int days() const { return days_; }

  // Sends a request, and adds its gains and costs to the sums for that purpose. Returns null if the server
  // rejects it.
  runtime::Record request(const char* operation, const runtime::Record& data, const std::string& purpose);
  // The same without the answer. Returns false if the server rejects the request.
  bool perform(const char* operation, const runtime::Record& data, const std::string& purpose);
  // Changes the player's record directly. Gains and costs are added as for requests.
  void changePlayer(const std::string& purpose, const std::function<void(server::Player& player)>& change);
  // Returns what `read` returns for the player's record.
  template <class Read>
  auto readPlayer(Read&& read) {
    std::invoke_result_t<Read, server::Player&> result{};
    game.runTransaction([&] { result = read(game.player(id)); });
    return result;
  }
  std::uint32_t total(const char* resource);
  std::uint32_t level(const std::string& item);  // from 1; 0 if the player doesn't own it
  // Counts from 0, as the rules do. Default cards, which everybody has, may have no record, and return 0,
  // too.
  std::uint32_t unitLevelFromZero(const std::string& unit) { return std::max(level(unit), 1u) - 1; }
  bool isBeingUpgraded(const std::string& building);

  // Time and luck
  void passTime(double minutes);
  double minutesLeft() const { return minutesLeft_; }  // of this visit
  bool succeeds(double chance);                        // draws a random result

  // The best units for a deck that the player owns and the league allows, compared at one of these levels
  enum class UnitLevel { current, highest };
  std::vector<std::string> bestUnits(UnitLevel comparedAt);
  double strength();  // 0 to 1

  using Ledger = std::map<std::string, std::map<std::string, double>>;  // amounts by resource and purpose
  Ledger income, expenses;
  void countBattle(const std::string& kind, bool isWon) {
    const std::string result = isWon ? " won" : " lost";
    ++battles[kind + result];
  }
  std::map<std::string, int> battles;  // their numbers by result, such as "duels won"

  const std::string id = "se@somebody";
  core::GameClock worldMapClock;                 // seconds since the registration
  lobby::WorldMap::ExtraChances extraChances{};  // of encounters on the world map
  std::mt19937 random;

 private:
  void visit(double minutes);
  void logIn();
  void takeLessons();
  void buyPlannedProducts();
  void buy(const char* product, const std::string& paymentId);
  void collectRewards();
  void collectAchievements();
  void fillMine(const std::string& mine);
  bool assignMiner(const std::string& mine);

  runtime::ManualClock clock_;  // the server's; starts at the registration
  runtime::Log log_;
  runtime::Errors errors_{log_};
  runtime::Timers timers_{clock_, errors_};
  server::Database database_{":memory:"};

 public:
  server::Game game;

 private:
  int days_ = 0;
  std::size_t numPurchases_ = 0, assignedMiners_ = 0;
  double minutesLeft_ = 0;
};

// Activities, as long as there is time. They return false if they aren't possible now.
void duel(Bot& bot);
bool raid(Bot& bot);
void explore(Bot& bot, double minutes);
void takeTrials(Bot& bot);
void joinEvent(Bot& bot);
bool enterDungeon(Bot& bot);

void spend(Bot& bot);
