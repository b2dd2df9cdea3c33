// The portal: three trials against the computer, each behind a seal of four pieces. Opened by
// `Navigator::showPortal`.
#pragma once

#include <cstdint>

#include "lobby/battles/battle_host.h"
#include "lobby/battles/portal_rewards.h"
#include "lobby/requests/requests.h"
#include "runtime/record.h"

namespace lobby {

class Client;

class Portal {
 public:
  explicit Portal(Client& client);
  void showPortal();

 private:
  void explain(const core::Text& text);
  void completeWhiteSeal();  // sells the missing pieces for emeralds
  void buyWhiteSeal(std::uint32_t emeralds, const Requests::Price& agreed_price);
  void launchOrExplain(std::uint32_t trial);
  void launch(std::uint32_t trial);
  void report(std::uint32_t trial, const BattleEnd& end);
  void useSeal(std::uint32_t trial);
  void advance(std::uint32_t trial);
  void showSeal(std::uint32_t trial);

  Client& client_;
  PortalRewards rewards_{client_};
};

}  // namespace lobby
