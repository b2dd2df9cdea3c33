// battle [mode] [session.json]: plays a battle without the lobby, which it stands in for. The keys of the
// file replace the values that the lobby would send.
#include <optional>

#include "host/hosted_battle.h"
#include "host/session_file.h"
#include "host/sessions.h"
#include "host/willing_lobby.h"
#include "runtime/program.h"

namespace {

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
      [](auto& application, const auto& arguments) { return std::make_shared<Play>(application, arguments); }, help);
}
