// The device as the lobby sees it: its platform and language, its store, and what it can show or do for the
// player.
#pragma once

#include <array>
#include <functional>
#include <optional>

#include "platform/inapp_purchase.h"
#include "platform/login_platform.h"
#include "platform/native_app_config.h"
#include "platform/native_requests.h"
#include "platform/social_network.h"
#include "runtime/application.h"

namespace net {
class HTTP;
}

namespace platform {

enum class OS : std::uint32_t { ANDROID, IOS, WINDOWS, MACOSX, LINUX, BROWSER, UNKNOWN };
inline constexpr std::array<std::string_view, 7> osNames{"ANDROID", "IOS",     "WINDOWS", "MACOSX",
                                                         "LINUX",   "BROWSER", "UNKNOWN"};

class NativeAppBackend {
 public:
  NativeAppBackend(runtime::Application& application, NativeExtension& extension, net::HTTP& http);

  // Has to be called first. Returns false if the device's services don't start; then the game can't run.
  bool init(const NativeAppConfig& config);

  // About the device
  std::string UIDSource() const;  // identifies the device; the same on every start
  OS os() const { return os_; }
  std::uint32_t appPlatform() const { return appPlatform_; }
  bool canRedirectToStore() const { return appPlatform_ != ApplicationPlatform::STANDALONE; }
  bool mobile() const { return os_ == OS::ANDROID || os_ == OS::IOS; }
  std::string language() const;                   // a code such as "ru", "en" or "de"
  std::optional<std::string> appVersion() const;  // such as "1.1.0"
  std::optional<std::string> installSourceReferrer() const;
  std::optional<std::string> pushNotificationID() const;
  std::optional<std::array<unsigned, 4>> safeAreaInsets() const;  // left, top, right, bottom

  // Dialogs and links
  using AlertCallback = std::function<void(int button)>;  // the button's index, or -1 if there is no alert
  void alertDialog(AlertCallback answer, std::string_view title, std::string_view text,
                   std::string_view button1Caption, std::optional<std::string_view> button2Caption = {});
  void openURL(const std::string& url);
  // Without a link, the game's own page opens.
  void redirectUserToStore(const std::optional<std::string>& link);
  void tryRateApp(std::string_view title, std::string_view text, std::string_view btn_rate,
                  std::string_view btn_remind, std::string_view btn_no);

  // Login to the store's game service
  void login(ILoginPlatformAPI::LoginCallback answer);
  void logout();
  runtime::Record loggedIn() const;  // the player's profile; null if nobody is logged in

  // Odnoklassniki. A second login fails while one is pending. OdnoklassnikiApiCall returns false, and doesn't
  // call back, if the call wasn't made.
  void OdnoklassnikiLogin(std::function<void(bool loggedIn)> answer);
  bool OdnoklassnikiApiCall(std::function<void(const runtime::Record& result)> answer,
                            const std::string& method, const runtime::Record& params);

  // Purchases
  void initializeInAppPurchase(std::function<void(const std::string* priceList)> answer);
  // Completes purchases that were interrupted earlier. Those without a payload get this one. Only has an
  // effect on iPhones.
  void setFallbackPayload(const std::string& payload);
  // Calls back with the store's receipt. It is true if the store has sent none, and false if nothing was
  // bought.
  void purchaseItem(std::function<void(const runtime::Record& receipt)> answer, const InappSKU& sku,
                    const InappPurchaseAttachment& attachment);
  // Whether the store hasn't answered the last purchase yet. If it doesn't report cancelled purchases, it may
  // never do so.
  bool isStoreOpen() const { return requests_.isPending("PurchaseItem"); }
  std::uint32_t inappCapabilities() const;
  using SubscriptionCallback = std::function<void(const std::string* id)>;
  // Starts a subscription to the product `id`, or changes the one that has this id in the store. Calls back
  // with the store's id, or with null if nothing has changed. Only set if the store sells subscriptions.
  std::function<void(InappSubscriptionAction action, const std::string& id, SubscriptionCallback answer)>
      subscriptionAction;
  runtime::TexturePtr storeLogo;  // the store's logo, which is shown on price tags; null for most stores

  // Analytics

  void trackAnalyticsEvent(const std::optional<std::string>& category, const std::string& action,
                           const std::string& label, const std::optional<std::string>& value = {});
  void trackAnalyticsScreenView(const std::string& id);
  // Reports an action. Does nothing except on Android.
  void trackAnalyticsAction(const std::string& type,
                            const NativeExtension::Arguments& values = NativeExtension::none);

 private:
  using PurchaseCallback = std::function<void(const runtime::Record& receipt)>;
  void detectPlatformAndOS();
  PurchaseCallback withPaymentCheck(PurchaseCallback answer, const InappPurchaseAttachment& attachment);

  runtime::Application& application_;
  NativeExtension& extension_;
  net::HTTP& http_;
  std::string paymentGateway_;
  NativeRequests requests_;
  runtime::Timer steamPolling_;  // runs during a purchase, since Steam only answers while it is polled
  runtime::Listener pushSubscription_;
  std::optional<std::string> ios_token_id;  // from an iPhone's push service; not set until that has sent it
  OS os_ = OS::UNKNOWN;
  std::uint32_t appPlatform_ = ApplicationPlatform::STANDALONE;
};

}  // namespace platform
