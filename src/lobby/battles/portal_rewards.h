// The rewards for victories in the portal: coins, and sometimes a card or shards of it. A dialog shows them.
#pragma once

#include <cstdint>

#include "runtime/record.h"

namespace lobby {

class Client;
class Dialog_BossResults;
class InventoryItem;
struct InventoryUnitCardSKU;

class PortalRewards {
 public:
  explicit PortalRewards(Client& client) : client_(client) {}

  // Adds the reward for a victory in this trial to the player's record, and shows it.
  void take(std::uint32_t trial, const runtime::Record& answer);
  void showDefeat();

 private:
  struct CardReward {
    const InventoryUnitCardSKU* card;  // in the catalogue, which exists as long as the client
    const InventoryItem* shards;       // the player's shards of this card; null if the card is complete
    std::uint32_t coins;
  };
  const InventoryItem* takeCard(const InventoryUnitCardSKU& card, const runtime::Record& answer);
  void showCoins(std::uint32_t trial, std::uint32_t coins);
  void showCard(std::uint32_t trial, const CardReward& reward);
  void fillWithCard(Dialog_BossResults& dialog, std::uint32_t trial, const CardReward& reward);
  void showNewCard(const InventoryUnitCardSKU& card);

  Client& client_;
};

}  // namespace lobby
