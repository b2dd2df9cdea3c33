#include "platform/inapp_store.h"

#include <nlohmann/json.hpp>

#include "net/http.h"
#include "platform/login_platform.h"
#include "runtime/application.h"

namespace platform {

using runtime::Record;

InappStore::InappStore(runtime::Application& application, NativeExtension& extension, net::HTTP& http,
                       Platform platform)
    : extension_(extension),
      http_(http),
      platform_(std::move(platform)),
      requests_(extension),
      // Calls Steam every 250 ms while the timer runs. A repeat count of 0 means that it doesn't stop by
      // itself.
      steamPolling_(application.timers, /*delay=*/250, /*repeatCount=*/0,
                    [&extension] { extension.call("Steam_RunCallbacks"); }) {}

std::uint32_t InappStore::inappCapabilities() const {
  using Can = InappPlatformCapabilities;
  std::uint32_t capabilities = 0;
  const bool isSteam = platform_.id == ApplicationPlatform::STEAM;
  if (isSteam) {
    capabilities = Can::PRICE_TIERS_SUPPORTED | Can::REQUIRES_BOOTSTRAP;
  } else {
    capabilities = Can::HAS_CANCEL_NOTIFICATION;
  }
  if (subscriptionSeller_) capabilities |= Can::HAS_SUBSCRIPTIONS;
  return capabilities;
}

void InappStore::initializeInAppPurchase(std::function<void(const std::string*)> answer) {
  requests_.ask("InitializeInappPurchaseSystem", {}, std::move(answer));
}

void InappStore::setFallbackPayload(const std::string& payload) {
  const bool isIphone = platform_.id == ApplicationPlatform::APPLEAPPSTORE;
  if (isIphone) extension_.call("iOS_ProcessPendingInappTransactions", {payload});
}

// Purchases

void InappStore::purchaseItem(PurchaseCallback answer, const InappSKU& sku,
                              const InappPurchaseAttachment& attachment) {
  const bool isSteam = platform_.id == ApplicationPlatform::STEAM;
  if (isSteam) {
    steamPolling_.start();
    answer = withPaymentCheck(answer, attachment);
  }
  const auto answerWithReceipt = [answer](const std::string* eventData) {
    const bool isBought = eventData != nullptr;
    if (!isBought) return answer(/*receipt=*/false);

    const Record receipt = runtime::parseOrNull(*eventData);
    const bool hasReceipt = !receipt.is_null();
    answer(hasReceipt ? receipt : Record(true));
  };
  requests_.ask("PurchaseItem", {sku.id, attachment.encoded_payload}, answerWithReceipt);
}

static Record idOrNull(const std::optional<std::string>& id) {
  if (!id) return Record();
  return *id;
}

// A purchase on Steam only counts once the payment gateway has confirmed it. The returned callback expects
// Steam's receipt, or false if nothing was bought. It then calls `answer` with true or false.
InappStore::PurchaseCallback InappStore::withPaymentCheck(PurchaseCallback answer,
                                                          const InappPurchaseAttachment& attachment) {
  const Record order{{"transid", idOrNull(attachment.txn_id)},
                     {"orderid", idOrNull(attachment.order_id)},
                     {"sandbox", false}};
  return [this, order, answer](const Record& receipt) {
    steamPolling_.stop();  // was started for this purchase
    const bool isBought = receipt != Record(false);
    if (!isBought) return answer(false);
    // Without encryption, anybody in the network could forge the gateway's confirmation.
    if (!net::HTTP::isEncryptedOrLocal(platform_.paymentGateway)) return answer(false);

    const auto handleResponse = [answer](const runtime::RecordPtr& response) {  // null after a failure
      const bool isPaid = response && *response == Record(true);
      answer(isPaid);
    };
    http_.GET_JSON(platform_.paymentGateway, order, handleResponse);
  };
}

// Subscriptions

void InappStore::offerSubscriptions(SubscriptionSeller seller, runtime::TexturePtr logo) {
  subscriptionSeller_ = std::move(seller);
  logo_ = std::move(logo);
}

void InappStore::subscriptionAction(InappSubscriptionAction action, const std::string& id,
                                    SubscriptionCallback answer) {
  ASSERT(subscriptionSeller_, "this store sells no subscriptions");
  subscriptionSeller_(action, id, std::move(answer));
}

}  // namespace platform
