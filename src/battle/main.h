// Starts a battle from its session, and ends it.
#pragma once

#include <array>
#include <memory>
#include <string>

#include "bridge/battle_assets.h"
#include "bridge/lobby_connection.h"
#include "runtime/application.h"

namespace battle {

class CardPictures;
class Game;
class Harness;
class User;

class Main {
 public:
  // Starts the battle in the next iteration of the main loop, not in the constructor. Stores loaded files in
  // `assets` for later battles.
  Main(runtime::Application& application, runtime::Container& display, bridge::LobbyConnection& lobby,
       const bridge::Session& session, bridge::BattleAssets& assets);
  ~Main();
  void End();  // can be called at any time; the lobby gets no more commands afterwards

  Game& game() const { return *game_; }

 private:
  // The steps of the start. Each continues with the next one, possibly after a wait.
  void Init();
  void LoadAssets();
  void ReadCards();
  void Connect();  // only in the developers' harness
  void SetDecks();
  void StartBattle();
  void RunOrEndBattle(void (Main::*step)());

  void ReadReplay(const runtime::RecordPtr& record);
  void RestartReplay();
  void EnqueueMissingFiles();
  std::array<bridge::CardCounts, 2> cardsOfBothSides() const;
  void FillDeck(User& player, const bridge::CardCounts& counts, const char* source, CardPictures& pictures);
  void WatchBackKey();

  const std::shared_ptr<Game> game_;
  bridge::LobbyConnection& lobby_;
  bridge::BattleAssets& cache_;              // what later battles can reuse
  std::shared_ptr<runtime::Assets> assets_;  // of this battle; also in the cache as soon as all are loaded
  // Null if the battle isn't played in the developers' harness. Still connected after the teardown, so that
  // the commands that close the battle reach the opponent's game.
  std::unique_ptr<Harness> harness_;
  std::vector<runtime::Listener> listeners_;
};

}  // namespace battle
