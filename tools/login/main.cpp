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
  if (player.ends_with(".json")) return readFile(player);
  const Record file = readFile(data / "server.json");
  const Record modelPlayer = server::modelPlayer(file, player);
  if (modelPlayer.is_null()) throw std::runtime_error(player + ": no such player in server.json");
  return server::loginRecord(file, modelPlayer, "se@" + player, unixTime);
}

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

}  // namespace

int main(int argc, char** argv) {
  std::vector<std::string> arguments(argv + 1, argv + argc);
  std::string language = "en";
  const auto option = std::ranges::find(arguments, "--language");
  const bool hasLanguage = arguments.end() - option > 1;  // the option and its value
  if (hasLanguage) {
    language = option[1];
    arguments.erase(option, option + 2);
  }
  const bool asksForHelp = !arguments.empty() && arguments[0] == "--help";
  if (arguments.size() != 1 || asksForHelp) {
    (asksForHelp ? std::cout : std::cerr) << help;
    return asksForHelp ? 0 : 2;
  }
  try {
    show(arguments[0], core::Language::of(language),
         std::filesystem::path(argv[0]).parent_path() / "assets/data");
  } catch (const std::exception& error) {
    std::cerr << error.what() << '\n';
    return 1;
  }
}
