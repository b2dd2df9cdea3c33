// Friends in the social network: inviting them, choosing one, and the referral quest.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "lobby/navigator.h"
#include "platform/social_network_user.h"
#include "runtime/record.h"

namespace lobby {

class Client;

class Friends {
 public:
  using Profile = platform::SocialNetworkUser;
  explicit Friends(Client& client);

  void onInviteFriendsClick();
  // Lets the player choose a friend. `chosen` is null if the player has closed the list.
  void showUserSelector(FriendFilter filter, std::function<void(const Profile* chosen)> callback);
  void showReferralProgram();

 private:
  using InvitationCallback = std::function<void(const std::optional<std::vector<std::string>>& uids)>;
  void showInviteDialog(const std::vector<std::string>& selected_uids, InvitationCallback callback = {});
  bool networkLetsPlayerChooseFriends() const;  // in the social network's own dialog for invitations
  std::vector<Profile> friendsFor(FriendFilter filter) const;
  void showQuestProgress();
  void nameReferrer();
  void sendReferrer(const std::string& uid);
  void onReferrerNamed(const std::string& uid);
  void takePrize();
  void onPrizeTaken(const runtime::Record& answer);

  Client& client_;
};

// Sorts the profiles so that the people who are most likely to play come first.
std::vector<platform::SocialNetworkUser> sortBestPossibleAudience(
    std::vector<platform::SocialNetworkUser> profiles);

}  // namespace lobby
