// One battle in the battle module, from opening the module to closing it.
#pragma once

#include "bridge/battle_module.h"
#include "host/willing_lobby.h"
#include "runtime/module.h"

namespace host {

// May end inside any command of its battle. Lobby and session must last until the end of that turn.
class HostedBattle {
 public:
  HostedBattle(runtime::Application& application, WillingLobby& lobby, const bridge::Session& session);
  ~HostedBattle();
  HostedBattle(const HostedBattle&) = delete;

 private:
  runtime::Module module_;
  WillingLobby& lobby_;
  void* battle_;
};

}  // namespace host
