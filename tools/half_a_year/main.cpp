// half_a_year: simulates what players get and spend with the prices and rewards of server.json.
#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <iostream>

#include "life.h"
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

// Returns the averages per day, the largest first: "430 (duels won 310, mines 120)"
static std::string perDay(const std::map<std::string, double>& now, std::map<std::string, double>& before,
                          int days) {
  std::vector<std::pair<double, std::string>> parts;
  double sum = 0;
  for (const auto& [purpose, amount] : now) {
    const double each = (amount - std::exchange(before[purpose], amount)) / days;
    sum += each;
    if (each >= 0.05) parts.emplace_back(-each, purpose);
  }
  std::ranges::sort(parts);
  const auto number = [](double value) {
    char text[32];
    std::snprintf(text, sizeof text, value < 10 ? "%.1f" : "%.0f", value);
    return std::string(text);
  };
  std::vector<std::string> words;
  for (const auto& [each, purpose] : parts) words.push_back(purpose + " " + number(-each));
  return number(sum) + (words.empty() ? "" : " (" + runtime::join(words, ", ") + ")");
}

static void live(const server::Rules& rules, const Habits& habits) {
  static constexpr int marks[] = {1, 7, 30, 183};
  Life life(rules, habits, 1);
  Life::Ledger income, expenses;
  int reported = 0;
  for (const int mark : marks) {
    while (life.days() < mark) life.passDay();
    std::printf("%s, day %d: league %u, castle %u, strength %.2f\n", habits.name, mark,
                life.look([](const server::Player& player) { return player.league() + 1; }),
                life.level("bld_castle"), life.strength());
    for (const char* resource : {"coins", "emeralds", "catalysts", "scrolls", "runes", "tomes", "honor"}) {
      std::printf("  %-9s %7u   a day +%s -%s\n", resource, life.total(resource),
                  perDay(life.income[resource], income[resource], mark - reported).c_str(),
                  perDay(life.expenses[resource], expenses[resource], mark - reported).c_str());
    }
    reported = mark;
  }
  for (const auto& [battles, amount] : life.counts) std::printf("  %s: %d\n", battles.c_str(), amount);
  std::fflush(stdout);
}

int main(int count, char** words) {
  std::string who, other;
  for (const std::string word : std::vector<std::string>(words + 1, words + count)) {
    (word.ends_with(".json") ? other : who) = word;
  }
  const auto isHe = [&](const Habits& habits) { return who.empty() || who == habits.name; };
  if (std::ranges::none_of(players, isHe)) {
    std::cerr << help;
    return 2;
  }
  try {
    const server::Rules rules(std::filesystem::read_symlink("/proc/self/exe").parent_path() / "assets",
                              other);
    for (const Habits& habits : players) {
      if (isHe(habits)) live(rules, habits);
    }
    return 0;
  } catch (const std::exception& error) {
    std::cerr << "half_a_year: " << error.what() << "\n";
    return 1;
  }
}
