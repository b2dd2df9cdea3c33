// Plays battles without a window and prints what happens, one JSON object per line.
#include <cstring>
#include <fstream>
#include <iostream>

#include "peers.h"
#include "practice.h"

namespace {

constexpr const char* usage =
    "Plays duels without a window. A scenario is read from standard input if no file is given.\n"
    "duel [SCENARIO.json]          plays a scenario, and prints the board after each move as a line of JSON\n"
    "duel --pictures FOLDER [SCENARIO.json]  also draws it into FOLDER, four pictures a second\n"
    "duel --peers [SCENARIO.json]  plays it on both players' devices, and reports differences\n"
    "duel --random N [--seed S]    the same for N duels with random decks and moves\n"
    "duel --random-player [--count N] [--seed S] [SCENARIO.json]\n"
    "                              lets the computer opponent play N duels (1) against random moves\n";

int play(int count, char** words) {
  bool withPeers = false, withRandomPlayer = false;
  int duels = 0, practices = 1;
  std::uint64_t seed = 1;
  std::string path, film;
  for (int i = 1; i < count; ++i) {
    const std::string word = words[i];
    if (word == "--peers") {
      withPeers = true;
    } else if (word == "--pictures" && i + 1 < count) {
      std::filesystem::create_directories(film = words[++i]);
    } else if (word == "--random" && i + 1 < count) {
      duels = std::stoi(words[++i]);
    } else if (word == "--random-player") {
      withRandomPlayer = true;
    } else if (word == "--count" && i + 1 < count) {
      practices = std::stoi(words[++i]);
    } else if (word == "--seed" && i + 1 < count) {
      seed = std::stoull(words[++i]);
    } else if (word.starts_with("--")) {
      std::cerr << usage;
      return 2;
    } else {
      path = word;
    }
  }

  const duel::Library library(std::filesystem::read_symlink("/proc/self/exe").parent_path());
  if (duels > 0) return duel::playRandom(library, duels, seed, std::cout) > 0;

  std::ifstream file(path);
  if (!path.empty() && !file) throw duel::Failure(path + " can't be read");
  const duel::Record scenario = duel::Record::parse(path.empty() ? std::cin : file);
  if (withRandomPlayer) return duel::playPractices(library, scenario, practices, seed, std::cout) > 0;
  if (!withPeers) {
    duel::playScenario(library, scenario, std::cout, film);
    return 0;
  }
  try {
    duel::playPeers(library, scenario, std::cout);
    return 0;
  } catch (const duel::Difference& difference) {
    std::cout << difference.what() << std::endl;
    return 1;
  }
}

}  // namespace

int main(int count, char** words) {
  try {
    const int result = play(count, words);
    if (!std::cout.flush()) throw duel::Failure("the output can't be written");
    return result;
  } catch (const std::exception& error) {
    std::cerr << "duel: " << error.what() << std::endl;
    return 2;
  }
}
