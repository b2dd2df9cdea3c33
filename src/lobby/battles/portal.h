// The portal: three trials against the computer, each behind a seal of four pieces.
#pragma once

#include <cstdint>

#include "lobby/battles/battle_host.h"
#include "runtime/record.h"

namespace lobby {

class Client;

class Portal {
 public:
  explicit Portal(Client& client);
  void showPortal();

 private:
  void completeWhiteSeal();  // sells the missing pieces for emeralds
  void launch(std::uint32_t trial);
  void report(std::uint32_t trial, const BattleEnd& end);
  void useSeal(std::uint32_t trial);
  void reward(std::uint32_t trial, const runtime::Record& answer);
  void showDefeat();
  void showSeal(std::uint32_t trial);

  Client& client_;
};

}  // namespace lobby
