// Plays the dungeon without a window and prints what happens, one JSON object per line.
#include <algorithm>
#include <fstream>
#include <iostream>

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

int play(int count, char** words) {
  int runs = 0;
  crawl::Style style = crawl::Style::random;
  std::uint64_t seed = 1;
  crawl::Terms terms;
  std::string path, film;
  for (int i = 1; i < count; ++i) {
    const std::string word = words[i];
    const bool hasValue = i + 1 < count;
    if (word == "--pictures" && hasValue) {
      std::filesystem::create_directories(film = words[++i]);
    } else if ((word == "--random" || word == "--plain") && hasValue) {
      style = word == "--plain" ? crawl::Style::plain : crawl::Style::random;
      runs = std::stoi(words[++i]);
    } else if (word == "--seed" && hasValue) {
      seed = std::stoull(words[++i]);
    } else if (word == "--health" && hasValue) {
      terms.health = std::stoi(words[++i]);
    } else if (word == "--difficulty" && hasValue) {
      terms.difficulty = std::stod(words[++i]);
    } else if (word == "--rooms" && i + 2 < count) {
      terms.firstRoom = std::stoi(words[++i]);
      terms.lastRoom = std::max(terms.firstRoom, std::stoi(words[++i]));
    } else if (word.starts_with("--")) {
      std::cerr << usage;
      return 2;
    } else {
      path = word;
    }
  }

  const duel::Library library(std::filesystem::read_symlink("/proc/self/exe").parent_path());
  if (runs > 0) return crawl::playRuns(library, runs, seed, style, std::cout, terms) > 0;
  std::ifstream file(path);
  if (!path.empty() && !file) throw crawl::Failure(path + " can't be read");
  crawl::playRoom(library, crawl::Record::parse(path.empty() ? std::cin : file), std::cout, film);
  return 0;
}

}  // namespace

int main(int count, char** words) {
  try {
    const int result = play(count, words);
    if (!std::cout.flush()) throw crawl::Failure("the output can't be written");
    return result;
  } catch (const std::exception& error) {
    std::cerr << "crawl: " << error.what() << std::endl;
    return 2;
  }
}
