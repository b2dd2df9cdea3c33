// The bank, which sells emeralds for money, and offers coins from a dragon's egg.
#pragma once

#include "lobby/navigator.h"

namespace lobby {

class Client;
class StorePurchases;

class Bank {
 public:
  Bank(Client& client, StorePurchases& store);

  void showBank(const Navigator::Done& on_close, const BankEvents& events);

 private:
  void crackEgg();
  void describeGift(std::uint32_t size);

  Client& client_;
  StorePurchases& store_;
};

}  // namespace lobby
