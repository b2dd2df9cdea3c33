// Mines: what they produce, and who works in them. Opened by `Navigator::showMine`.
#pragma once

#include <string>

#include "lobby/kingdom/miner_choice.h"
#include "runtime/record.h"

namespace lobby {

class Mine {
 public:
  explicit Mine(Client& client);

 private:
  void showMine(const std::string& type);
  void collect();
  void onCollected(const runtime::Record& answer);
  void announceEmptyMine();

  Client& client_;
  std::string type_;  // of the mine that is open, such as "bld_goldmine"
  MinerChoice miner_choice_{client_};
};

}  // namespace lobby
