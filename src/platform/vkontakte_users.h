// Profiles from VKontakte: of players whose ids are known, and of a player's friends.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "platform/social_network.h"
#include "platform/vkontakte_requests.h"

namespace platform {

class VkontakteUsers {
 public:
  using Users = ISocialNetworkAPI::Users;
  using Uids = ISocialNetworkAPI::Uids;
  using UsersCallback = ISocialNetworkAPI::UsersCallback;

  // `webHost` is the address of VKontakte's website.
  VkontakteUsers(VkontakteRequests& requests, std::string webHost)
      : requests_(requests), webHost_(std::move(webHost)) {}

  // Calls back with a user for each uid, in the same order. Requests a hundred at a time.
  void find(const Uids& uids, UsersCallback answer);

  // Both call back with at most `maxCount` friends of the player, who is logged in. VKontakte has one list of
  // friends who play the game, and one of those who could be invited. They are fetched together, and cached
  // until a different player asks. So later requests find no more friends than the first one has asked for,
  // and none if it has failed.
  void findPlayingFriends(const std::string& player, int maxCount, UsersCallback answer);
  void findAllFriends(const std::string& player, int maxCount, UsersCallback answer);  // who play come first

 private:
  struct Lookup;
  void lookUp(std::shared_ptr<Lookup> lookup);
  static void answerLookup(const Lookup& lookup);

  struct FriendLists {
    std::string player;
    std::optional<Users> playing, invitable;                       // not set until they have been fetched
    std::vector<std::function<void(const FriendLists&)>> waiting;  // requests that need both lists
  };
  using FriendListsPtr = std::shared_ptr<FriendLists>;  // also held by the requests that fill the lists
  FriendListsPtr friendsOf(const std::string& player);
  void fetchOrJoin(const FriendListsPtr& lists, std::function<void(const FriendLists&)> answer, int maxCount);
  void fetchFriends(const FriendListsPtr& lists, int maxCount);
  void fetchFriendList(const char* type, int maxCount, std::function<void(const Users&)> store);
  static void answerIfComplete(FriendLists& lists);

  SocialNetworkUser parseUserData(const runtime::Record& data) const;

  VkontakteRequests& requests_;
  const std::string webHost_;
  FriendListsPtr friends_;  // of the last player; null until somebody has asked for them
};

}  // namespace platform
