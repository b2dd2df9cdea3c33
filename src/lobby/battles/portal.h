// The portal: three trials against the computer, each behind a seal of four pieces. Opened by
// `Navigator::showPortal`.
#pragma once

#include <cstdint>

#include "lobby/battles/battle_host.h"
#include "lobby/requests.h"
#include "runtime/record.h"

namespace lobby {

class Client;
class Dialog_BossResults;
class InventoryItem;
struct InventoryUnitCardSKU;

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
  void takeReward(std::uint32_t trial, const runtime::Record& answer);
  const InventoryItem* takeCard(const InventoryUnitCardSKU& card, const runtime::Record& answer);
  void showCoins(std::uint32_t trial, std::uint32_t coins);
  struct CardReward {
    const InventoryUnitCardSKU* card;  // in the catalogue, which exists as long as the client
    const InventoryItem* shards;       // the player's shards of this card; null if the card is complete
    std::uint32_t coins;
  };
  void showCardReward(std::uint32_t trial, const CardReward& reward);
  void fillWithCard(Dialog_BossResults& dialog, std::uint32_t trial, const CardReward& reward);
  void showNewCard(const InventoryUnitCardSKU& card);
  void showDefeat();
  void showSeal(std::uint32_t trial);

  Client& client_;
};

}  // namespace lobby
