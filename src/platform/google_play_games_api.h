// Google Play Games: a login with a profile, but without social functions.
#pragma once

#include "platform/native_app_backend.h"
#include "platform/social_network.h"

namespace platform {

class GooglePlayGamesAPI : public ILoginPlatformAPI, public ISocialNetworkAPI {
 public:
  explicit GooglePlayGamesAPI(NativeAppBackend& backend) : backend_(backend) {}

  std::uint32_t loginPlatform() const override;
  void login(LoginCallback answer) override { backend_.login(std::move(answer)); }
  void logout() override { backend_.logout(); }

  std::uint32_t capabilities() const override { return 0; }
  std::optional<std::string> userLoggedIn() override;
  void requestUserLoggedIn(UserCallback answer) override;
  void requestFriendList(UsersCallback answer, int) override { answer(Users{}); }

 private:
  std::optional<SocialNetworkUser> viewer();

  NativeAppBackend& backend_;
};

}  // namespace platform
