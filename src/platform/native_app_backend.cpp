#include "platform/native_app_backend.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "net/http.h"
#include "runtime/text.h"

namespace platform {

using runtime::Record;

static std::optional<std::string> textOrNone(const Record& answer) {
  return answer.is_string() ? std::optional(answer.get<std::string>()) : std::nullopt;
}

static Record orNull(std::optional<std::string_view> text) { return text ? Record(*text) : Record(); }

NativeAppBackend::NativeAppBackend(runtime::Application& application, NativeExtension& extension,
                                   net::HTTP& http)
    : application_(application),
      extension_(extension),
      http_(http),
      requests_(extension),
      steamPolling_(application.timers, /*delay=*/250, /*repeatCount=*/0,
                    [&extension] { extension.call("Steam_RunCallbacks"); }) {}

bool NativeAppBackend::init(const NativeAppConfig& config) {
  paymentGateway_ = config.PAYMENT_GATEWAY;
  // Only the answer false stops the game, since some devices don't answer at all.
  if (extension_.call("Initialize", {config.record().dump()}) == Record(false)) {
    application_.log.write("the device's native services can't be started");
    return false;
  }
  detectPlatformAndOS();
  if (appPlatform_ == ApplicationPlatform::APPLEAPPSTORE) {
    pushSubscription_ =
        application_.pushSubscribed.add([this](const std::string& token) { ios_token_id = token; });
  }
  return true;
}

// About the device

static OS systemOf(const runtime::Device& device) {
  const std::string& name = device.operatingSystem;
  if (name.starts_with("Windows")) return OS::WINDOWS;
  if (name.starts_with("Mac")) return OS::MACOSX;
  if (name.starts_with("iOS")) return OS::IOS;
  if (name.starts_with("Android")) return OS::ANDROID;
  if (name == "Linux") return OS::LINUX;
  return OS::UNKNOWN;
}

void NativeAppBackend::detectPlatformAndOS() {
  const std::string code = runtime::toText(extension_.call("GetPlatformID"));
  const auto& codes = ApplicationPlatform::shortcodes;  // in the order of the platforms' numbers
  appPlatform_ = static_cast<std::uint32_t>(std::find(codes.begin(), codes.end(), code) - codes.begin());
  switch (appPlatform_) {
    case ApplicationPlatform::GOOGLEPLAY:
      os_ = OS::ANDROID;
      return;
    case ApplicationPlatform::APPLEAPPSTORE:
      os_ = OS::IOS;
      return;
    case ApplicationPlatform::STEAM:
    case ApplicationPlatform::STANDALONE:
      break;
    default:
      ASSERT(false, ("unknown platform: " + code).c_str());
  }
  os_ = systemOf(application_.device);
}

std::string NativeAppBackend::UIDSource() const { return runtime::toText(extension_.call("GetUIDSource")); }

std::string NativeAppBackend::language() const {
  if (appPlatform_ == ApplicationPlatform::STEAM) {
    const std::string name = runtime::toLower(runtime::toText(extension_.call("Steam_GetGameLanguage")));
    return name == "russian" ? "ru" : "en";
  }
  return runtime::split(application_.device.language, "-")[0];  // "en" of "en-US"
}

std::optional<std::string> NativeAppBackend::appVersion() const {
  return textOrNone(extension_.call("GetVersion"));
}
std::optional<std::string> NativeAppBackend::installSourceReferrer() const {
  return textOrNone(extension_.call("GetInstallSourceReferrer"));
}
std::optional<std::string> NativeAppBackend::pushNotificationID() const {
  return ios_token_id ? ios_token_id : textOrNone(extension_.call("GetPushNotificationID"));
}

std::optional<std::array<unsigned, 4>> NativeAppBackend::safeAreaInsets() const {
  const Record answer = runtime::parseOrNull(runtime::toText(extension_.call("iOS_GetSafeAreaInsets")));
  std::array<unsigned, 4> insets{};
  if (!answer.is_array() || answer.size() != insets.size()) return std::nullopt;
  for (std::size_t i = 0; i < insets.size(); ++i) insets[i] = runtime::toUnsigned(answer[i]);
  const bool hasInsets = insets != std::array<unsigned, 4>{};
  return hasInsets ? std::optional(insets) : std::nullopt;
}

// Dialogs and links

void NativeAppBackend::alertDialog(AlertCallback answer, std::string_view title, std::string_view text,
                                   std::string_view button1_caption,
                                   std::optional<std::string_view> button2_caption) {
  const Record isShown =
      extension_.call("AlertDialog", {title, text, button1_caption, orNull(button2_caption)});
  if (!runtime::toBoolean(isShown)) return answer(/*button=*/-1);
  requests_.setCallback("AlertDialog", [answer = std::move(answer)](const std::string* button) {
    // `button` isn't null, since dialogs have no failure event.
    answer(runtime::toInteger(std::string_view(*button)));
  });
}

void NativeAppBackend::openURL(const std::string& url) { extension_.call("OpenURL", {url}); }

void NativeAppBackend::redirectUserToStore(const std::optional<std::string>& link) {
  extension_.call("RedirectUserToStore", {orNull(link)});
}

void NativeAppBackend::tryRateApp(std::string_view title, std::string_view text, std::string_view btn_rate,
                                  std::string_view btn_remind, std::string_view btn_no) {
  extension_.call("TryRateApp", {title, text, btn_rate, btn_remind, btn_no});
}

// Login to the store's game service

void NativeAppBackend::login(ILoginPlatformAPI::LoginCallback answer) {
  ASSERT(!requests_.isPending("Login"), "a login is already pending");
  requests_.ask("Login", {}, [answer = std::move(answer)](const std::string* eventData) {
    answer(/*loggedIn=*/eventData != nullptr, loginProof(eventData));
  });
}

void NativeAppBackend::logout() { extension_.call("Logout"); }
Record NativeAppBackend::loggedIn() const {
  return runtime::parseOrNull(runtime::toText(extension_.call("UserLoggedIn")));
}

// Odnoklassniki

void NativeAppBackend::OdnoklassnikiLogin(std::function<void(bool)> answer) {
  if (requests_.isPending("OK_login")) return answer(false);
  requests_.ask("OK_login", {}, [answer = std::move(answer)](const std::string* eventData) {
    answer(/*loggedIn=*/eventData != nullptr);
  });
}

bool NativeAppBackend::OdnoklassnikiApiCall(std::function<void(const Record&)> answer,
                                            const std::string& method, const Record& params) {
  NativeExtension::Arguments namesAndValues{"method", method};
  for (const auto& [name, value] : params.items()) {
    namesAndValues.push_back(name);
    namesAndValues.push_back(runtime::toText(value));
  }
  const auto parseResult = [answer = std::move(answer)](const std::string* eventData) {
    // `eventData` isn't null, since results have no failure event.
    answer(runtime::parseOrNull(*eventData));
  };
  return requests_.askForResult("OK_request", namesAndValues, parseResult);
}

// Purchases

void NativeAppBackend::initializeInAppPurchase(std::function<void(const std::string*)> answer) {
  requests_.ask("InitializeInappPurchaseSystem", {}, std::move(answer));
}

void NativeAppBackend::setFallbackPayload(const std::string& payload) {
  if (appPlatform_ == ApplicationPlatform::APPLEAPPSTORE) {
    extension_.call("iOS_ProcessPendingInappTransactions", {payload});
  }
}

void NativeAppBackend::purchaseItem(std::function<void(const Record&)> answer, const InappSKU& sku,
                                    const InappPurchaseAttachment& attachment) {
  if (appPlatform_ == ApplicationPlatform::STEAM) {
    steamPolling_.start();
    answer = withPaymentCheck(std::move(answer), attachment);
  }
  const auto answerWithReceipt = [answer = std::move(answer)](const std::string* eventData) {
    const bool isBought = eventData != nullptr;
    if (!isBought) return answer(false);
    const Record receipt = runtime::parseOrNull(*eventData);
    answer(receipt.is_null() ? Record(true) : receipt);
  };
  requests_.ask("PurchaseItem", {sku.id, attachment.encoded_payload}, answerWithReceipt);
}

// A purchase on Steam only counts once the payment gateway has confirmed it. The returned callback is called
// with Steam's receipt, or with false if nothing was bought.
NativeAppBackend::PurchaseCallback NativeAppBackend::withPaymentCheck(
    PurchaseCallback answer, const InappPurchaseAttachment& attachment) {
  const Record order{
      {"transid", orNull(attachment.txn_id)}, {"orderid", orNull(attachment.order_id)}, {"sandbox", false}};
  return [this, order, answer = std::move(answer)](const Record& receipt) {
    steamPolling_.stop();  // was started for this purchase, since Steam only answers while it is polled
    const bool isBought = receipt != Record(false);
    // Without encryption, anybody in the network could forge the gateway's confirmation.
    if (!isBought || !net::HTTP::isEncryptedOrLocal(paymentGateway_)) return answer(false);
    const auto answerIfPaid = [answer](const runtime::RecordPtr& isPaid) {
      answer(isPaid && *isPaid == Record(true));
    };
    http_.GET_JSON(paymentGateway_, order, answerIfPaid);
  };
}

std::uint32_t NativeAppBackend::inappCapabilities() const {
  using Can = InappPlatformCapabilities;
  const bool isSteam = appPlatform_ == ApplicationPlatform::STEAM;
  std::uint32_t capabilities =
      isSteam ? Can::PRICE_TIERS_SUPPORTED | Can::REQUIRES_BOOTSTRAP : Can::HAS_CANCEL_NOTIFICATION;
  if (subscriptionAction) capabilities |= Can::HAS_SUBSCRIPTIONS;
  return capabilities;
}

// Analytics

void NativeAppBackend::trackAnalyticsEvent(const std::optional<std::string>& category,
                                           const std::string& action, const std::string& label,
                                           const std::optional<std::string>& value) {
  extension_.call("AnalyticsTrackEvent", {orNull(category), action, label, orNull(value)});
}

void NativeAppBackend::trackAnalyticsScreenView(const std::string& id) {
  extension_.call("AnalyticsTrackScreenView", {id});
}

void NativeAppBackend::trackAnalyticsAction(const std::string& type,
                                            const NativeExtension::Arguments& values) {
  if (os_ != OS::ANDROID) return;
  NativeExtension::Arguments arguments{type};
  arguments.insert(arguments.end(), values.begin(), values.end());
  extension_.call("AnalyticsTrackAction", arguments);
}

}  // namespace platform
