// Runs battles in the battle module, one at a time, and shows the lobby again afterwards.
#pragma once

#include <functional>
#include <memory>

#include "bridge/battle_assets.h"
#include "lobby/battles/battle_data.h"
#include "lobby/battles/battle_screen.h"

namespace lobby {

class Client;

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
  void close(const std::shared_ptr<Battle>& battle, BattleEnd how);
  bridge::Session withPicturesAndSounds(bridge::Session session);  // the first call loads them

  Client& client_;
  BattleScreen screen_{client_};
  const std::shared_ptr<bridge::BattleAssets> assets_ = std::make_shared<bridge::BattleAssets>();
  std::shared_ptr<const bridge::Session> files_;
  std::shared_ptr<Battle> battle_;  // null while no battle is running
  CloseCallback on_close_;          // of this battle
};

}  // namespace lobby
