// Facebook as a login platform and as a social network.
#pragma once

#include "platform/native_app_config.h"
#include "platform/native_requests.h"
#include "platform/social_network.h"

namespace platform {

class FacebookMobileAPI : public ILoginPlatformAPI, public ISocialNetworkAPI {
 public:
  // `language` is a language code, which is part of the names of pictures for posts.
  FacebookMobileAPI(NativeExtension& extension, const NativeAppConfig& config, std::string language);

  std::uint32_t loginPlatform() const override;
  // Before the login, loads the requests of friends with which the game was started.
  void login(LoginCallback answer) override;
  void logout() override;

  std::uint32_t capabilities() const override;
  std::optional<std::string> userLoggedIn() override;  // returns the whole profile as JSON, not only the uid
  void requestUserLoggedIn(UserCallback answer) override;  // has to be called after each login
  // Friends who play the game are only fetched once for each player. So `maxCount` doesn't limit their list
  // any more, once an earlier request has fetched it.
  void requestFriendList(UsersCallback answer, int maxCount) override;
  void requestAppFriendList(UsersCallback answer, int maxCount) override;
  void requestUsers(UsersCallback answer, const Uids& uids) override;
  void showInvitationDialog(std::function<void(const std::optional<Uids>&)> answer, const std::string& text,
                            const Uids& selectedUids, const std::string& customArgs = "") override;
  void showFeedPublishDialog(std::function<void(bool)> answer, const std::string& title,
                             const std::string& text, const FeedPostAttachment& attachment) override;
  void showRequestDialog(std::function<void(bool)> answer, const Uids& targetUids, const std::string& text,
                         const std::string& id, const std::string& value) override;
  void parseStartupArguments(
      const std::function<void(const std::string&, const std::string&)>& call) override;
  std::string formatFeedPostResource(const std::string& uri) const override;

 private:
  using ResultCallback = std::function<void(const runtime::Record&)>;  // null after a failure
  void graph(const std::string& path, const std::vector<std::pair<std::string, std::string>>& parameters,
             ResultCallback result, const std::string& method = "GET");
  void requestLogin(LoginCallback answer);
  void storeStartupArguments(const runtime::Record& requests);
  void setPlayer(const std::string& uid);
  SocialNetworkUser parseUserData(const runtime::Record& data) const;
  std::optional<Users> parseUsers(const runtime::Record& response) const;

  NativeExtension& extension_;
  NativeRequests requests_;
  const NativeAppConfig& config_;
  const std::string language_;
  std::vector<std::pair<std::string, std::string>> startupArguments_;
  std::string uid_;                  // of the player who has logged in last
  std::optional<Users> appFriends_;  // the friends who play the game; not set until they were fetched
};

}  // namespace platform
