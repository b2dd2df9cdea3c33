// The player's friends in the social network: loads their profiles, and lets the player choose and invite
// them.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "lobby/navigator.h"
#include "platform/social_network.h"

namespace lobby {

class Client;
class GameSession;

class Friends {
 public:
  using Profile = platform::SocialNetworkUser;
  explicit Friends(Client& client);

  // Loads the player's friends, and shows them in the kingdom. Called at each login.
  void loadSocialUsermaps();
  // Loads those profiles that the session doesn't contain yet. `on_end` gets false if the network didn't
  // answer.
  void requestSocialUserProfiles(const std::vector<std::string>& uids, std::function<void(bool)> on_end);

  void onInviteFriendsClick();
  // Sorts people who could be invited: those who are most likely to play come first.
  static std::vector<Profile> sortBestPossibleAudience(std::vector<Profile> profiles);
  // Lets the player choose a friend. `chosen` is null if the player has closed the list.
  void showUserSelector(FriendFilter filter, std::function<void(const Profile* chosen)> callback);

 private:
  using Users = platform::ISocialNetworkAPI::Users;
  void loadAllFriends(platform::ISocialNetworkAPI& network, const std::weak_ptr<GameSession>& session,
                      const Users& authorized);
  void showFriendsAndFindPlayers(const std::weak_ptr<GameSession>& session, const Users& authorized,
                                 const Users& all);
  void showFriends(const std::weak_ptr<GameSession>& session, const Users& players, const Users& all);
  using InvitationCallback = std::function<void(const std::optional<std::vector<std::string>>& uids)>;
  void showInviteDialog(const std::vector<std::string>& selected_uids, InvitationCallback callback = {});
  bool networkLetsPlayerChooseFriends() const;  // in the social network's own dialog for invitations
  std::vector<Profile> friendsFor(FriendFilter filter) const;

  Client& client_;
};

}  // namespace lobby
