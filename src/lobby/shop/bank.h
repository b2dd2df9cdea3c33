// The bank, which sells emeralds for money, and offers coins from a dragon's egg. Opened by
// `Navigator::showBank`.
#pragma once

#include <cstdint>

#include "lobby/navigator.h"
#include "runtime/record.h"

namespace lobby {

class Client;
class StorePurchases;
enum class GiftSize : std::uint32_t;

class Bank {
 public:
  Bank(Client& client, StorePurchases& store);

  void showBank(const Navigator::Done& on_close, const BankEvents& events);

 private:
  void handleClicks();
  void showVideo();
  void explainEgg();
  void crackEgg();
  void onEggCracked(const runtime::Record& answer);
  void showCrackingEgg(std::uint32_t coins);
  void describeGift(GiftSize gift_size);

  Client& client_;
  StorePurchases& store_;
};

}  // namespace lobby
