// What the player pays for.
#pragma once

#include <cstdint>
#include <functional>

#include "lobby/navigator.h"

namespace lobby {

class Client;

class Purchases {
 public:
  explicit Purchases(Client& client) : client_(client) {}

  // Whether the player can pay so much of a CurrencyType. When he can't, he is told, and offered a way to get
  // coins or emeralds. For the other currencies the call-back doesn't come then, so nobody may wait for it.
  void showPurchaseConfirmation(std::uint32_t price, std::uint32_t currency,
                                std::function<void(bool may_go_on)> callback, BankEvents events = {});

 private:
  using Callback = std::function<void(bool)>;
  void offerCoins(std::uint32_t price, std::uint32_t missing, Callback callback);
  void offerEmeralds(std::uint32_t price, std::uint32_t missing, Callback callback, BankEvents events);

  Client& client_;
};

}  // namespace lobby
