// The portal: three trials against the computer, each behind a seal of four pieces.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "lobby/battles/battle_host.h"
#include "runtime/record.h"

namespace lobby {

class Client;
class GameSession;

class Portal {
 public:
  explicit Portal(Client& client);
  void showPortal();

 private:
  void completeWhiteSeal();  // for emeralds
  void launch(std::uint32_t trial);
  void report(std::uint32_t trial, const BattleEnd& end);
  bool reportMissed();
  void useSeal(std::uint32_t trial);
  void reward(std::uint32_t trial, const runtime::Record& answer);
  void showDefeat();
  void showSeal(std::uint32_t trial);

  struct Missed {  // a trial whose end the server may not know
    std::uint32_t trial;
    BattleEnd end;
    std::weak_ptr<GameSession> session;  // the next one knows what has become of the seals
  };

  Client& client_;
  std::optional<Missed> missed_;
};

}  // namespace lobby
