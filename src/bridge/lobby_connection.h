// The interface between battle module and lobby during a battle: the module's commands, and the events that
// the lobby sends.
#pragma once

#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "bridge/callback.h"
#include "bridge/first_duel.h"
#include "bridge/session.h"

namespace bridge {

// How a battle has ended for the player of this client.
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

// Events that the lobby sends in a live duel.
struct OpponentBootstrapped {};
struct EnemyTurn {
  int turnIndex = 0;
  std::string card_id;  // empty: the opponent passed
  int card_index = 0;   // in the hand
  int cell_id = 0;
  bool enemyTurnIsOver = false;
  std::string fetched_card_id;  // the card drawn to replace the one that was played
  std::string passCardId;
  int passCardIndex = 0;
};
struct Endgame {
  std::string type;
};
struct Chat {
  int smileId = 0;
};
struct EnemySkip {
  int turnIndex = 0;
};
struct GameplayError {
  std::string type;
};
using Event = std::variant<OpponentBootstrapped, EnemyTurn, Endgame, Chat, EnemySkip, GameplayError>;

// The battle module sends its commands to the lobby by these functions. The lobby may destroy the battle
// inside any of them, and always does so inside those marked "destroys the battle". It may keep the arguments
// as long as it likes.
class LobbyConnection {
 public:
  using AnswerCallback = Callback<bool>;
  using EventCallback = Callback<const Event&>;

  virtual ~LobbyConnection() = default;
  virtual bool isEmulation() const { return false; }  // true if the commands have no effect

  // Loading
  virtual void LoadingProcess_OnStart(unsigned resources) = 0;
  virtual void LoadingProcess_OnResourceLoaded() = 0;
  virtual void LoadingProcess_OnFinish(EventCallback events) = 0;  // the battle is ready, and accepts events
  virtual bool enemyBootstrapAlreadyFinished() = 0;
  virtual void MultiplayerPvPSession_BootstrapFinished() = 0;

  // A duel against a player
  struct Move {
    unsigned turn = 0;  // number of the next turn
    std::string cardID;
    unsigned cardIndex = 0;  // in the hand
    int cellID = 0;
    unsigned myHealth = 0, enemyHealth = 0;
    bool turnIsOver = false;
    std::string drawnCardID;
    runtime::RecordPtr extra;  // for debugging
  };
  struct PassedTurn {
    unsigned turn = 0;
    bool turnIsOver = false;
    std::string cardID;
    unsigned cardIndex = 0;
    std::string drawnCardID;
  };
  virtual void MultiplayerPvPSession_MyMove(const Move& move, AnswerCallback answer) = 0;
  virtual void MultiplayerPvPSession_PassMyTurn(const PassedTurn& pass, AnswerCallback answer) = 0;
  virtual void MultiplayerPvPSession_SkipTurnOnTimeout(AnswerCallback answer) = 0;
  virtual void MultiplayerPvPSession_CheckEndgameState(unsigned myHealth, unsigned enemyHealth,
                                                       AnswerCallback answer) = 0;
  virtual void MultiplayerPvPSession_AnimationDoneAtEnemyTurnEvent() = 0;
  virtual void MultiplayerPvPSession_Chat(int emote) = 0;
  virtual void MultiplayerPvPSession_Retreat() = 0;
  virtual void MultiplayerPvPSession_OnFinish() = 0;  // destroys the battle

  // Every other battle
  virtual void LocalSession_Finish(bool victory, runtime::RecordPtr extra) = 0;  // destroys the battle
  virtual void LocalSession_Retreat(runtime::RecordPtr extra) = 0;               // destroys the battle

  // The tutorial
  virtual void Tutorial_RegisterNextStepHandler(Callback<FirstDuelStep> nextStep) = 0;
  // Sets the next step's arrow, or only moves the last one. A position left of the stage hides it.
  virtual void Tutorial_SetArrow(double x, double y, bool onlyMovesArrow) = 0;
  virtual void Tutorial_NotifyLobbyThatActionIsComplete() = 0;

  // Sound switch and console
  virtual bool sound_on() = 0;
  virtual void set_sound_on(bool on) = 0;
  virtual void RegisterConsoleCommand(const std::string& word,
                                      Callback<const std::vector<std::string>&> call) = 0;
  virtual void LogToConsole(const std::string& text) = 0;

  // The URL of a file of the game, for lobbies that download their assets.
  virtual std::optional<std::string> remoteAssetUrl(const std::string& /*path*/) { return {}; }
};

// A fake lobby for battles that run without one: ignores all commands, and answers true at once.
class DetachedLobby : public LobbyConnection {
 public:
  bool isEmulation() const override { return true; }

  void LoadingProcess_OnStart(unsigned) override {}
  void LoadingProcess_OnResourceLoaded() override {}
  void LoadingProcess_OnFinish(EventCallback) override {}
  bool enemyBootstrapAlreadyFinished() override { return true; }
  void MultiplayerPvPSession_BootstrapFinished() override {}

  void MultiplayerPvPSession_MyMove(const Move&, AnswerCallback answer) override { answer(true); }
  void MultiplayerPvPSession_PassMyTurn(const PassedTurn&, AnswerCallback answer) override { answer(true); }
  void MultiplayerPvPSession_SkipTurnOnTimeout(AnswerCallback answer) override { answer(true); }
  void MultiplayerPvPSession_CheckEndgameState(unsigned, unsigned, AnswerCallback answer) override {
    answer(true);
  }
  void MultiplayerPvPSession_AnimationDoneAtEnemyTurnEvent() override {}
  void MultiplayerPvPSession_Chat(int) override {}
  void MultiplayerPvPSession_Retreat() override {}
  void MultiplayerPvPSession_OnFinish() override {}

  void LocalSession_Finish(bool, runtime::RecordPtr) override {}
  void LocalSession_Retreat(runtime::RecordPtr) override {}

  void Tutorial_RegisterNextStepHandler(Callback<FirstDuelStep>) override {}
  void Tutorial_SetArrow(double, double, bool) override {}
  void Tutorial_NotifyLobbyThatActionIsComplete() override {}

  bool sound_on() override { return true; }
  void set_sound_on(bool) override {}
  void RegisterConsoleCommand(const std::string&, Callback<const std::vector<std::string>&>) override {}
  void LogToConsole(const std::string&) override {}
};

}  // namespace bridge
