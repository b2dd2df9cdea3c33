// Shows any card, and everything that can be done with the player's own.
#pragma once

#include "lobby/navigator.h"

namespace runtime {
class DisplayObject;
}

namespace lobby {

class Client;
struct InventoryCardSKU;

class CardInfo {
 public:
  explicit CardInfo(Client& client);
  void showCardInfo(const Navigator::CardInfo& card);

 private:
  void fillup(const Navigator::CardInfo& card);
  void refill(const InventoryCardSKU& sku);  // updates the dialog after the player's card has changed
  void dissipate(const InventoryCardSKU& sku, bool all);
  void raiseLimit(const InventoryCardSKU& sku);
  void offerRunes(std::uint32_t missing);
  void closeOnClick(runtime::DisplayObject& button, std::function<void()> next);

  Client& client_;
  Navigator::Done on_close_;  // callback for the card that is currently shown
};

}  // namespace lobby
