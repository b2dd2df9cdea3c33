// Plays battles out of the lobby: opens the battle module, answers it, and brings the lobby back.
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
  runtime::RecordPtr extra = {};  // what the battle hands back; its form belongs to the kind
  bool was_seen = false;          // otherwise it ended while loading
};

class BattleHost {
 public:
  using CloseCallback = std::function<void(const BattleEnd&)>;

  explicit BattleHost(Client& client);
  ~BattleHost();

  // Shows how the battle loads, plays it and calls `on_close` once, when the lobby is back.
  void bootstrapGameplayModule(BattleData data, CloseCallback on_close);
  bool running() const { return battle_ != nullptr; }
  void end(const BattleEnd& how);  // as if the battle that runs had ended so
  void stop();                     // as a retreat that nobody hears of: the session is over

 private:
  class Battle;
  bridge::Session withFiles(bridge::Session session);  // pictures and sounds, loaded once

  Client& client_;
  std::shared_ptr<Battle> battle_;
  std::unique_ptr<Jukebox> music_;  // fades after the battle
  const std::shared_ptr<bridge::BattleAssets> assets_ = std::make_shared<bridge::BattleAssets>();
  std::shared_ptr<const bridge::Session> files_;
};

}  // namespace lobby
