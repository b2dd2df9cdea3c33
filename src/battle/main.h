// Brings a battle from its session to the first frame, and ends it.
#pragma once

#include <memory>
#include <string>

#include "bridge/lobby_connection.h"
#include "runtime/application.h"
#include "runtime/assets.h"

namespace battle {

class CardPictures;
class Game;
class ServerEmulator;
class User;
struct Deal;

class Main {
 public:
  // What a start has loaded. Another battle that starts on it begins in the next turn.
  struct Loaded {
    std::shared_ptr<runtime::Assets> assets;
    std::shared_ptr<const runtime::TextureAtlas> atlasCardsUW, atlasCardsDC;
  };

  // Sends its first command in the next turn of the loop.
  Main(runtime::Application& application, runtime::Container& display, bridge::LobbyConnection& lobby,
       const bridge::Session& session, Loaded loaded = {});
  ~Main();  // ends the battle wherever it stands

  Game& game() const { return *game_; }
  Loaded loaded() const;  // while the battle runs

 private:
  // The steps of a start. One that fails says what is missing and ends the battle.
  void Step(void (Main::*step)());
  void Init();
  void LoadAssets();
  void ReadCards();
  void SetDecks();
  void Start();
  void Restart();

  void Connect();
  void TakeDeal(const Deal& deal);
  void TakeReplay();
  void Fill(User& player, const bridge::CardCounts& counts, const char* source, CardPictures& pictures);
  std::shared_ptr<const runtime::TextureAtlas> Atlas(
      const std::vector<std::string>& names,
      const std::shared_ptr<const runtime::TextureAtlas>& earlier) const;
  void WatchBackKey();

  const std::shared_ptr<Game> game_;
  Loaded loaded_;
  std::unique_ptr<Deal> deal_;  // from the developers' harness
  std::unique_ptr<ServerEmulator> emulator_;
  std::vector<runtime::Listener> listeners_;
};

}  // namespace battle
