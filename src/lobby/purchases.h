// What the player pays for.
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

  // `agreed` is the price for the request that makes the purchase.
  using Callback = std::function<void(bool may_go_on, const Requests::Price& agreed)>;

  // Whether the player can pay so much of a CurrencyType. When he can't, he is told, and offered a way to get
  // coins or emeralds. For the other currencies the call-back doesn't come then, so nobody may wait for it.
  void showPurchaseConfirmation(std::uint32_t price, std::uint32_t currency, Callback callback,
                                BankEvents events = {});

 private:
  void offerCoins(std::uint32_t price, std::uint32_t missing, std::function<void(bool may_go_on)> callback);
  void offerEmeralds(std::uint32_t price, std::uint32_t missing, std::function<void(bool may_go_on)> callback,
                     BankEvents events);

  Client& client_;
};

}  // namespace lobby
