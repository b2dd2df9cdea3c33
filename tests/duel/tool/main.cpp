// duel [scenario.json]: plays a battle without a window and prints what happens, a JSON object a line.
#include <fstream>
#include <iostream>

#include "scenario.h"

int main(int count, char** words) {
  try {
    const duel::Library library(std::filesystem::read_symlink("/proc/self/exe").parent_path());
    std::ifstream file;
    if (count > 1) file.open(words[1]);
    if (count > 1 && !file) throw duel::Failure(std::string(words[1]) + " can't be read");
    const duel::Record scenario = duel::Record::parse(count > 1 ? file : std::cin);
    duel::playScenario(library, scenario, std::cout);
  } catch (const std::exception& error) {
    std::cerr << "duel: " << error.what() << std::endl;
    return 2;
  }
}
