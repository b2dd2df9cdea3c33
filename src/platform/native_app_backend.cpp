#include "platform/native_app_backend.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "runtime/text.h"

namespace platform {

using runtime::Record;

// Returns the device's answer; not set if the answer isn't a text.
static std::optional<std::string> textOrNone(const Record& answer) {
  if (!answer.is_string()) return std::nullopt;
  return answer.get<std::string>();
}

// Returns an argument for the device: the text, or null if it isn't set.
static Record textOrNull(std::optional<std::string_view> text) {
  if (!text) return Record();
  return *text;
}

bool NativeAppBackend::init(const NativeAppConfig& config) {
  const Record answer = extension_.call("Initialize", {config.record().dump()});
  const bool hasFailed = answer == Record(false);  // some devices return null, although they have succeeded
  if (hasFailed) {
    application_.log.write("the device's native services can't be started");
    return false;
  }

  detectPlatformAndOS();
  if (appPlatform_ == ApplicationPlatform::APPLEAPPSTORE) {
    const auto storeToken = [this](const std::string& token) { ios_token_id = token; };
    pushSubscription_ = extension_.pushSubscribed.add(storeToken);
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

// Asks the device for the store that the game runs in. Phones' stores determine the operating system.
void NativeAppBackend::detectPlatformAndOS() {
  const std::string code = runtime::toText(extension_.call("GetPlatformID"));  // such as "gp"
  const auto& codes = ApplicationPlatform::shortcodes;  // in the order of the platforms' numbers
  const auto found = std::find(codes.begin(), codes.end(), code);
  appPlatform_ = static_cast<std::uint32_t>(found - codes.begin());  // NUM_PLATFORMS for an unknown code
  switch (appPlatform_) {
    case ApplicationPlatform::GOOGLEPLAY:
      os_ = OS::ANDROID;
      break;
    case ApplicationPlatform::APPLEAPPSTORE:
      os_ = OS::IOS;
      break;
    case ApplicationPlatform::STEAM:
    case ApplicationPlatform::STANDALONE:
      os_ = systemOf(application_.device);
      break;
    default:  // the game isn't available on the other platforms
      ASSERT(false, ("unknown platform: " + code).c_str());
  }
}

std::string NativeAppBackend::UIDSource() const { return runtime::toText(extension_.call("GetUIDSource")); }

std::string NativeAppBackend::language() const {
  if (appPlatform_ == ApplicationPlatform::STEAM) {
    const std::string name = runtime::toText(extension_.call("Steam_GetGameLanguage"));
    const bool isRussian = runtime::toLower(name) == "russian";
    return isRussian ? "ru" : "en";
  }
  return runtime::split(application_.device.language, "-")[0];  // "en" of "en-US"
}

std::optional<std::string> NativeAppBackend::appVersion() const {
  return textOrNone(extension_.call("GetVersion"));
}
std::optional<std::string> NativeAppBackend::installSourceReferrer() const {
  return textOrNone(extension_.call("GetInstallSourceReferrer"));
}

// Returns the id by which push messages can be sent to this device.
std::optional<std::string> NativeAppBackend::pushNotificationID() const {
  if (ios_token_id) return ios_token_id;
  return textOrNone(extension_.call("GetPushNotificationID"));
}

// Returns the widths of the screen's edges that may be covered; not set if there are none.
std::optional<std::array<unsigned, 4>> NativeAppBackend::safeAreaInsets() const {
  // The device returns JSON such as "[44,0,44,21]".
  const std::string json = runtime::toText(extension_.call("iOS_GetSafeAreaInsets"));
  const Record answer = runtime::parseOrNull(json);
  constexpr std::array<unsigned, 4> noInsets{};
  if (!answer.is_array() || answer.size() != noInsets.size()) return std::nullopt;

  std::array<unsigned, 4> insets{};
  for (std::size_t i = 0; i < insets.size(); ++i) insets[i] = runtime::toUnsigned(answer[i]);
  if (insets == noInsets) return std::nullopt;
  return insets;
}

// Dialogs and links

// Shows a question with one or two buttons. Calls back with the index of the button that the player has
// chosen.
void NativeAppBackend::alertDialog(AlertCallback answer, std::string_view title, std::string_view text,
                                   std::string_view button1Caption,
                                   std::optional<std::string_view> button2Caption) {
  const Record isShown =
      extension_.call("AlertDialog", {title, text, button1Caption, textOrNull(button2Caption)});
  if (!runtime::toBoolean(isShown)) return answer(/*button=*/-1);

  const auto handleEvent = [answer](const std::string* button) {
    const std::string_view index = *button;  // such as "0"; never null, since dialogs have no failure event
    answer(runtime::toInteger(index));
  };
  requests_.setCallback("AlertDialog", handleEvent);
}

void NativeAppBackend::openURL(const std::string& url) { extension_.call("OpenURL", {url}); }

void NativeAppBackend::redirectUserToStore(const std::optional<std::string>& link) {
  extension_.call("RedirectUserToStore", {textOrNull(link)});
}

void NativeAppBackend::tryRateApp(std::string_view title, std::string_view text, std::string_view btn_rate,
                                  std::string_view btn_remind, std::string_view btn_no) {
  extension_.call("TryRateApp", {title, text, btn_rate, btn_remind, btn_no});
}

// Login to the store's game service

void NativeAppBackend::login(ILoginPlatformAPI::LoginCallback answer) {
  ASSERT(!requests_.isPending("Login"), "a login is already pending");
  const auto handleEvent = [answer](const std::string* eventData) {
    const bool isLoggedIn = eventData != nullptr;
    answer(isLoggedIn, loginProof(eventData));
  };
  requests_.ask("Login", {}, handleEvent);
}

void NativeAppBackend::logout() { extension_.call("Logout"); }
Record NativeAppBackend::loggedIn() const {
  const std::string json = runtime::toText(extension_.call("UserLoggedIn"));
  return runtime::parseOrNull(json);
}

// Analytics

void NativeAppBackend::trackAnalyticsEvent(const std::optional<std::string>& category,
                                           const std::string& action, const std::string& label,
                                           const std::optional<std::string>& value) {
  extension_.call("AnalyticsTrackEvent", {textOrNull(category), action, label, textOrNull(value)});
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
