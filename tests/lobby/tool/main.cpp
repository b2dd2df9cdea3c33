// Presses at random in whole lobbies with their game server, and says which presses led to a fault.
#include <algorithm>
#include <iostream>

#include "random_player.h"

static constexpr const char* usage =
    "press [--seed S] [--presses N] [--runs N]   N runs with N presses each; every run has the next seed\n"
    "press --stalls 0.01 [--silence SECONDS]     for each press, how often the server answers so much later\n"
    "press --cuts 0                              never takes the server away\n"
    "press --closings 0.02 --sleeps 0.005        the same for a game that ends in whatever he does, and for a\n"
    "                                            device that stands still at home, for minutes or hours\n"
    "press --naps 0.01 --tablets 0.01            and for one that does so wherever he is, and for a player who\n"
    "                                            goes on with his other device\n"
    "press --swipes 0.2                          phones are touched by fingers, which swipe, slip and rest\n"
    "press --boards 0.3                          he plays so many of his battles to their end\n"
    "press --boards 0.3 --restarts 0.002         and for each tap in them, how often the server is started anew\n"
    "press --hurry 0.1 --locks 0.001 --expulsions 0.002\n"
    "                                            for each press, how often he doesn't wait, how often another\n"
    "                                            program holds the database, and his clan sends him away\n"
    "press --steps N                             so many presses before a fault are told, by default 100\n"
    "press --tell 1                              also says how often what was pressed\n";

static constexpr std::pair<const char*, double lobby::Habits::*> chances[] = {
    {"--stalls", &lobby::Habits::stalls},
    {"--silence", &lobby::Habits::silence},
    {"--cuts", &lobby::Habits::cuts},
    {"--closings", &lobby::Habits::closings},
    {"--sleeps", &lobby::Habits::sleeps},
    {"--naps", &lobby::Habits::naps},
    {"--tablets", &lobby::Habits::tablets},
    {"--swipes", &lobby::Habits::swipes},
    {"--boards", &lobby::Habits::boards},
    {"--restarts", &lobby::Habits::restarts},
    {"--hurry", &lobby::Habits::hurry},
    {"--locks", &lobby::Habits::locks},
    {"--expulsions", &lobby::Habits::expulsions}};

int main(int count, char** words) {
  lobby::Habits options;
  std::uint32_t runs = 1;
  bool tells = false;
  for (int i = 1; i < count; i += 2) {
    const std::string word = words[i], value = i + 1 < count ? words[i + 1] : "";
    const auto* chance =
        std::ranges::find(chances, word, &std::pair<const char*, double lobby::Habits::*>::first);
    try {
      if (chance != std::end(chances)) {
        options.*chance->second = std::stod(value);
      } else if (word == "--seed") {
        options.seed = static_cast<std::uint32_t>(std::stoul(value));
      } else if (word == "--presses") {
        options.presses = std::stoi(value);
      } else if (word == "--runs") {
        runs = static_cast<std::uint32_t>(std::stoul(value));
      } else if (word == "--steps") {
        options.steps = std::stoul(value);
      } else if (word == "--tell") {
        tells = value != "0";
      } else {
        throw std::invalid_argument(word);
      }
    } catch (const std::exception&) {
      std::cerr << usage;
      return 2;
    }
  }
  int faults = 0;
  long presses = 0;
  std::map<std::string, int> pressed;
  for (std::uint32_t run = 0; run < runs; ++run, ++options.seed) {
    lobby::RandomPlayer player(options);
    const std::string fault = player.play();
    presses += player.pressed();
    for (const auto& [control, times] : player.tapCounts()) pressed[control] += times;
    if (fault.empty()) continue;
    ++faults;
    std::cout << fault << std::endl;
  }
  for (const auto& [control, times] : pressed) {
    if (tells) std::cout << times << " " << control << "\n";
  }
  std::cout << presses << " presses of " << pressed.size() << " controls, " << faults << " faults"
            << std::endl;
  return faults > 0;
}
