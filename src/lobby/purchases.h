// Makes sure that the player can pay a price before a purchase is requested.
#pragma once

#include <cstdint>
#include <functional>

#include "lobby/navigator.h"
#include "lobby/requests/requests.h"

namespace lobby {

class Client;

class Purchases {
 public:
  explicit Purchases(Client& client) : client_(client) {}

  // `may_go_on` is whether the player can pay. `agreed` is the price that the player has accepted; it has to
  // be passed to the request that makes the purchase.
  using Callback = std::function<void(bool may_go_on, const Requests::Price& agreed)>;

  // Continues a purchase that costs this much of a CurrencyType:
  // - If the player has enough, calls back at once, without a dialog.
  // - If coins or emeralds are missing, asks whether to get more. Calls back when the player has declined or
  //   left the shop.
  // - If another currency is missing, explains how to earn it. That takes longer than a visit to the shop,
  //   so the purchase ends here, and the callback isn't called.
  // `events` are reported to analytics when the player leaves the bank, which sells emeralds.
  void showPurchaseConfirmation(std::uint32_t price, std::uint32_t currency, Callback callback,
                                BankEvents events = {});

 private:
  using ResultCallback = std::function<void(bool may_go_on)>;
  // A shop in which the player can get the coins or emeralds that are missing for a purchase
  struct Offer {
    std::uint32_t price, currency;          // of the purchase
    platform::Metric::Id accepted, denied;  // reported to analytics
    std::function<void(const runtime::Done& on_closed)> open;
  };
  void explainShortage(const char* resource, std::uint32_t missing, const core::Text& text);
  void offerScrolls(std::uint32_t missing);
  void offerCoins(std::uint32_t price, std::uint32_t missing, const ResultCallback& callback);
  void offerEmeralds(std::uint32_t price, std::uint32_t missing, const ResultCallback& callback,
                     BankEvents events);
  void offerMore(const std::string& question, const Offer& offer, const ResultCallback& callback);

  Client& client_;
};

}  // namespace lobby
