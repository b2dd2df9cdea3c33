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

}  // namespace

// Plays one run of the dungeon. In a third of the runs, the goal is a treasure. In the others it is a boss,
// and the bosses take turns.
PlayedRun playRun(const duel::Library& library, std::uint64_t seed, Style style, const Terms& terms) {
  std::mt19937_64 random(seed);
  PlayedRun run;
  const int heroClass = static_cast<int>(seed % 4);
  const auto& tier = Dungeon::bossesStats[seed / 4 % 5];
  const bool isForTreasure = seed / 4 % 3 == 0;
  run.goal = isForTreasure ? treasure : tier[seed / 20 % 4].listIDs[0];
  const int goalRoom = terms.firstRoom + static_cast<int>(seed / 80 % (terms.lastRoom - terms.firstRoom + 1));
  Record scenario;
  Record& configuration = scenario["session"]["dungeon_config"];
  configuration = {{"hp", terms.health}, {"difficulty", terms.difficulty}};
  if (!isForTreasure) configuration["boss"] = run.goal;
  configuration[isForTreasure ? "chest_encounter_room" : "boss_encounter_room"] = goalRoom;
  duel::Machine machine;
  machine.random = seed;
  duel::Arena arena(library, crawlSessionOf(scenario, library), machine);
  Player player(arena);
  player.begin(heroClass);
  SensiblePlayer sensible(player, random);
  run.hero = player.hero().cardInfo->name;
  try {
    int room = -1;
    while (!player.hasEnded()) {
      if (std::exchange(room, player.mode().roomIndex) != player.mode().roomIndex) {
        run.stays.push_back({.map = player.room().map});
      }
      const auto offers = player.offers();
      if (offers.empty()) throw Failure("nothing is offered");
      const Offer offer = style == Style::random ? offers[random() % offers.size()] : sensible.choose(offers);
      const double full = player.hero().maxHealth;
      const int before = player.hero().health;
      PlayedRun::Stay& stay = run.stays.back();
      player.take(offer);
      if (player.mode().room) stay.healthLost += std::max(0, before - player.hero().health) / full;
      stay.waited += player.waited;
      ++stay.turns;
      if (++run.turns > mostTurns) throw Failure("the run has no end");
    }
  } catch (const std::exception& error) {
    throw Failure(std::string(error.what()) + " (" + run.hero + " for " + run.goal + ", room " +
                  std::to_string(run.stays.size()) + ", " + (run.stays.empty() ? "" : run.stays.back().map) +
                  ")");
  }
  run.rooms = player.mode().roomIndex + 1;
  run.reachedGoal = player.mode().roomIndex == goalRoom;
  player.finish();
  const Record report = player.result();
  run.end = report["ended"] == "defeat"                 ? "death"
            : report["report"]["boss_defeated"] == true ? "prize"
                                                        : "treasure";
  run.beaten = report["report"]["mobs_killed"];
  run.seconds = arena.seconds();
  return run;
}

int playRuns(const duel::Library& library, int runs, std::uint64_t seed, Style style, std::ostream& out,
             const Terms& terms) {
  struct Sum {
    int runs = 0, turns = 0;
    std::map<std::string, int> ends;
    double rooms = 0, healthLost = 0, waited = 0;
    // By hero: how often a room was visited, and the health lost there. Only used in the statistics of rooms.
    std::map<std::string, std::pair<int, double>> lostByHero;
  };
  std::map<std::string, Sum> heroes, goals, rooms;
  struct Quest {
    int runs = 0, reached = 0, won = 0;
    double beatenByLosers = 0, beatenByWinners = 0;
  };
  std::map<std::string, std::map<std::string, Quest>> quests;  // by hero, then "boss" or "treasure"
  double played = 0;
  std::mutex adding;
  const auto start = std::chrono::steady_clock::now();
  const int failures = duel::playMany(
      runs, seed,
      [&](std::uint64_t seed) {
        const PlayedRun run = playRun(library, seed, style, terms);
        const std::scoped_lock lock(adding);
        played += run.seconds;
        const bool hasWon = run.end != "death";
        Quest& quest = quests[run.hero][run.goal == treasure ? treasure : "boss"];
        ++quest.runs;
        quest.reached += run.reachedGoal;
        quest.won += hasWon;
        (hasWon ? quest.beatenByWinners : quest.beatenByLosers) += run.beaten;
        for (Sum* sum : {&heroes[run.hero], &goals[run.goal]}) {
          ++sum->runs;
          ++sum->ends[run.end];
          sum->rooms += run.rooms;
          sum->turns += run.turns;
        }
        for (const PlayedRun::Stay& stay : run.stays) {
          Sum& hero = heroes[run.hero];
          hero.healthLost += stay.healthLost;
          hero.waited += stay.waited;
          Sum& room = rooms[stay.map];
          ++room.runs;
          room.turns += stay.turns;
          room.healthLost += stay.healthLost;
          room.waited += stay.waited;
          auto& [count, lost] = room.lostByHero[run.hero];
          ++count;
          lost += stay.healthLost;
          if (&stay == &run.stays.back()) ++room.ends[run.end];
        }
      },
      out);
  const double wall = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();

  out << std::fixed << std::setprecision(2);
  for (const auto* group : {&heroes, &goals, &rooms}) {
    out << "\n"
        << std::left << std::setw(26) << ""
        << "  count  turns  rooms  health lost  wait   ends\n";
    for (const auto& [name, sum] : *group) {
      out << std::setw(26) << name << std::right << std::setw(7) << sum.runs << std::setw(7)
          << double(sum.turns) / sum.runs << std::setw(7) << sum.rooms / sum.runs << std::setw(13)
          << sum.healthLost / sum.runs << std::setw(7) << sum.waited / std::max(1, sum.turns) << "  "
          << std::left;
      for (const auto& [end, count] : sum.ends) out << " " << end << " " << count;
      for (const auto& [hero, lost] : sum.lostByHero) {
        out << (hero == sum.lostByHero.begin()->first ? "   lost: " : ", ") << hero.substr(2, hero.size() - 7)
            << " " << lost.second / lost.first;
      }
      out << "\n";
    }
  }
  out << "\nHealth " << terms.health << ", difficulty " << terms.difficulty << ", rooms " << terms.firstRoom
      << " to " << terms.lastRoom << "\n";
  for (const auto& [hero, goals] : quests) {
    for (const auto& [goal, quest] : goals) {
      const auto share = [&](int part) { return 100 * part / quest.runs; };
      out << std::left << std::setw(26) << hero << std::setw(9) << goal << std::right << " met"
          << std::setw(4) << share(quest.reached) << "%  won" << std::setw(4) << share(quest.won)
          << "%  enemies beaten by winners" << std::setw(6) << quest.beatenByWinners / std::max(1, quest.won)
          << ", by losers" << std::setw(6) << quest.beatenByLosers / std::max(1, quest.runs - quest.won)
          << "\n";
    }
  }
  out << "\n"
      << runs << " runs, " << failures << " failed, " << played / wall << " times as fast as played\n";
  return failures;
}

}  // namespace crawl
