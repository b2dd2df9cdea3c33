// Runs battles: starts the battle module, handles its calls, and shows the lobby again afterwards.
#pragma once

#include <functional>
#include <memory>

#include "bridge/battle_assets.h"
#include "lobby/battles/battle_data.h"

namespace lobby {

class Client;
class Jukebox;

struct BattleEnd {
  bool retreat = false, victory = false;
  runtime::RecordPtr extra = {};  // the battle's result; its format depends on the kind of battle
  bool has_loaded = false;        // false if the battle ended while it was loading
};

class BattleHost {
 public:
  using CloseCallback = std::function<void(const BattleEnd&)>;

  explicit BattleHost(Client& client);
  ~BattleHost();

  // Shows the loading dialog, runs the battle, and calls `on_close` once the lobby is shown again.
  void bootstrapGameplayModule(BattleData data, CloseCallback on_close);
  bool running() const { return battle_ != nullptr; }
  void end(const BattleEnd& how);  // ends the current battle with this result
  void stop();                     // ends the battle at the end of the session, without calling `on_close`

 private:
  class Battle;
  bridge::Session withPicturesAndSounds(bridge::Session session);  // the first call loads them

  Client& client_;
  std::shared_ptr<Battle> battle_;
  std::unique_ptr<Jukebox> music_;  // stored here, so that it can fade out after the battle
  const std::shared_ptr<bridge::BattleAssets> assets_ = std::make_shared<bridge::BattleAssets>();
  std::shared_ptr<const bridge::Session> files_;
};

}  // namespace lobby
