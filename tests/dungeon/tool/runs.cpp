#include "runs.h"

#include <algorithm>
#include <chrono>
#include <iomanip>
#include <mutex>
#include <ostream>

#include "sensible_player.h"

namespace crawl {

using namespace battle;

namespace {

constexpr int mostTurns = 10'000;
constexpr const char* treasure = "treasure";

// What the hero looks for in a run, and in which room it is. Rooms count from 0.
struct Goal {
  std::string name;  // the boss's card or "treasure"
  int room;
  bool isTreasure() const { return name == treasure; }
};

// Chooses the goal of a run. In a third of the runs it is a treasure. In the others it is a boss, and the
// bosses take turns. Each four seeds have the same goal, and different heroes.
Goal goalOf(std::uint64_t seed, const Terms& terms) {
  const int rooms = terms.lastRoom - terms.firstRoom + 1;
  const int room = terms.firstRoom + static_cast<int>(seed / 80 % rooms);
  const bool isTreasure = seed / 4 % 3 == 0;
  if (isTreasure) return {treasure, room};

  const auto& tier = Dungeon::bossesStats[seed / 4 % 5];
  const DungeonStat& boss = tier[seed / 20 % 4];
  return {boss.onlyCard(), room};
}

Record scenarioOf(const Goal& goal, const Terms& terms) {
  Record configuration = {{"hp", terms.health}, {"difficulty", terms.difficulty}};
  if (goal.isTreasure()) {
    configuration["chest_encounter_room"] = goal.room;
  } else {
    configuration["boss"] = goal.name;
    configuration["boss_encounter_room"] = goal.room;
  }
  Record scenario;
  scenario["session"]["dungeon_config"] = configuration;
  return scenario;
}

// Makes a move, and adds what it costs to the current stay.
void makeMove(Player& player, const Offer& offer, PlayedRun::Stay& stay) {
  const double fullHealth = player.hero().maxHealth;
  const int healthBefore = player.hero().health;
  player.take(offer);
  const bool isInRoom = player.mode().room() != nullptr;
  if (isInRoom) {
    const int lostHealth = std::max(0, healthBefore - player.hero().health);
    stay.healthLost += lostHealth / fullHealth;
  }
  stay.waited += player.waited;
  ++stay.turns;
}

// Makes moves until the run has ended.
void playToTheEnd(Player& player, std::uint64_t seed, Style style, PlayedRun& run) {
  std::mt19937_64 random(seed);
  SensiblePlayer sensiblePlayer(player, random);
  int roomIndex = -1;
  while (!player.hasEnded()) {
    const bool isNewRoom = roomIndex != player.mode().roomIndex();
    if (isNewRoom) run.stays.push_back({.map = player.room().map});
    roomIndex = player.mode().roomIndex();

    const std::vector<Offer> offers = player.offers();
    if (offers.empty()) throw Failure("nothing is offered");
    const bool isRandom = style == Style::random;
    const Offer offer = isRandom ? offers[random() % offers.size()] : sensiblePlayer.choose(offers);
    makeMove(player, offer, run.stays.back());
    ++run.turns;
    if (run.turns > mostTurns) throw Failure("the run has no end");
  }
}

// Says where a run has failed, such as " (c_red_knight_hero for treasure, room 2, dung_4)".
std::string placeOfFailure(const PlayedRun& run) {
  const std::string room = std::to_string(run.stays.size());
  const std::string map = run.stays.empty() ? "" : run.stays.back().map;
  return " (" + run.hero + " for " + run.goal + ", room " + room + ", " + map + ")";
}

std::string endOf(const Record& result) {
  if (result["ended"] == "defeat") return "death";
  const bool isBossDefeated = result["report"]["boss_defeated"] == true;
  return isBossDefeated ? "prize" : "treasure";
}

}  // namespace

PlayedRun playRun(const duel::Library& library, std::uint64_t seed, Style style, const Terms& terms) {
  const Goal goal = goalOf(seed, terms);
  duel::Machine machine;
  machine.random = seed;
  duel::Arena arena(library, crawlSessionOf(scenarioOf(goal, terms), library), machine);
  Player player(arena);
  const int heroClass = static_cast<int>(seed % 4);
  player.begin(heroClass);

  PlayedRun run;
  run.hero = player.hero().cardInfo->name;
  run.goal = goal.name;
  try {
    playToTheEnd(player, seed, style, run);
  } catch (const std::exception& error) {
    throw Failure(error.what() + placeOfFailure(run));
  }

  run.rooms = player.mode().roomIndex() + 1;
  run.reachedGoal = player.mode().roomIndex() == goal.room;
  player.finish();
  const Record result = player.result();
  run.end = endOf(result);
  run.beaten = result["report"]["mobs_killed"];
  run.seconds = arena.seconds();
  return run;
}

namespace {

// Totals of all runs of a hero or for a goal, or of all stays in a room
struct Sum {
  int runs = 0, turns = 0;
  std::map<std::string, int> ends;  // how often runs ended in each way
  double rooms = 0, healthLost = 0, waited = 0;

  // By hero, only used in the statistics of rooms
  struct Visits {
    int count = 0;
    double healthLost = 0;
  };
  std::map<std::string, Visits> visits;
};

// How often a hero found and won the boss or the treasure
struct Quest {
  int runs = 0, reached = 0, won = 0;
  double beatenByLosers = 0, beatenByWinners = 0;  // killed enemies
};

class Statistics {
 public:
  void add(const PlayedRun& run);
  void print(std::ostream& out) const;        // a table of heroes, one of goals and one of rooms
  void printQuests(std::ostream& out) const;  // a line for each hero and kind of goal
  double seconds = 0;                         // that all runs took in the game

 private:
  void addQuest(const PlayedRun& run);
  void addStay(const PlayedRun& run, const PlayedRun::Stay& stay);

  std::map<std::string, Sum> heroes_, goals_, rooms_;
  std::map<std::string, std::map<std::string, Quest>> quests_;  // by hero, then "boss" or "treasure"
};

void Statistics::add(const PlayedRun& run) {
  seconds += run.seconds;
  addQuest(run);
  for (Sum* sum : {&heroes_[run.hero], &goals_[run.goal]}) {
    ++sum->runs;
    ++sum->ends[run.end];
    sum->rooms += run.rooms;
    sum->turns += run.turns;
  }
  for (const PlayedRun::Stay& stay : run.stays) addStay(run, stay);
  if (run.stays.empty()) return;
  const std::string& lastMap = run.stays.back().map;
  ++rooms_[lastMap].ends[run.end];
}

void Statistics::addQuest(const PlayedRun& run) {
  const bool isTreasure = run.goal == treasure;
  Quest& quest = quests_[run.hero][isTreasure ? treasure : "boss"];
  ++quest.runs;
  if (run.reachedGoal) ++quest.reached;
  const bool hasWon = run.end != "death";
  if (hasWon) {
    ++quest.won;
    quest.beatenByWinners += run.beaten;
  } else {
    quest.beatenByLosers += run.beaten;
  }
}

void Statistics::addStay(const PlayedRun& run, const PlayedRun::Stay& stay) {
  Sum& hero = heroes_[run.hero];
  hero.healthLost += stay.healthLost;
  hero.waited += stay.waited;

  Sum& room = rooms_[stay.map];
  ++room.runs;
  room.turns += stay.turns;
  room.healthLost += stay.healthLost;
  room.waited += stay.waited;
  Sum::Visits& visits = room.visits[run.hero];
  ++visits.count;
  visits.healthLost += stay.healthLost;
}

// Prints how much health each hero loses in a room, such as "   lost: blue_mage 0.12, red_knight 0.2".
void printVisits(std::ostream& out, const std::map<std::string, Sum::Visits>& visits) {
  const char* separator = "   lost: ";
  for (const auto& [card, visitsOfHero] : visits) {
    const std::string hero = card.substr(2, card.size() - 7);  // "red_knight" of "c_red_knight_hero"
    out << separator << hero << " " << visitsOfHero.healthLost / visitsOfHero.count;
    separator = ", ";
  }
}

// Prints a line with the averages of these runs.
void printSum(std::ostream& out, const std::string& name, const Sum& sum) {
  out << std::setw(26) << name << std::right;
  out << std::setw(7) << sum.runs;
  out << std::setw(7) << double(sum.turns) / sum.runs;
  out << std::setw(7) << sum.rooms / sum.runs;
  out << std::setw(13) << sum.healthLost / sum.runs;
  out << std::setw(7) << sum.waited / std::max(1, sum.turns) << "  " << std::left;
  for (const auto& [end, count] : sum.ends) out << " " << end << " " << count;
  printVisits(out, sum.visits);
  out << "\n";
}

void Statistics::print(std::ostream& out) const {
  for (const auto* group : {&heroes_, &goals_, &rooms_}) {
    out << "\n" << std::left << std::setw(26) << "";
    out << "  count  turns  rooms  health lost  wait   ends\n";
    for (const auto& [name, sum] : *group) printSum(out, name, sum);
  }
}

void printQuest(std::ostream& out, const std::string& hero, const std::string& goal, const Quest& quest) {
  const int reachedPercent = 100 * quest.reached / quest.runs;
  const int wonPercent = 100 * quest.won / quest.runs;
  const int lost = quest.runs - quest.won;
  out << std::left << std::setw(26) << hero << std::setw(9) << goal << std::right;
  out << " met" << std::setw(4) << reachedPercent << "%";
  out << "  won" << std::setw(4) << wonPercent << "%";
  out << "  enemies beaten by winners" << std::setw(6) << quest.beatenByWinners / std::max(1, quest.won);
  out << ", by losers" << std::setw(6) << quest.beatenByLosers / std::max(1, lost) << "\n";
}

void Statistics::printQuests(std::ostream& out) const {
  for (const auto& [hero, goals] : quests_) {
    for (const auto& [goal, quest] : goals) printQuest(out, hero, goal, quest);
  }
}

}  // namespace

int playRuns(const duel::Library& library, int runs, std::uint64_t seed, Style style, std::ostream& out,
             const Terms& terms) {
  Statistics statistics;
  std::mutex mutex;  // for the statistics, because the runs are played in several threads
  const auto play = [&](std::uint64_t seedOfRun) {
    const PlayedRun run = playRun(library, seedOfRun, style, terms);
    const std::scoped_lock lock(mutex);
    statistics.add(run);
  };
  const auto start = std::chrono::steady_clock::now();
  const int failures = duel::playMany(runs, seed, play, out);
  const std::chrono::duration<double> duration = std::chrono::steady_clock::now() - start;

  out << std::fixed << std::setprecision(2);
  statistics.print(out);
  out << "\nHealth " << terms.health << ", difficulty " << terms.difficulty;
  out << ", rooms " << terms.firstRoom << " to " << terms.lastRoom << "\n";
  statistics.printQuests(out);
  const double speed = statistics.seconds / duration.count();
  out << "\n" << runs << " runs, " << failures << " failed, " << speed << " times as fast as played\n";
  return failures;
}

}  // namespace crawl
