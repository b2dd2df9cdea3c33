// VKontakte as a login platform and as a social network.
#pragma once

#include "platform/native_app_config.h"
#include "platform/native_requests.h"
#include "platform/social_network.h"
#include "platform/vkontakte_users.h"

namespace platform {

// Who is logged in isn't stored here. Each query asks the device again, so the answer can change
// between two calls.
class VkontakteMobileAPI : public ILoginPlatformAPI, public ISocialNetworkAPI {
 public:
  VkontakteMobileAPI(NativeExtension& extension, const NativeAppConfig& config);

  std::uint32_t loginPlatform() const override;
  // Calls back before it returns if the device already reports an account. Otherwise the device is
  // asked, and neither a second login nor a logout may start while that is pending.
  void login(LoginCallback answer) override;
  void logout() override;

  std::uint32_t capabilities() const override;
  std::optional<std::string> userLoggedIn() override;
  void requestUserLoggedIn(UserCallback answer) override;
  // Friends who play come first, then those who could be invited, cut to `maxCount` in total.
  // `maxCount` must be `noLimit` or less than 5000.
  void requestFriendList(UsersCallback answer, int maxCount) override;
  void requestAppFriendList(UsersCallback answer, int maxCount) override;
  void requestUsers(UsersCallback answer, const Uids& uids) override;  // requests a hundred at a time
  // These two accept exactly one friend.
  void showInvitationDialog(std::function<void(const std::optional<Uids>&)> answer, const std::string& text,
                            const Uids& selectedUids, const std::string& customArgs = "") override;
  // With the id "gift" and the value "7", the request's key is "gift__7". If either is empty, the
  // key is "none".
  void showRequestDialog(std::function<void(bool)> answer, const Uids& targetUids, const std::string& text,
                         const std::string& id, const std::string& value) override;
  void showFeedPublishDialog(std::function<void(bool)> answer, const std::string& title,
                             const std::string& text, const FeedPostAttachment& attachment) override;
  std::string formatFeedPostResource(const std::string& uri) const override { return uri; }

 private:
  struct Account {
    std::string uid;
    // Second line of the device's text; not set if there is only one line.
    std::optional<std::string> proof;  // for the game server
  };
  static std::optional<Account> parseAccount(const std::string& text);
  static void answerLogin(const LoginCallback& answer, const std::optional<Account>& account);
  std::optional<Account> accountLoggedIn();

  NativeExtension& extension_;
  const NativeAppConfig& config_;
  NativeRequests requests_;              // logins and posts, for which the device shows dialogs
  VkontakteRequests vkontakteRequests_;  // everything else
  // Constructed with `vkontakteRequests_`, so it must be declared after it.
  VkontakteUsers users_;
};

}  // namespace platform
