// Friends of the player's social network: he invites them, chooses one, and solves a quest with them.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "platform/social_network_user.h"

namespace lobby {

class Client;

class Friends {
 public:
  using Profile = platform::SocialNetworkUser;
  explicit Friends(Client& client);

  void onInviteFriendsClick();
  // The player chooses one of his friends: of those who play (`appfriends`), of those who don't yet
  // (`appfoes`), or of both. Null: he closed the list.
  void showUserSelector(bool appfriends, bool appfoes, std::function<void(const Profile* chosen)> callback);
  void showReferralProgram();

 private:
  using InvitationCallback = std::function<void(const std::optional<std::vector<std::string>>& uids)>;
  void showInviteDialog(const std::vector<std::string>& selected_uids, InvitationCallback callback = {});
  bool invitesViaDialog() const;  // the network's own, in which he chooses whom
  void fillQuest();
  void nameReferrer();
  void takePrize();

  Client& client_;
};

// Puts first who would most likely play along.
std::vector<platform::SocialNetworkUser> sortBestPossibleAudience(
    std::vector<platform::SocialNetworkUser> profiles);

}  // namespace lobby
