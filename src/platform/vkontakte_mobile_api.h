// VKontakte as a login platform and as a social network.
#pragma once

#include <map>

#include "platform/native_app_config.h"
#include "platform/native_requests.h"
#include "platform/social_network.h"

namespace platform {

class VkontakteMobileAPI : public ILoginPlatformAPI, public ISocialNetworkAPI {
 public:
  VkontakteMobileAPI(NativeExtension& extension, const NativeAppConfig& config);

  std::uint32_t loginPlatform() const override;
  void login(LoginCallback answer) override;
  void logout() override;

  std::uint32_t capabilities() const override;
  std::optional<std::string> userLoggedIn() override;
  void requestUserLoggedIn(UserCallback answer) override;
  void requestFriendList(UsersCallback answer, int maxCount) override;
  void requestAppFriendList(UsersCallback answer, int maxCount) override;
  void requestUsers(UsersCallback answer, const Uids& uids) override;  // requests a hundred at a time
  // These two accept exactly one friend.
  void showInvitationDialog(std::function<void(const std::optional<Uids>&)> answer, const std::string& text,
                            const Uids& selectedUids, const std::string& customArgs = "") override;
  void showRequestDialog(std::function<void(bool)> answer, const Uids& targetUids, const std::string& text,
                         const std::string& id, const std::string& value) override;
  void showFeedPublishDialog(std::function<void(bool)> answer, const std::string& title,
                             const std::string& text, const FeedPostAttachment& attachment) override;
  std::string formatFeedPostResource(const std::string& uri) const override { return uri; }

 private:
  using ResultCallback = std::function<void(const runtime::Record&)>;  // null after a failure
  // `parameters` contains keys and values in turn.
  void api(const std::string& method, const NativeExtension::Arguments& parameters, ResultCallback result);
  void handleEvent(const std::string& code, const std::string& eventData);
  // The player's uid and login proof; empty if nobody is logged in
  std::vector<std::string> readUidAndProof();

  struct Lookup;
  void lookUp(std::shared_ptr<Lookup> lookup);  // looks up the next hundred users
  static void answerLookup(const Lookup& lookup);

  // Both friend lists are fetched together. Requests that are made during the fetch wait for its result.
  struct FriendLists {
    std::string uid;  // the player whose friends these are
    std::optional<Users> playing, invitable;
    std::vector<std::function<void(const FriendLists&)>> waiting;
  };
  FriendLists& friends();
  void fetchOrJoin(std::function<void(const FriendLists&)> answer, int maxCount);
  void fetchFriends(int maxCount);
  void fetchFriendList(const char* type, int maxCount, std::function<void(const Users&)> store);
  static void answerIfComplete(FriendLists& lists);

  NativeExtension& extension_;
  NativeRequests requests_;
  const NativeAppConfig& config_;
  std::shared_ptr<FriendLists> friends_;
  std::map<int, ResultCallback> resultCallbacks_;  // by listener id
  int nextListenerId_ = 0;
  runtime::Listener status_;
};

}  // namespace platform
