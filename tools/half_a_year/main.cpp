// half_a_year: simulates what players get and spend with the prices and rewards of server.json.
#include <cstdio>
#include <filesystem>
#include <iostream>

#include "bot.h"
#include "runtime/text.h"

static const Habits players[] = {
    {.name = "casual", .visits = {{8, 5}, {20, 15}}},
    {.name = "keen", .visits = {{8, 15}, {13, 15}, {20, 60}}, .skill = 0.05},
    {.name = "buyer",
     .visits = {{8, 10}, {20, 30}},
     .purchases = {{1, "starterpack.0"}, {1, "emeralds.3"}, {30, "emeralds.4"}, {90, "emeralds.4"}}}};

static constexpr char help[] = R"(half_a_year [casual|keen|buyer] [RULES.json]
Simulates half a year of one of these players, or of all three, on the game server. Prints what they earn, spend and own
after a day, a week, a month and half a year. RULES.json replaces single values of assets/data/server.json.
)";

// Returns small amounts with one decimal place, such as "3.5", and others without.
static std::string formatted(double amount) {
  const char* const format = amount < 10 ? "%.1f" : "%.0f";
  char text[32];
  std::snprintf(text, sizeof text, format, amount);
  return text;
}

using Amounts = std::map<std::string, double>;  // by purpose

// Returns the average amount per day since the last report, and its parts by purpose, the largest first:
// "430 (duels won 310, mines 120)"
static std::string perDay(const Amounts& total, Amounts lastReported, int daysSince) {
  std::vector<std::pair<double, std::string>> purposes;  // with negative amounts, to sort the largest first
  double sum = 0;
  for (const auto& [purpose, amount] : total) {
    const double amountSince = amount - lastReported[purpose];
    const double average = amountSince / daysSince;
    sum += average;
    const bool isVisible = average >= 0.05;  // smaller ones would be shown as 0.0
    if (isVisible) purposes.emplace_back(-average, purpose);
  }
  if (purposes.empty()) return formatted(sum);

  std::ranges::sort(purposes);
  std::vector<std::string> parts;
  for (const auto& [negativeAmount, purpose] : purposes) {
    parts.push_back(purpose + " " + formatted(-negativeAmount));
  }
  return formatted(sum) + " (" + runtime::join(parts, ", ") + ")";
}

static void printState(Bot& bot) {
  const auto league = bot.readPlayer([](const server::Player& player) { return player.league() + 1; });
  std::printf("%s, day %d: league %u, castle %u, strength %.2f\n", bot.habits.name, bot.days(), league,
              bot.level("bld_castle"), bot.strength());
}
// Simulates half a year of one player, and prints a report after some of the days.
static void simulate(const server::Rules& rules, const Habits& habits) {
  static constexpr int reportDays[] = {1, 7, 30, 183};
  Bot bot(rules, habits, /*seed=*/1);
  Bot::Ledger reportedIncome;
  Bot::Ledger reportedExpenses;
  int lastReport = 0;  // day
  for (const int day : reportDays) {
    while (bot.days() < day) bot.passDay();
    printState(bot);

    const int daysSince = day - lastReport;
    for (const char* resource : {"coins", "emeralds", "catalysts", "scrolls", "runes", "tomes", "honor"}) {
      const std::string income = perDay(bot.income[resource], reportedIncome[resource], daysSince);
      const std::string expenses = perDay(bot.expenses[resource], reportedExpenses[resource], daysSince);
      std::printf("  %-9s %7u   a day +%s -%s\n", resource, bot.total(resource), income.c_str(),
                  expenses.c_str());
    }
    reportedIncome = bot.income;
    reportedExpenses = bot.expenses;
    lastReport = day;
  }
  for (const auto& [result, number] : bot.battles) std::printf("  %s: %d\n", result.c_str(), number);
  std::fflush(stdout);
}

int main(int count, char** words) {
  std::string player;        // "" for all players
  std::string changedRules;  // a file; "" if there is none
  for (const std::string& word : std::vector<std::string>(words + 1, words + count)) {
    if (word.ends_with(".json")) {
      changedRules = word;
    } else {
      player = word;
    }
  }
  const auto isWanted = [&](const Habits& habits) { return player.empty() || player == habits.name; };
  const bool isPlayerKnown = std::ranges::any_of(players, isWanted);
  if (!isPlayerKnown) {
    std::cerr << help;
    return 2;
  }

  try {
    const std::filesystem::path program = std::filesystem::read_symlink("/proc/self/exe");
    const server::Rules rules(program.parent_path() / "assets", changedRules);
    for (const Habits& habits : players) {
      if (isWanted(habits)) simulate(rules, habits);
    }
    return 0;
  } catch (const std::exception& error) {
    std::cerr << "half_a_year: " << error.what() << "\n";
    return 1;
  }
}
