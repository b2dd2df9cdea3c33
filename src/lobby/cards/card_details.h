// Shows any card, and everything that can be done with the player's own. Opened by `Navigator::showCardInfo`.
#pragma once

#include <cstdint>

#include "lobby/navigator.h"

namespace lobby {

class Client;
class InventoryCard;
struct InventoryCardSKU;

class CardDetails {
 public:
  explicit CardDetails(Client& client);
  void showCardInfo(const Navigator::CardInfo& card);

 private:
  // The description
  void fillup(const InventoryCard* item);
  void fillWithOwnCard();
  void explainHowToObtain();
  void explainDissipation();

  // What the player can do
  void handleClicks();
  void dissipate(bool all_copies);
  void onDissipated(const InventoryCardSKU& kind, const runtime::Record& answer);
  void raiseLimit();
  void onLimitRaised(const InventoryCardSKU& kind, const runtime::Record& answer);
  void offerRunes(std::uint32_t missing);
  void goToAltar();
  void goToLibrary();

  Client& client_;

  // The card that is shown, until another one replaces it
  const InventoryCardSKU* kind_ = nullptr;
  bool disable_dissipation_ = false, disable_upgrade_ = false;
  // Continues with what the player did before. Called when the dialog closes; a screen that the player opens
  // from here takes it over, or cancels it if the player leaves for another place.
  Navigator::Done on_close_;
};

}  // namespace lobby
