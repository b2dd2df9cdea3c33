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

void show(const std::string& player, const core::Language& language, const std::filesystem::path& data) {
  const runtime::SystemClock device;
  Record record;
  if (player.ends_with(".json")) {
    record = readFile(player);
  } else {
    const Record file = readFile(data / "server.json");
    const Record known = server::modelPlayer(file, player);
    if (known.is_null()) throw std::runtime_error(player + ": no such player in server.json");
    record = server::loginRecord(file, known, "se@" + player, device.unixTime());
  }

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
  if (const auto option = std::ranges::find(arguments, "--language"); arguments.end() - option > 1) {
    language = option[1];
    arguments.erase(option, option + 2);
  }
  if (arguments.size() != 1 || arguments[0] == "--help") {
    const bool asked = !arguments.empty() && arguments[0] == "--help";
    (asked ? std::cout : std::cerr) << help;
    return asked ? 0 : 2;
  }
  try {
    show(arguments[0], core::Language::of(language),
         std::filesystem::path(argv[0]).parent_path() / "assets/data");
  } catch (const std::exception& error) {
    std::cerr << error.what() << '\n';
    return 1;
  }
}
