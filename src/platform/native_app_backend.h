// The device as the lobby sees it: its platform and language, and what it can show or do for the player.
#pragma once

#include <array>
#include <functional>
#include <optional>

#include "platform/login_platform.h"
#include "platform/native_app_config.h"
#include "platform/native_requests.h"
#include "platform/social_network.h"
#include "runtime/application.h"

namespace platform {

enum class OS : std::uint32_t { ANDROID, IOS, WINDOWS, MACOSX, LINUX, BROWSER, UNKNOWN };
inline constexpr std::array<std::string_view, 7> osNames{"ANDROID", "IOS",     "WINDOWS", "MACOSX",
                                                         "LINUX",   "BROWSER", "UNKNOWN"};

class NativeAppBackend {
 public:
  NativeAppBackend(runtime::Application& application, NativeExtension& extension)
      : application_(application), extension_(extension), requests_(extension) {}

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

  // Analytics
  void trackAnalyticsEvent(const std::optional<std::string>& category, const std::string& action,
                           const std::string& label, const std::optional<std::string>& value = {});
  void trackAnalyticsScreenView(const std::string& id);
  // Reports an action. Does nothing except on Android.
  void trackAnalyticsAction(const std::string& type,
                            const NativeExtension::Arguments& values = NativeExtension::none);

 private:
  void detectPlatformAndOS();

  runtime::Application& application_;
  NativeExtension& extension_;
  NativeRequests requests_;
  runtime::Listener pushSubscription_;
  std::optional<std::string> ios_token_id;  // from an iPhone's push service; not set until that has sent it
  OS os_ = OS::UNKNOWN;
  std::uint32_t appPlatform_ = ApplicationPlatform::STANDALONE;
};

}  // namespace platform
