// Taps at random in whole lobbies with their game server, and lists the taps that led to a fault.
#include <iostream>

#include "random_player.h"

// Printed on the error stream when setOption throws. The defaults in it are plain text, so a
// change to a default in Habits or Options must be repeated here.
static constexpr const char* usage = R"(press [OPTION VALUE]...
Taps at random in whole lobbies with their game server, and prints each fault with the steps that led to it.
The values shown are the defaults.

  --presses 1000       taps in each run
  --runs 1             number of runs; each one increases the seed by 1
  --seed 1             repeats the run with this seed
  --steps 100          steps to print with a fault
  --tell 0             1: finally prints how often each control was tapped

Chance of an event, for each tap:
  --hurry 0.1          the player taps twice, or doesn't wait for the response
  --swipes 0           the player swipes, slips or rests a finger on the display, as on phones
  --cuts 0.003         the connection to the server is lost for a while
  --stalls 0           the server's responses are delayed by --silence seconds (9)
  --closings 0.003     the game is killed; 20 times as likely in battles and lessons
  --sleeps 0           the device is in standby on the home screen, for minutes or hours
  --naps 0             the device is in standby anywhere, for seconds or hours
  --tablets 0          the player continues on a second device, and returns later
  --locks 0.001        another program locks the server's database
  --expulsions 0.002   the player is excluded from the clan

Chance in battles:
  --boards 0           for each battle: it is played to its end, instead of only receiving its result
  --restarts 0         for each tap on the board: the server is restarted
)";

// Options whose value is a number in the player's habits
struct HabitOption {
  const char* name;
  // A pointer to a member, so one loop can set any of these fields. Only fields of type double
  // fit, which is why the seed, the presses and the steps have branches of their own in setOption.
  double lobby::Habits::*habit;
};
// A new chance needs a row here and a line in the usage text, but no change to setOption.
static constexpr HabitOption habitOptions[] = {
    {"--stalls", &lobby::Habits::stalls},        {"--silence", &lobby::Habits::silence},
    {"--cuts", &lobby::Habits::outages},         {"--closings", &lobby::Habits::closings},
    {"--sleeps", &lobby::Habits::sleeps},        {"--naps", &lobby::Habits::naps},
    {"--tablets", &lobby::Habits::tablets},      {"--swipes", &lobby::Habits::swipes},
    {"--boards", &lobby::Habits::boards},        {"--restarts", &lobby::Habits::restarts},
    {"--hurry", &lobby::Habits::hurry},          {"--locks", &lobby::Habits::locks},
    {"--expulsions", &lobby::Habits::expulsions}};

struct Options {
  lobby::Habits habits;
  std::uint32_t runs = 1;
  bool listsControls = false;
};

// Throws an exception if there is no such option, or if the value isn't a number.
static void setOption(Options& options, const std::string& name, const std::string& value) {
  // Names must match exactly, including the dashes. If an option is given twice, the later value
  // replaces the earlier one.
  for (const HabitOption& option : habitOptions) {
    if (name != option.name) continue;
    double& habit = options.habits.*option.habit;  // `option.habit` is a pointer such as &Habits::stalls
    habit = std::stod(value);
    return;
  }
  if (name == "--seed") {
    options.habits.seed = static_cast<std::uint32_t>(std::stoul(value));
  } else if (name == "--presses") {
    options.habits.presses = std::stoi(value);
  } else if (name == "--runs") {
    options.runs = static_cast<std::uint32_t>(std::stoul(value));
  } else if (name == "--steps") {
    options.habits.steps = std::stoul(value);
  } else if (name == "--tell") {
    options.listsControls = value != "0";
  } else {
    // Only the type of this exception matters: main catches it like a failed conversion and prints
    // the usage instead of the name.
    throw std::invalid_argument(name);
  }
}

int main(int count, char** words) {
  Options options;
  try {
    // Words are read in pairs after the program's name: for "press --runs 3 --seed 7", i is 1 and
    // then 3.
    for (int i = 1; i < count; i += 2) {
      const bool hasValue = i + 1 < count;
      setOption(options, words[i], hasValue ? words[i + 1] : "");
    }
  } catch (const std::exception&) {
    std::cerr << usage;
    // Differs from the 0 and 1 returned below, so that scripts can tell a wrong call from a fault.
    return 2;
  }

  int faults = 0;
  long presses = 0;
  std::map<std::string, int> tapCounts;  // by control, over all runs
  for (std::uint32_t run = 0; run < options.runs; ++run) {
    lobby::RandomPlayer player(options.habits);
    // A run ends at its first fault, since play returns the exception's text. It therefore adds at
    // most one to the faults, and the next run still takes place.
    const std::string fault = player.play();
    if (!fault.empty()) {
      ++faults;
      std::cout << fault << std::endl;
    }
    // Asks the player instead of adding the option's value, because a fault ends a run early.
    presses += player.pressed();
    for (const auto& [control, taps] : player.tapCounts()) tapCounts[control] += taps;
    // With --seed 5 --runs 3, the runs use the seeds 5, 6 and 7. A fault in the last one can be
    // repeated with --seed 7 alone.
    ++options.habits.seed;
  }

  if (options.listsControls) {
    // The map sorts these lines by control, not by the number of taps.
    for (const auto& [control, taps] : tapCounts) std::cout << taps << " " << control << "\n";
  }
  std::cout << presses << " presses of " << tapCounts.size() << " controls, " << faults << " faults"
            << std::endl;
  // The comparison gives 1 for any number of faults, so 2 keeps its own meaning.
  return faults > 0;
}
