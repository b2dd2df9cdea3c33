// The default account of a device. The player doesn't have to enter anything, and the name is generated.
#pragma once

#include "platform/social_network.h"

namespace platform {

class AutoLoginPlatformAPI : public ILoginPlatformAPI {
 public:
  AutoLoginPlatformAPI(std::uint32_t pid, runtime::Record authData);
  ~AutoLoginPlatformAPI() override;

  std::uint32_t loginPlatform() const override { return pid_; }
  void login(LoginCallback answer) override;

 private:
  std::uint32_t pid_;
  runtime::RecordPtr authData_;
};

class DummySocialAPI : public ISocialNetworkAPI {
 public:
  explicit DummySocialAPI(SocialNetworkUser user) : user_(std::move(user)) {}

  std::uint32_t capabilities() const override { return SocialNetworkCapabilities::FAKE_VIEWER_NAME; }
  std::optional<std::string> userLoggedIn() override { return user_.uid; }
  void requestUserLoggedIn(UserCallback answer) override { answer(user_); }
  // This account needs no login, so there is no dialog to show.
  void showLoginDialog(const std::function<void(bool loggedIn)>& answer) { answer(true); }

 private:
  SocialNetworkUser user_;
};

// Returns a profile that is always the same for the same identifier. `player` is the word "Player" in the
// current language, which becomes the first name.
SocialNetworkUser deviceUser(const std::string& uidSource, const std::string& player);
// The game server stores this proof at the first login, so that nobody else can log in with this uid.
runtime::Record deviceProof(const std::string& uidSource);

}  // namespace platform
