// battle [kind] [session.json]: plays a battle without the lobby. The keys of the file replace the values
// that the lobby would send.
#include <algorithm>
#include <nlohmann/json.hpp>
#include <optional>

#include "bridge/battle_kinds.h"
#include "core/cell.h"
#include "host/hosted_battle.h"
#include "host/session_file.h"
#include "host/sessions.h"
#include "host/willing_lobby.h"
#include "lobby/battles/boss_fight.h"
#include "lobby/battles/raid.h"
#include "lobby/battles/trials.h"
#include "lobby/data/game_session.h"
#include "lobby/data/raid_candidate.h"
#include "lobby/worldmap/tiles.h"
#include "runtime/program.h"
#include "server/login_record.h"
#include "server/model_players.h"

namespace {

// Returns a fight against a random boss of the world map.
lobby::BattleData anyBoss(lobby::GameSession& login, runtime::PRNG& chance) {
  const std::uint32_t bossIndex = chance.Exclusive(core::Cell::bosses.size());
  const core::Cell::Boss& kind = core::Cell::bosses[bossIndex];
  const std::uint32_t land = chance.Exclusive(core::Cell::SETTING_NUM);

  lobby::Boss boss;
  boss.id = kind.filename;
  boss.name = login.language.tr(kind.name);
  boss.power = chance.UnitRangeNumber();
  boss.map_setting = lobby::setting_map_names[land];
  return lobby::bossFight(login, boss, chance);
}

// Returns a raid on an opponent with the player's own rating, league and cards.
lobby::BattleData anyVictim(lobby::GameSession& login, runtime::PRNG& chance) {
  runtime::Record units = runtime::Record::array();
  runtime::Record levels = runtime::Record::object();  // by card
  for (const auto& [id, card] : login.user.cards()) {
    const bool isUnit = login.items.find<lobby::InventoryUnitCardSKU>(id);
    if (!isUnit) continue;
    units.push_back(id);
    if (card->level() > 0) levels[id] = card->level();
  }
  const runtime::Record record = {{"qvuid", "se@rival"},  // the player id
                                  {"name", login.language.tr("Противник", "Rival")},
                                  {"rating", login.user.rating()},
                                  {"league", login.user.league()},
                                  {"units", units},
                                  {"grinds", levels}};
  const lobby::RaidCandidate victim(record, login.items);
  const lobby::RaidForces& ownForces = victim;  // since the victim has the player's cards
  return lobby::raidBattle(login, ownForces, victim, chance);
}

using enum bridge::BattleKind;
// The kinds of battle that the lobby can create without a server
constexpr struct {
  bridge::BattleKind kind;
  lobby::BattleData (*launch)(lobby::GameSession& login, runtime::PRNG& chance);
} launchers[] = {{BOSSDUEL, anyBoss},
                 {RAID, anyVictim},
                 {TITAN, lobby::titanTrial},
                 {MORTAL, lobby::mortalTrial},
                 {POWER, lobby::powerTrial}};

// Replaces the session by the one that the lobby would send for the rich player of server.json, if the lobby
// can launch such a battle. `name` is that of a kind of battle, such as "raid".
void useLobbySession(runtime::Application& application, const std::string& name, bridge::Session& session) {
  const auto hasName = [&](const auto& launcher) { return name == bridge::rowOf(launcher.kind).name; };
  const auto launcher = std::ranges::find_if(launchers, hasName);
  if (launcher == std::end(launchers)) return;

  // Logs the player in.
  const core::Language language = core::Language::of(session.language);
  const core::GameClock clock;
  lobby::AllItemsDatabase items(session.cardDatabase);
  lobby::PlayerNews news;
  lobby::GameSession login(clock, language, items, news, application.log, *application.clock);
  const auto file = runtime::parse(application.files.readText("assets/data/server.json"));
  const runtime::Record player = server::modelPlayer(file, "rich");
  login.init(server::loginRecord(file, player, /*qvuid=*/"se@rich", application.clock->unixTime()));

  runtime::PRNG chance = runtime::PRNG::seededBy(*application.clock);
  const lobby::BattleData battle = launcher->launch(login, chance);
  bridge::Session launched = battle.moduleInput(login, chance, /*onSteam=*/false);

  // The lobby adds files and the device's margins later. Here, `session` already has them.
  launched.cardDatabase = session.cardDatabase;
  launched.cardImages = session.cardImages;
  launched.gameplayImages = session.gameplayImages;
  launched.sounds = session.sounds;
  launched.safeAreaInsets = session.safeAreaInsets;
  session = std::move(launched);
}

// A battle that was started with the arguments [KIND] [SESSION.json]
class Play {
 public:
  Play(runtime::Application& application, const std::vector<std::string>& arguments)
      : application_(application),
        session_(std::make_shared<bridge::Session>(sessionFor(application, arguments))),
        lobby_(std::make_shared<host::WillingLobby>(application)),
        battle_(std::in_place, application, *lobby_, *session_, assets_) {
    lobby_->onClosed = [this] {
      battle_.reset();
      application_.quit();
    };
  }

  ~Play() {
    battle_.reset();
    application_.destroyLater(lobby_);  // the battle may use it until the end of this loop iteration
    application_.destroyLater(session_);
  }

 private:
  // Returns what the battle needs to know about both players, their cards and the board. `arguments` are the
  // program's: a kind of battle such as "raid", a file with other values, both or none.
  static bridge::Session sessionFor(runtime::Application& application,
                                    const std::vector<std::string>& arguments) {
    std::string kind = "practice";
    std::string sessionFile;
    for (const std::string& argument : arguments) {
      if (argument.ends_with(".json")) {
        sessionFile = argument;
      } else {
        kind = argument;
      }
    }

    host::Sessions sessions(application);
    bridge::Session session = sessions.make(kind);
    useLobbySession(application, kind, session);  // replaces it if the lobby's code can begin such a battle
    if (!sessionFile.empty()) {
      host::readSessionFile(sessionFile, session);
    } else if (kind == "pvp") {
      session.harnessPort = 7777;  // the port of tools/relay, to which another `battle pvp` also connects
    }
    sessions.drawPlayers(session);  // paints their name plates and avatars
    return session;
  }

  runtime::Application& application_;
  const std::shared_ptr<bridge::Session> session_;
  const std::shared_ptr<host::WillingLobby> lobby_;
  bridge::BattleAssets assets_;
  std::optional<host::HostedBattle> battle_;
};

}  // namespace

int main(int count, char** words) {
  std::string help = R"(battle [KIND] [SESSION.json] [OPTION VALUE]...
Plays a battle without the lobby, and prints the messages that the lobby would receive.

  SESSION.json          replaces values that the lobby would send
  KIND                 )";
  for (const bridge::BattleRow& battle : bridge::battles) {
    help += std::string(" ") + battle.name;
  }
  help += "\n";

  const auto startBattle = [](runtime::Application& application, const std::vector<std::string>& arguments) {
    return std::make_shared<Play>(application, arguments);
  };
  return runtime::runProgram(count, words, "Morvane", startBattle, help.c_str());
}
