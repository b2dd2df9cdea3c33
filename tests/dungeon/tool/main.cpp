// Plays the dungeon without a window and prints what happens, one JSON object per line.
#include <algorithm>
#include <iostream>
#include <optional>

#include "runs.h"

namespace {

constexpr const char* usage =
    "Plays the dungeon without a window. A scenario is read from standard input if no file is given.\n"
    "crawl [SCENARIO.json]          plays a scenario, and prints each step as a line of JSON\n"
    "crawl --pictures FOLDER [SCENARIO.json]  also draws it into FOLDER, four pictures a second\n"
    "crawl --random N [--seed S]    plays N whole runs with random taps\n"
    "crawl --plain N [--seed S]     plays N whole runs with simple tactics\n"
    "  --health 400                 the hero's health\n"
    "  --difficulty 0.8             the run's difficulty\n"
    "  --rooms 3 6                  first and last room, counted from 0\n";

// `runs` decides which fields count. Above 0, the scenario file isn't read; otherwise style, seed
// and terms have no effect, so --health doesn't change a scenario.
struct Options {
  int runs = 0;  // 0: plays a scenario instead
  crawl::Style style = crawl::Style::random;
  std::uint64_t seed = 1;
  crawl::Terms terms;
  std::string scenarioFile;  // empty: standard input
  std::string film;          // the folder for pictures; empty: draws none
};

// Returns nothing if an option is unknown or lacks its value.
std::optional<Options> readOptions(const std::vector<std::string>& words) {
  Options options;
  for (std::size_t i = 0; i < words.size(); ++i) {
    const std::string& word = words[i];
    // An option with too few values matches no branch of its own and falls through to the one for
    // unknown options. With "--rooms 3", valuesLeft is 1, so the usage is shown. A value is taken
    // as it is, even if it begins with "--".
    const std::size_t valuesLeft = words.size() - i - 1;
    const bool hasValue = valuesLeft >= 1;
    if (word == "--pictures" && hasValue) {
      options.film = words[++i];
    } else if (word == "--random" && hasValue) {
      options.style = crawl::Style::random;
      options.runs = std::stoi(words[++i]);
    } else if (word == "--plain" && hasValue) {
      options.style = crawl::Style::sensible;
      options.runs = std::stoi(words[++i]);
    } else if (word == "--seed" && hasValue) {
      options.seed = std::stoull(words[++i]);
    } else if (word == "--health" && hasValue) {
      options.terms.health = std::stoi(words[++i]);
    } else if (word == "--difficulty" && hasValue) {
      options.terms.difficulty = std::stod(words[++i]);
    } else if (word == "--rooms" && valuesLeft >= 2) {
      // Two statements, because the order in which a call evaluates its arguments isn't fixed, and
      // each ++i must take the next word.
      const int firstRoom = std::stoi(words[++i]);
      const int lastRoom = std::stoi(words[++i]);
      options.terms.firstRoom = firstRoom;
      // Keeps the range from being empty: "6 3" becomes 6 to 6. The choice of a run's goal divides
      // by the number of rooms, which must be at least 1.
      options.terms.lastRoom = std::max(firstRoom, lastRoom);
    } else if (word.starts_with("--")) {
      return {};
    } else {
      // If several files are given, the last one counts.
      options.scenarioFile = word;
    }
  }
  return options;
}

// Returns the exit code of the program.
int play(const std::vector<std::string>& words) {
  const std::optional<Options> options = readOptions(words);
  if (!options) {
    std::cerr << usage;
    return 2;
  }
  if (!options->film.empty()) std::filesystem::create_directories(options->film);

  // The library gets the folder of the executable itself, so the tool works from any current
  // folder. This path exists on Linux.
  const std::filesystem::path program = std::filesystem::read_symlink("/proc/self/exe");
  const duel::Library library(program.parent_path());
  if (options->runs > 0) {
    const int failures =
        crawl::playRuns(library, options->runs, options->seed, options->style, std::cout, options->terms);
    // 1 means that runs have failed, while 2 stands for wrong usage or an exception.
    return failures > 0 ? 1 : 0;
  }
  crawl::playRoom(library, duel::readScenario(options->scenarioFile), std::cout, options->film);
  return 0;
}

}  // namespace

int main(int count, char** words) {
  try {
    const int exitCode = play({words + 1, words + count});  // without the program's own name
    // Streams don't throw by default, so without this check a full disk would go unnoticed and the
    // exit code could still be 0.
    if (!std::cout.flush()) throw crawl::Failure("the output can't be written");
    return exitCode;
  } catch (const std::exception& error) {
    std::cerr << "crawl: " << error.what() << std::endl;
    return 2;
  }
}
