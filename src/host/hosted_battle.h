// A battle in the battle module. Opens the module and closes it again.
#pragma once

#include "bridge/battle_module.h"
#include "runtime/module.h"

namespace host {

// May be destroyed while the lobby handles any command of the battle. Lobby, session and assets must exist
// until the end of that turn.
class HostedBattle {
 public:
  HostedBattle(runtime::Application& application, bridge::LobbyConnection& lobby,
               const bridge::Session& session, bridge::BattleAssets& assets);  // shown directly on the stage
  HostedBattle(runtime::Application& application, bridge::LobbyConnection& lobby,
               const bridge::Session& session, bridge::BattleAssets& assets, runtime::Container& display);
  ~HostedBattle();
  HostedBattle(const HostedBattle&) = delete;

 private:
  runtime::Module module_;
  void* battle_;
};

}  // namespace host
