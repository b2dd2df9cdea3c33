// The warlock's game: catalysts for a chance to win shards of one of his cards. Opened by
// `Navigator::showWarlock`.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "lobby/requests/requests.h"

namespace lobby {

class Client;
struct InventoryUnitCardSKU;

class Warlock {
 public:
  explicit Warlock(Client& client);
  void showWarlock();

 private:
  // The offer
  const InventoryUnitCardSKU* findOfferedCard() const;
  std::uint32_t price() const;
  void refill_attempt();  // offers a card, or shows how long the player has to wait
  void showCard(const InventoryUnitCardSKU& card);
  void showWaiting(bool after_reveal);

  // The game, in the order of its steps
  void setClickHandlers();
  void updateScreen();
  void bet();
  void requestPrize(const Requests::Price& agreed);
  void takePrize(const InventoryUnitCardSKU& offered_card, const runtime::Record& answer);
  void shuffle();
  void on_reveal(std::size_t cup);  // called when the player has chosen a cup

  Client& client_;
  const InventoryUnitCardSKU* offered_card_ = nullptr;  // null if no card can be won
  struct PaidGame {
    const InventoryUnitCardSKU& offered_card;  // even if the event has ended since then
    std::string won_card;                      // its id, or "" if the player has lost
  };
  std::optional<PaidGame> paid_game_;  // set from the payment until the player chooses a cup
};

}  // namespace lobby
