// Shows any card, and everything that can be done with the player's own.
#pragma once

#include "lobby/navigator.h"

namespace lobby {

class Client;
struct InventoryCardSKU;

class CardInfo {
 public:
  explicit CardInfo(Client& client);
  void showCardInfo(const Navigator::CardInfo& card);

 private:
  void handleClicks(const InventoryCardSKU& sku);
  void explainHowToObtain(const InventoryCardSKU& sku);
  void explainDissipation();
  void goToAltar(const InventoryCardSKU& sku);
  void fillup(const Navigator::CardInfo& card);
  void refill(const InventoryCardSKU& sku);  // updates the dialog after the player's card has changed
  void dissipate(const InventoryCardSKU& sku, bool all);  // `all`: all copies instead of one
  void onDissipated(const InventoryCardSKU& sku, const runtime::Record& answer);
  void raiseLimit(const InventoryCardSKU& sku);
  void offerRunes(std::uint32_t missing);
  Navigator::Done takeCloseCallback() { return std::exchange(on_close_, {}); }

  Client& client_;
  Navigator::Done on_close_;  // callback for the card that is currently shown
};

}  // namespace lobby
