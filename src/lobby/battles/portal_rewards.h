// The rewards for victories in the portal: coins, and sometimes a card or shards of it. Dialogs show them.
#pragma once

#include <cstdint>

#include "lobby/dialogs/dialog_boss_results.h"
#include "runtime/record.h"

namespace lobby {

class Client;

class PortalRewards {
 public:
  explicit PortalRewards(Client& client) : client_(client) {}

  // Adds the reward for a victory in this trial to the player's record, and shows it.
  void take(std::uint32_t trial, const runtime::Record& answer);
  void showDefeat();

 private:
  const InventoryItem* takeCard(const InventoryUnitCardSKU& card, const runtime::Record& answer);
  void showCoins(std::uint32_t trial, std::uint32_t coins);
  void showCard(const Dialog_BossResults::Result& result);
  void openCard(Dialog_BossResults::Result result);

  Client& client_;
};

}  // namespace lobby
