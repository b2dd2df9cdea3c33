// VIP as a subscription, which some devices' stores sell in place of the shop's VIP days. The server knows
// which subscriptions the player has, and only the first one counts.
#pragma once

#include <functional>
#include <string>

#include "platform/inapp_purchase.h"
#include "runtime/done.h"
#include "runtime/record.h"

namespace lobby {

class Client;
class Screen;

class VipSubscriptions {
 public:
  explicit VipSubscriptions(Client& client) : client_(client) {}

  bool areSold() const;  // by this device's store
  // Fetches the player's subscriptions, and shows them on the shop's screen. If the server doesn't answer,
  // calls `on_failure` instead.
  void fetchAndShow(const std::function<void()>& on_failure);
  bool areFetched() const { return fetched_ != nullptr; }
  void forget() { fetched_.reset(); }  // for each visit to the shop, since they may have changed
  // Shows the subscription that the player has, or else those that can be bought.
  void showFetched();

  // Some screens, such as the one for founding a clan, send players to the shop to become VIP, and continue
  // when they are back. `resume_caller` lets such a screen continue. If the store is still processing a
  // subscription, it is called when the result is there, unless the player has left the screen by then.
  void callWhenDecided(const runtime::Done& resume_caller);

 private:
  void store(const runtime::RecordPtr& answer);
  void subscribe(platform::InappSubscriptionAction action, const std::string& id);
  void onChanged(const runtime::RecordPtr& answer);

  // A screen that waits until the store has processed a subscription
  struct WaitingCaller {
    const Screen* screen = nullptr;
    runtime::Done resume = {};
  };
  void resumeWaitingCaller();
  void resumeWhenIdle(const WaitingCaller& caller);

  Client& client_;
  runtime::RecordPtr fetched_;  // the server's last answer; null if there was none during this visit
  // Called when the store has processed the player's last request; empty if it isn't processing any
  runtime::Done on_processed_;
  WaitingCaller waiting_caller_;  // empty if no screen waits
};

}  // namespace lobby
