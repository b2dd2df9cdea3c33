// Prints a player's session as the lobby reads it from a login record, or everything that is wrong with the
// record.
#include <filesystem>
#include <fstream>
#include <iostream>
#include <nlohmann/json.hpp>

#include "lobby/data/game_session.h"
#include "lobby/data/login_data.h"
#include "report.h"
#include "server/login_record.h"
#include "server/model_players.h"

namespace {

using namespace lobby;
using runtime::Record;

constexpr char help[] =
    "Prints the lobby's data after a login.\n"
    "login PLAYER [--language ru]       of a player in assets/data/server.json, such as rich\n"
    "login RECORD.json [--language ru]  from a server's response to a login\n";

Record readFile(const std::filesystem::path& file) {
  std::ifstream stream(file);
  if (!stream) throw std::runtime_error(file.string() + ": cannot be read");
  return Record::parse(stream);
}

// Returns the login record of a player of server.json, or the one in a file.
Record loginRecordOf(const std::string& player, const std::filesystem::path& data, double unixTime) {
  const bool isFile = player.ends_with(".json");
  if (isFile) return readFile(player);

  const Record file = readFile(data / "server.json");
  const Record modelPlayer = server::modelPlayer(file, player);
  if (modelPlayer.is_null()) throw std::runtime_error(player + ": no such player in server.json");
  const std::string playerId = "se@" + player;  // "se" is the platform of players without a social network
  return server::loginRecord(file, modelPlayer, playerId, unixTime);
}

// Logs the player in, as the lobby does, and prints the session. `data` is the folder assets/data.
void show(const std::string& player, const core::Language& language, const std::filesystem::path& data) {
  const runtime::SystemClock device;
  const Record record = loginRecordOf(player, data, device.unixTime());
  core::GameClock clock;
  AllItemsDatabase items(bridge::loadCardDatabase(data / "cards.json"));
  PlayerNews news;
  runtime::Log log;
  GameSession session(clock, language, items, news, log, device);
  session.init(record);
  clock.setGametime(session.login->login_time);
  report(session, std::cout);
}

// Removes the option `--language ru` from the arguments, and returns its value. Returns "en" without it.
std::string takeLanguage(std::vector<std::string>& arguments) {
  const auto option = std::ranges::find(arguments, "--language");
  const bool hasValue = arguments.end() - option > 1;
  if (!hasValue) return "en";
  const auto value = option + 1;
  std::string language = *value;
  arguments.erase(option, value + 1);
  return language;
}

}  // namespace

int main(int argc, char** argv) {
  std::vector<std::string> arguments(argv + 1, argv + argc);
  const std::string language = takeLanguage(arguments);
  const bool asksForHelp = !arguments.empty() && arguments[0] == "--help";
  if (asksForHelp) {
    std::cout << help;
    return 0;
  }
  if (arguments.size() != 1) {
    std::cerr << help;
    return 2;
  }

  const std::string& player = arguments[0];
  const std::filesystem::path applicationFolder = std::filesystem::path(argv[0]).parent_path();
  try {
    show(player, core::Language::of(language), applicationFolder / "assets/data");
  } catch (const std::exception& error) {
    std::cerr << error.what() << '\n';
    return 1;
  }
}
