// battle [mode] [session.json]: plays a battle without the lobby, which it stands in for. The keys of the
// file replace the values that the lobby would send.
#include <nlohmann/json.hpp>
#include <optional>

#include "core/cell.h"
#include "host/hosted_battle.h"
#include "host/session_file.h"
#include "host/sessions.h"
#include "host/willing_lobby.h"
#include "lobby/battles/boss_fight.h"
#include "lobby/data/game_session.h"
#include "lobby/worldmap/tiles.h"
#include "runtime/program.h"
#include "server/login_record.h"

namespace {

// Any boss of the world map, as the lobby lets the rich player of server.json meet him
void meetBoss(runtime::Application& application, bridge::Session& session) {
  const core::Language language = core::Language::of(session.language);
  const core::GameClock clock;
  lobby::AllItemsDatabase items(session.cardDatabase, language);
  lobby::PlayerNews news;
  lobby::GameSession login(clock, language, items, news, application.log, *application.clock);
  const auto file = runtime::Record::parse(application.readText("assets/data/server.json"));
  login.init(server::loginRecord(file, file["players"]["rich"], "se@rich", application.clock->unixTime()));

  runtime::PRNG chance = runtime::PRNG::seededBy(*application.clock);
  const core::Cell::Boss& boss = core::Cell::bosses[chance.Exclusive(core::Cell::bosses.size())];
  const std::string_view land = lobby::setting_map_names[chance.Exclusive(core::Cell::SETTING_NUM)];
  const lobby::BattleData fight = lobby::bossFight(login,
                                                   {.id = std::string(boss.filename),
                                                    .name = std::string(language.tr(boss.name)),
                                                    .power = chance.UnitRangeNumber(),
                                                    .map_setting = std::string(land)},
                                                   chance);
  bridge::Session met = fight.session(login, chance, false);
  met.cardDatabase = session.cardDatabase;
  met.cardImages = session.cardImages;
  met.gameplayImages = session.gameplayImages;
  met.sounds = session.sounds;
  session = std::move(met);
}

class Play {
 public:
  Play(runtime::Application& application, const std::vector<std::string>& arguments)
      : application_(application),
        session_(std::make_shared<bridge::Session>(sessionFor(application, arguments))),
        lobby_(std::make_shared<host::WillingLobby>(application)),
        battle_(std::in_place, application, *lobby_, *session_, assets_) {
    lobby_->closed = [this] {
      battle_.reset();
      application_.quit();
    };
  }

  ~Play() {
    battle_.reset();
    application_.release(lobby_);  // after the battle
    application_.release(session_);
  }

 private:
  static bridge::Session sessionFor(runtime::Application& application,
                                    const std::vector<std::string>& arguments) {
    std::string mode = "practice", file;
    for (const std::string& argument : arguments) (argument.ends_with(".json") ? file : mode) = argument;
    host::Sessions sessions(application);
    bridge::Session session = sessions.make(mode);
    if (mode == "bossduel") meetBoss(application, session);
    if (!file.empty()) {
      host::readSessionFile(file, session);
    } else if (mode == "pvp") {
      session.harnessPort = 7777;  // the opponent is another one of these, see tools/relay
    }
    if (session.gameMode == "replay" && !session.replayContent) {
      throw std::runtime_error("a replay needs a session file with \"replay_content\"");
    }
    sessions.drawPlayers(session);
    return session;
  }

  runtime::Application& application_;
  const std::shared_ptr<bridge::Session> session_;
  const std::shared_ptr<host::WillingLobby> lobby_;
  bridge::BattleAssets assets_;
  std::optional<host::HostedBattle> battle_;
};

}  // namespace

static constexpr char help[] = R"(battle [mode] [session.json] [option value]...
Plays a battle without the lobby.

  modes                 practice, tutorial, bossduel, raid, titan, mortal, power, dungeon, replay, pvp
  session.json          replaces what the lobby would send; a replay needs "replay_content" there
)";

int main(int count, char** words) {
  return runtime::runProgram(
      count, words, "Morvane",
      [](auto& application, const auto& arguments) { return std::make_shared<Play>(application, arguments); },
      help);
}
