// Plays battles without a window and prints what happens, one JSON object per line.
#include <cstring>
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

struct Options {
  bool isHelpNeeded = false;  // an option is unknown or has no value
  bool withPeers = false;
  bool withRandomPlayer = false;
  // 0: no random duels, a scenario is played instead
  int randomDuels = 0;
  int practices = 1;  // duels against the random player
  std::uint64_t seed = 1;
  std::string scenarioFile;  // empty: standard input
  // empty: no pictures are drawn
  std::string pictureFolder;
};

// Reads the words from left to right. If an option or the scenario file is given twice, the last
// one counts.
Options readOptions(const std::vector<std::string>& words) {
  Options options;
  for (std::size_t i = 0; i < words.size(); ++i) {
    const std::string& word = words[i];
    // An option that needs a value but comes last matches none of the branches for values, and so
    // ends up as an unknown option: "--seed" alone asks for help.
    const bool hasValue = i + 1 < words.size();
    if (word == "--peers") {
      options.withPeers = true;
    } else if (word == "--random-player") {
      options.withRandomPlayer = true;
    } else if (word == "--pictures" && hasValue) {
      options.pictureFolder = words[++i];
    } else if (word == "--random" && hasValue) {
      // Steps over the value, so that it isn't read as a scenario file. A word that isn't a number
      // makes std::stoi throw, which ends the program with exit code 2.
      options.randomDuels = std::stoi(words[++i]);
    } else if (word == "--count" && hasValue) {
      options.practices = std::stoi(words[++i]);
    } else if (word == "--seed" && hasValue) {
      options.seed = std::stoull(words[++i]);
    } else if (word.starts_with("--")) {
      options.isHelpNeeded = true;
    } else {
      options.scenarioFile = word;
    }
  }
  return options;
}

int playOnBothDevices(const duel::Library& library, const duel::Record& scenario) {
  try {
    duel::playPeers(library, scenario, std::cout);
    // Only a difference between the boards becomes exit code 1 here. Other exceptions pass through
    // to main, which returns 2.
    return 0;
  } catch (const duel::Difference& difference) {
    std::cout << difference.what() << std::endl;
    return 1;
  }
}

// Returns the program's exit code: 1 if a duel has failed, or if the players' boards differ.
int play(const Options& options) {
  // The link leads to the running program, so the assets are found next to it whatever the working
  // directory is.
  const std::filesystem::path program = std::filesystem::read_symlink("/proc/self/exe");
  const duel::Library library(program.parent_path());
  // The modes exclude each other, and the first match wins: with "--random 5 --peers", only the
  // random duels are played. This comes before the scenario is read, so random duels don't wait
  // for standard input.
  if (options.randomDuels > 0) {
    const int differences = duel::playRandom(library, options.randomDuels, options.seed, std::cout);
    // The number itself can't be the exit code, as only its lowest eight bits would remain: 256
    // differences would look like success.
    return differences > 0 ? 1 : 0;
  }

  const duel::Record scenario = duel::readScenario(options.scenarioFile);
  if (options.withRandomPlayer) {
    const int failures = duel::playPractices(library, scenario, options.practices, options.seed, std::cout);
    return failures > 0 ? 1 : 0;
  }
  if (options.withPeers) return playOnBothDevices(library, scenario);
  if (!options.pictureFolder.empty()) std::filesystem::create_directories(options.pictureFolder);
  duel::playScenario(library, scenario, std::cout, options.pictureFolder);
  return 0;
}

}  // namespace

int main(int count, char** words) {
  try {
    const Options options = readOptions({words + 1, words + count});  // without the program's name
    if (options.isHelpNeeded) {
      std::cerr << usage;
      return 2;
    }
    const int result = play(options);
    // Buffered output may fail only when it is written, for instance on a full disk. Flushing
    // before the return turns this into exit code 2 instead of a success with lines missing.
    if (!std::cout.flush()) throw duel::Failure("the output can't be written");
    return result;
  } catch (const std::exception& error) {
    std::cerr << "duel: " << error.what() << std::endl;
    return 2;
  }
}
