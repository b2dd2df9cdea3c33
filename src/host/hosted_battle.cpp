#include "host/hosted_battle.h"

#include <stdexcept>

namespace host {

HostedBattle::HostedBattle(runtime::Application& application, WillingLobby& lobby,
                           const bridge::Session& session)
    : module_(application, bridge::battleModuleName), lobby_(lobby) {
  auto* create = module_.function<bridge::CreateBattle>(bridge::createBattleName);
  battle_ = create(bridge::battleInterfaceVersion, application, application.stage, lobby, session);
  if (!battle_) throw std::runtime_error("the battle module is of another version");
}

HostedBattle::~HostedBattle() {
  module_.function<bridge::DestroyBattle>(bridge::destroyBattleName)(battle_);
  lobby_.forget();
}

}  // namespace host
