/*
 * Ties a battle's life to its module: the constructor opens the module and has it create the
 * battle, and the destructor hands the same pointer back to the module.
 */
#include "host/hosted_battle.h"

#include <stdexcept>

namespace host {

HostedBattle::HostedBattle(runtime::Application& application, bridge::LobbyConnection& lobby,
                           const bridge::Session& session, bridge::BattleAssets& assets)
    : HostedBattle(application, lobby, session, assets, application.stage) {}

// Loads the battle module, and starts the battle.
HostedBattle::HostedBattle(runtime::Application& application, bridge::LobbyConnection& lobby,
                           const bridge::Session& session, bridge::BattleAssets& assets,
                           runtime::Container& display)
    : module_(application, bridge::battleModuleName) {
  auto* create = module_.function<bridge::CreateBattle>(bridge::createBattleName);
  battle_ = create(bridge::battleInterfaceVersion(), application, display, lobby, session, assets);
  // Throwing here means that the destructor won't run, so `destroy` never receives null.
  if (!battle_) throw std::runtime_error("the battle module was built from another version; rebuild it");
}

HostedBattle::~HostedBattle() {
  // This must happen before `module_` is destructed, which follows this body, since `destroy` is
  // the module's own code.
  auto* destroy = module_.function<bridge::DestroyBattle>(bridge::destroyBattleName);
  destroy(battle_);
}

}  // namespace host
