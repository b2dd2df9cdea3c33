// The store that the game runs in, such as Google Play or Steam. It sells products for money.
#pragma once

#include <functional>
#include <optional>

#include "platform/inapp_purchase.h"
#include "platform/native_requests.h"
#include "runtime/texture.h"
#include "runtime/timer.h"

namespace net {
class HTTP;
}
namespace runtime {
class Application;
}

namespace platform {

class InappStore {
 public:
  struct Platform {
    std::uint32_t id;            // an ApplicationPlatform
    std::string paymentGateway;  // confirms purchases on Steam
  };
  InappStore(runtime::Application& application, NativeExtension& extension, net::HTTP& http,
             Platform platform);

  std::uint32_t inappCapabilities() const;  // flags of InappPlatformCapabilities

  // Opens the store. Calls back with its price list as JSON, or with null if it can't be opened.
  void initializeInAppPurchase(std::function<void(const std::string* priceList)> answer);
  // Completes purchases that were interrupted earlier. Those without a payload get this one. Only has an
  // effect on iPhones.
  void setFallbackPayload(const std::string& payload);

  // Calls back with the store's receipt. It is true if the store has sent none, and false if nothing was
  // bought.
  using PurchaseCallback = std::function<void(const runtime::Record& receipt)>;
  void purchaseItem(PurchaseCallback answer, const InappSKU& sku, const InappPurchaseAttachment& attachment);
  // Whether the store hasn't answered the last purchase yet. If it doesn't report cancelled purchases, it may
  // never do so.
  bool isPurchasePending() const { return requests_.isPending("PurchaseItem"); }

  // Subscriptions. Only stores with a seller offer them. The logo is shown on their price tags.
  using SubscriptionCallback = std::function<void(const std::string* id)>;
  using SubscriptionSeller =
      std::function<void(InappSubscriptionAction action, const std::string& id, SubscriptionCallback answer)>;
  void offerSubscriptions(SubscriptionSeller seller, runtime::TexturePtr logo);
  // Starts a subscription to the product `id`, or changes the one that has this id in the store. Calls back
  // with the store's id, or with null if nothing has changed.
  void subscriptionAction(InappSubscriptionAction action, const std::string& id, SubscriptionCallback answer);
  const runtime::TexturePtr& logo() const { return logo_; }  // null if there are no subscriptions

 private:
  PurchaseCallback withPaymentCheck(PurchaseCallback answer, const InappPurchaseAttachment& attachment);

  NativeExtension& extension_;
  net::HTTP& http_;
  const Platform platform_;
  NativeRequests requests_;
  runtime::Timer steamPolling_;  // runs during a purchase, since Steam only answers while it is polled
  SubscriptionSeller subscriptionSeller_;
  runtime::TexturePtr logo_;
};

}  // namespace platform
