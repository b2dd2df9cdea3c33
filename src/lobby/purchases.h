// Checks whether the player can pay a price, and offers more coins or emeralds if not.
#pragma once

#include <cstdint>
#include <functional>

#include "lobby/navigator.h"
#include "lobby/requests.h"

namespace lobby {

class Client;

class Purchases {
 public:
  explicit Purchases(Client& client) : client_(client) {}

  // `agreed` is the price that the player has accepted. It has to be passed to the request that makes the
  // purchase.
  using Callback = std::function<void(bool may_go_on, const Requests::Price& agreed)>;

  // Checks whether the player can pay this much of a CurrencyType. If coins or emeralds are missing, first
  // offers a way to get them, and calls back after that. If another currency is missing, only explains how to
  // get it and never calls back, so nothing may depend on the callback.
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
