// The two parts of an account: a login that proves who the player is, and the social network with the
// player's profile and friends.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "platform/social_network_user.h"
#include "runtime/picture.h"
#include "runtime/record.h"

namespace net {
class BayeuxServerBackend;
}

namespace platform {

struct SocialNetworkCapabilities {
  enum : std::uint32_t {
    PUBLISH_STORY = 1,
    PUBLISH_USER_REQUEST = 2,
    PUBLISH_USER_STATUS = 4,
    FRIENDS_INVITATION = 8,
    API_BASED_INVITATION = 16,       // invites one friend, chosen in the lobby, not in the network's dialog
    CAN_RETRIEVE_REQUEST_DATA = 32,  // the data of the request that started the game
    STORY_SUPPORT_ACTIONS = 64,
    PUBLISH_LINK = 128,
    GET_FRIENDS_BY_DEVICE = 256,
    CAN_RETRIEVE_INVITATION_REFERRER = 512,
    CAN_RETRIEVE_INVITATION_DATA = 1024,
    USER_REQUEST_UI = 2048,  // the recipients are chosen in the network's dialog
    STORY_SUPPORTS_PICTURE_ATTACHMENT = 4096,
    FAKE_VIEWER_NAME = 8192  // the player's name is generated
  };

  // These return whether the capabilities `can` allow a certain function of the lobby.
  static constexpr bool canInviteFriends(std::uint32_t can) { return can & FRIENDS_INVITATION; }
  static constexpr bool canInviteFriendsViaDialog(std::uint32_t can) {
    return canInviteFriends(can) && !(can & API_BASED_INVITATION);
  }
  static constexpr bool canAskForChestkeys(std::uint32_t can) {
    const bool canSend = can & PUBLISH_USER_REQUEST;
    const bool canReceive = can & CAN_RETRIEVE_REQUEST_DATA;
    return canSend && canReceive;
  }
  static constexpr bool canPublishStories(std::uint32_t can) { return can & PUBLISH_STORY; }
  static constexpr bool canRetrieveReferrers(std::uint32_t can) {
    return can & CAN_RETRIEVE_INVITATION_REFERRER;
  }
};

// Returns the proof for the game server from the data of a phone's login event. It is null if the login
// failed, and an empty record if the network provides no proof.
runtime::Record loginProof(const std::string* eventData);

class ILoginPlatformAPI {
 public:
  // authData is sent to the game server as proof.
  using LoginCallback = std::function<void(bool loggedIn, const runtime::Record& authData)>;

  virtual ~ILoginPlatformAPI() = default;
  virtual std::uint32_t loginPlatform() const = 0;
  virtual void login(LoginCallback answer) = 0;
  virtual void logout() {}
};

// A link below a post
struct FeedActionDesc {
  std::string caption, id, value;
};

// The picture of a post: an address or, if the network accepts it, a generated picture.
struct FeedPostAttachment {
  std::string img_url;
  runtime::PicturePtr bd_image;
  std::vector<FeedActionDesc> actions = {};  // only shown by some networks
};

// Every callback is called once: immediately or later. Functions that a network doesn't support report a
// failure, except `requestAppFriendList`, which returns an empty list.
class ISocialNetworkAPI {
 public:
  using User = SocialNetworkUser;
  using Users = std::vector<User>;
  using UserCallback = std::function<void(const std::optional<User>&)>;
  using UsersCallback = std::function<void(const std::optional<Users>&)>;
  using Uids = std::vector<std::string>;
  static constexpr int noLimit = 2147483647;

  virtual ~ISocialNetworkAPI() = default;
  virtual std::uint32_t capabilities() const = 0;

  // Identifies the player who is logged in; not set if there is none
  virtual std::optional<std::string> userLoggedIn() = 0;
  virtual void requestUserLoggedIn(UserCallback answer) = 0;

  // Profiles of other players. `requestFriendList` also returns friends who could be invited.
  virtual void requestFriendList(UsersCallback answer, int maxCount = noLimit);
  // Only returns friends who play the game.
  virtual void requestAppFriendList(UsersCallback answer, int maxCount = noLimit);
  // Calls back with one user for each uid. If a uid is unknown, only the user's uid is set.
  virtual void requestUsers(UsersCallback answer, const Uids& uids);

  // Dialogs
  virtual void showInvitationDialog(std::function<void(const std::optional<Uids>& invited)> answer,
                                    const std::string& text, const Uids& selectedUids,
                                    const std::string& customArgs = "");  // only some networks use it
  virtual void showFeedPublishDialog(std::function<void(bool published)> answer, const std::string& title,
                                     const std::string& text, const FeedPostAttachment& attachment);
  virtual void showRequestDialog(std::function<void(bool sent)> answer, const Uids& targetUids,
                                 const std::string& text, const std::string& id, const std::string& value);

  virtual void setAchievement(const std::string&) {}  // only some networks show achievements

  // Calls the function with each key and value that was passed to the game at its start.
  virtual void parseStartupArguments(
      const std::function<void(const std::string& key, const std::string& value)>&) {}
  // "" if posts can't contain addresses
  virtual std::string formatFeedPostResource(const std::string& uri) const;
};

// Calls back with those of the users who play the game; not set if the game server doesn't answer.
void findPlayers(net::BayeuxServerBackend& server, const ISocialNetworkAPI::Users& users,
                 ISocialNetworkAPI::UsersCallback answer);

}  // namespace platform
