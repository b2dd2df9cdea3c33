// The bank, which sells emeralds for money, and offers coins from a dragon's egg. Opened by
// `Navigator::showBank`.
#pragma once

#include <cstdint>
#include <memory>

#include "lobby/navigator.h"
#include "platform/inapp_purchase.h"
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
  // From opening the bank until it closes. The player can open it again from a screen above it.
  struct Visit {
    BankEvents events;  // one of them is reported at the end
    bool was_last_purchase_successful = false;
  };
  void fill(const std::shared_ptr<Visit>& visit);
  void buy(const platform::InappSKU& sku, const std::shared_ptr<Visit>& visit);
  void updateVideoButtons();
  void report(const Visit& visit);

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
