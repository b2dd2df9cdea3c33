// What the battle module asks of the lobby, and what the lobby tells it during a battle.
#pragma once

#include <functional>
#include <string>
#include <variant>

#include "bridge/session.h"

namespace bridge {

// How a battle ends, seen from the module's player.
namespace result {
inline constexpr const char* VICTORY = "victory";
inline constexpr const char* DEFEAT = "defeat";
inline constexpr const char* DRAW = "draw";
inline constexpr const char* RETREAT = "retreat";
inline constexpr const char* ENEMY_RETREAT = "enemy_retreat";
inline constexpr const char* LOST_CONNECTION = "lost_connection";
inline constexpr const char* ENEMY_LOST_CONNECTION = "enemy_lost_connection";
inline constexpr const char* NOT_STARTED = "not_started";
inline constexpr const char* AFK = "afk";
inline constexpr const char* ENEMY_AFK = "enemy_afk";
}  // namespace result

// What the lobby pushes into a live duel.
struct OpponentBootstrapped {};
struct EnemyTurn {
  int turn_index = 0;
  std::string card_id;  // none: the opponent passed
  int card_index = 0;   // in the hand
  int cell_id = 0;
  bool enemy_turn_is_over = false;
  std::string fetched_card_id;  // drawn in place of the card that left the hand
  std::string pass_card_id;
  int pass_card_index = 0;
};
struct Endgame {
  std::string type;
};
struct Chat {
  int smile_id = 0;
};
struct EnemySkip {
  int turn_index = 0;
};
struct GameplayError {
  std::string type;
};
using Event = std::variant<OpponentBootstrapped, EnemyTurn, Endgame, Chat, EnemySkip, GameplayError>;

// The battle module's port to the lobby, one function per command. This class itself answers a module that
// plays alone: nothing leaves it, and whoever asks for an answer gets true at once.
// The closing commands (marked) make the lobby destroy the battle before they return.
class LobbyConnection {
 public:
  using Answer = std::function<void(bool)>;

  virtual ~LobbyConnection() = default;
  virtual bool isEmulation() const { return true; }

  // Loading
  virtual void LoadingProcess_OnStart(unsigned /*resources*/) {}
  virtual void LoadingProcess_OnResourceLoaded() {}
  virtual void LoadingProcess_OnFinish(std::function<void(const Event&)> /*events*/) {}
  virtual bool enemyBootstrapAlreadyFinished() { return true; }
  virtual void MultiplayerPvPSession_BootstrapFinished() {}

  // A duel against a player
  struct Move {
    unsigned turn = 0;  // the next one
    std::string cardID;
    unsigned cardIndex = 0;  // in the hand
    int cellID = 0;
    unsigned myHealth = 0, enemyHealth = 0;
    bool turnIsOver = false;
    std::string drawnCardID;
    runtime::RecordPtr extra;  // for diagnosis
  };
  struct PassedTurn {
    unsigned turn = 0;
    bool turnIsOver = false;
    std::string cardID;
    unsigned cardIndex = 0;
    std::string drawnCardID;
  };
  virtual void MultiplayerPvPSession_MyMove(const Move&, Answer answer) { answer(true); }
  virtual void MultiplayerPvPSession_PassMyTurn(const PassedTurn&, Answer answer) { answer(true); }
  virtual void MultiplayerPvPSession_SkipTurnOnTimeout(Answer answer) { answer(true); }
  virtual void MultiplayerPvPSession_CheckEndgameState(unsigned /*myHealth*/, unsigned /*enemyHealth*/,
                                                       Answer answer) {
    answer(true);
  }
  virtual void MultiplayerPvPSession_AnimationDoneAtEnemyTurnEvent() {}
  virtual void MultiplayerPvPSession_Chat(int /*emote*/) {}
  virtual void MultiplayerPvPSession_Retreat() {}
  virtual void MultiplayerPvPSession_OnFinish() {}  // closing

  // Every other battle
  virtual void LocalSession_Finish(bool /*victory*/, runtime::RecordPtr /*extra*/) {}  // closing
  virtual void LocalSession_Retreat(runtime::RecordPtr /*extra*/) {}                   // closing

  // The tutorial
  virtual void Tutorial_RegisterNextStepHandler(std::function<void(int step)>) {}
  virtual void Tutorial_SetArrow(double /*x*/, double /*y*/, bool /*onlyAfterResize*/ = false) {}
  virtual void Tutorial_NotifyLobbyThatActionIsComplete() {}

  // Sound switch and console
  virtual bool sound_on() { return true; }
  virtual void set_sound_on(bool) {}
  virtual void RegisterConsoleCommand(const std::string& /*word*/,
                                      std::function<void(const std::vector<std::string>&)>) {}
  virtual void LogToConsole(const std::string& /*text*/) {}
};

}  // namespace bridge
